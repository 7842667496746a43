using System.Text.Encodings.Web;
using System.Text.Json;
using System.Text.Json.Nodes;

namespace Velmora.Screen.Tables;

/// <summary>
/// Reads the table of a screen: a tree of widgets with their positions, looks and texts. Shared
/// parts are inserted ("use") and changed by ID ("set"), and lists get sample rows ("rows").
/// </summary>
public sealed class ScreenTable
{
    static readonly JsonSerializerOptions plain = new() { Encoder = JavaScriptEncoder.UnsafeRelaxedJsonEscaping };
    static readonly JsonDocumentOptions loose = new()
    {
        CommentHandling = JsonCommentHandling.Skip,
        AllowTrailingCommas = true
    };

    readonly string folder, name;
    readonly List<string> read = [];
    readonly JsonObject table, parts;

    public ScreenTable(string folder, string name)
    {
        (this.folder, this.name) = (folder, name);
        parts = Read("parts");
        table = Read(name);
        AddParts(table);
    }

    public JsonObject Styles => (JsonObject)parts["styles"]!;
    public IEnumerable<string> Parts => (table["parts"] as JsonObject)?.Select(part => part.Key) ?? [];
    public IEnumerable<string> States => (table["states"] as JsonObject)?.Select(s => s.Key) ?? [];

    /// <summary>
    /// Returns the whole screen. <paramref name="below"/> adds the screen that the table shows behind this one.
    /// </summary>
    public JsonObject Tree(string? state = null, bool samples = true, bool below = true)
    {
        var root = Expand(CreateRoot(table), samples, below);
        if (state != null) ChangeState(root, state);
        if (!samples) Clear(root);
        return root;
    }

    /// <summary>Returns a widget that covers the canvas and contains all widgets of a table.</summary>
    static JsonObject CreateRoot(JsonObject table) => new()
    {
        ["at"] = new JsonArray(0f, 0f, 1920f, 1080f),
        ["to"] = "lrtb",
        ["kids"] = table["widgets"]!.DeepClone()
    };

    void ChangeState(JsonObject root, string state)
    {
        if (table["states"]?[state] is not JsonObject changes)
            throw new InvalidDataException($"{name}.json has no state \"{state}\"");
        foreach (var (id, change) in changes)
            if (id != "about" && !Set(root, id, change)) throw Fault(id, $"no widget \"{id}\" for the state {state}");
    }

    /// <summary>Returns a single part of the table, for rows and other copies.</summary>
    public JsonObject Part(string part, bool samples = false)
    {
        var made = Expand(new() { ["use"] = part }, samples, false);
        if (!samples) Clear(made);
        return made;
    }

    /// <summary>Removes sample texts. The game sets the real texts when it knows them.</summary>
    static void Clear(JsonObject widget)
    {
        if (widget["values"] != null
            || (string?)widget["text"] is { } text && text.Split('|').Any(static part => part is ['[', .., ']']))
            widget["text"] = "";
        foreach (var child in widget["kids"] as JsonArray ?? []) Clear(child!.AsObject());
    }

    JsonObject Read(string file)
    {
        read.Remove(file);
        read.Insert(0, file);
        try { return JsonNode.Parse(File.ReadAllBytes(PathOf(file)), null, loose)!.AsObject(); }
        catch (JsonException e)
        {
            throw new InvalidDataException($"data/screens/{file}.json:{e.LineNumber + 1}: {e.Message}");
        }
    }

    string PathOf(string file) => Path.Combine(folder, file + ".json");

    /// <summary>Returns the file and line in which a text occurs, for error messages.</summary>
    public string GetLocation(string named)
    {
        string written = JsonSerializer.Serialize(named, plain);
        foreach (string file in read.Prepend(name))
            if (Array.FindIndex(File.ReadAllLines(PathOf(file)), line => line.Contains(written)) is >= 0 and var line)
                return $"data/screens/{file}.json:{line + 1}";
        return $"data/screens/{name}.json:1";
    }

    InvalidDataException Fault(string named, string reason) => new($"{GetLocation(named)}: {reason}");

    void AddParts(JsonObject from)
    {
        if (from["parts"] is not JsonObject additions) return;
        foreach (var (id, part) in additions) parts[id] = part!.DeepClone();
    }

    JsonObject Expand(JsonObject n, bool samples, bool below)
    {
        if ((string?)n["use"] is { } use)
        {
            JsonObject part;
            if (use.StartsWith("screen:"))
            {
                if (!below) return new() { ["at"] = new JsonArray(0f, 0f, 0f, 0f) };
                var other = Read(use[7..]);
                AddParts(other);
                part = CreateRoot(other);
            }
            else part = (JsonObject)(parts[use] ?? throw Fault(use, $"no part \"{use}\"")).DeepClone();
            if (n["at"] != null && part["at"] is JsonArray drawn)
                part["design"] ??= new JsonArray((float)drawn[2]!, (float)drawn[3]!);
            foreach (var (key, value) in n)
                if (key is not ("use" or "set" or "kids")) part[key] = value?.DeepClone();
            if (n["kids"] is JsonArray more)
            {
                if (part["kids"] is not JsonArray children)
                {
                    children = [];
                    part["kids"] = children;
                }
                foreach (var child in more) children.Add(child!.DeepClone());
            }
            part = Expand(part, samples, below);
            Apply(part, n["set"], use);
            return part;
        }
        if (n["kids"] is JsonArray kids)
            for (int i = 0; i < kids.Count; i++)
                kids[i] = Expand((JsonObject)kids[i]!.DeepClone(), samples, below);
        if (n["rows"] is JsonArray rows)
        {
            n["clip"] ??= true;
            if (!samples) return n;
            var step = n["step"]!.AsArray();
            int across = n["across"] is { } a ? (int)a : 1;
            var made = new JsonArray();
            for (int i = 0; i < rows.Count; i++)
            {
                var row = Expand(new() { ["use"] = (string)n["row"]! }, samples, below);
                var at = row["at"]!.AsArray();
                float x = (float)at[0]! + i % across * (float)step[0]!;
                float y = (float)at[1]! + i / across * (float)step[1]!;
                row["at"] = new JsonArray(x, y, (float)at[2]!, (float)at[3]!);
                row["to"] = "lt";
                Apply(row, rows[i], (string)n["row"]!);
                made.Add(row);
            }
            n["kids"] = made;
        }
        return n;
    }

    void Apply(JsonObject root, JsonNode? changes, string where)
    {
        if (changes is not JsonObject all) return;
        foreach (var (id, change) in all)
        {
            if (Set(root, id, change)) continue;
            var exception = Fault(id, $"no widget \"{id}\" in {where}");
            if (!ErrorReporter.TryReport(name, exception)) throw exception;
        }
    }

    /// <summary>
    /// Changes the widget with this ID: its text, or its look if it has no text; true or false
    /// shows or hides it; an object sets several fields. Returns whether there is such a widget.
    /// </summary>
    bool Set(JsonObject n, string id, JsonNode? change)
    {
        if (id == "*" || ((string?)n["id"] ?? "").Split(' ').Contains(id))
        {
            if (change is JsonObject fields)
                foreach (var (key, value) in fields)
                {
                    if (key == "set")
                    {
                        Apply(n, value, id);
                        continue;
                    }
                    if (key == "at" && n["at"] is JsonArray drawn)
                        n["design"] ??= new JsonArray((float)drawn[2]!, (float)drawn[3]!);
                    n[key] = value?.DeepClone();
                }
            else if (change is JsonValue v && v.TryGetValue(out bool show)) n["hide"] = !show;
            else n[n.ContainsKey("text") ? "text" : "look"] = change?.DeepClone();
            return true;
        }
        bool found = false;
        if (n["kids"] is JsonArray kids) foreach (var child in kids) found |= Set(child!.AsObject(), id, change);
        return found;
    }
}
