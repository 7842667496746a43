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
    static readonly JsonSerializerOptions unescaped = new() { Encoder = JavaScriptEncoder.UnsafeRelaxedJsonEscaping };
    static readonly JsonDocumentOptions withComments = new()
    {
        CommentHandling = JsonCommentHandling.Skip,
        AllowTrailingCommas = true
    };

    readonly string folder, name;
    readonly List<string> readFiles = [];
    readonly JsonObject table, parts;

    public ScreenTable(string folder, string name)
    {
        this.folder = folder;
        this.name = name;
        parts = Read("parts");
        table = Read(name);
        AddParts(table);
    }

    public JsonObject Styles => (JsonObject)parts["styles"]!;
    public IEnumerable<string> Parts => (table["parts"] as JsonObject)?.Select(part => part.Key) ?? [];
    public IEnumerable<string> States => (table["states"] as JsonObject)?.Select(s => s.Key) ?? [];

    /// <summary>
    /// Returns the whole screen. Some tables show another screen behind their own;
    /// <paramref name="withBackground"/> includes it.
    /// </summary>
    public JsonObject CreateTree(string? state = null, bool samples = true, bool withBackground = true)
    {
        var root = Expand(CreateRoot(table), samples, withBackground);
        if (state != null) ChangeState(root, state);
        if (!samples) ClearSamples(root);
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
            if (id != "about" && !Set(root, id, change)) throw ErrorAt(id, $"no widget \"{id}\" for the state {state}");
    }

    /// <summary>Returns a single part of the table, for rows and other copies.</summary>
    public JsonObject CreatePart(string part, bool samples = false)
    {
        var widget = Expand(new() { ["use"] = part }, samples, false);
        if (!samples) ClearSamples(widget);
        return widget;
    }

    /// <summary>
    /// Removes sample texts, and the portraits and ranks of sample players. The game sets the real ones when it knows
    /// them.
    /// </summary>
    static void ClearSamples(JsonObject widget)
    {
        if (widget["id"] != null && (string?)widget["look"] is { } look
            && Looks.Look.Of(look).Category is "avatar" or "rank")
            widget["look"] = "";
        if (widget["values"] != null
            || (string?)widget["text"] is { } text && text.Split('|').Any(static part => part is ['[', .., ']']))
            widget["text"] = "";
        foreach (var child in widget["kids"] as JsonArray ?? []) ClearSamples(child!.AsObject());
    }

    JsonObject Read(string file)
    {
        readFiles.Remove(file);
        readFiles.Insert(0, file);                      // GetLocation searches the latest file first
        try { return JsonNode.Parse(File.ReadAllBytes(GetPath(file)), null, withComments)!.AsObject(); }
        catch (JsonException e)
        {
            throw new InvalidDataException($"data/screens/{file}.json:{e.LineNumber + 1}: {e.Message}");
        }
    }

    string GetPath(string file) => Path.Combine(folder, file + ".json");

    /// <summary>Returns the file and line in which a text occurs, for error messages.</summary>
    public string GetLocation(string text)
    {
        string json = JsonSerializer.Serialize(text, unescaped);
        foreach (string file in readFiles.Prepend(name))
            if (Array.FindIndex(File.ReadAllLines(GetPath(file)), line => line.Contains(json)) is >= 0 and var line)
                return $"data/screens/{file}.json:{line + 1}";
        return $"data/screens/{name}.json:1";
    }

    InvalidDataException ErrorAt(string text, string reason) => new($"{GetLocation(text)}: {reason}");

    void AddParts(JsonObject source)
    {
        if (source["parts"] is not JsonObject additions) return;
        foreach (var (id, part) in additions) parts[id] = part!.DeepClone();
    }

    /// <summary>Inserts the parts that a widget and its children use, and the sample rows of lists.</summary>
    JsonObject Expand(JsonObject node, bool samples, bool withBackground)
    {
        if ((string?)node["use"] is { } use) return InsertPart(node, use, samples, withBackground);
        if (node["kids"] is JsonArray kids)
            for (int i = 0; i < kids.Count; i++)
                kids[i] = Expand((JsonObject)kids[i]!.DeepClone(), samples, withBackground);
        if (node["rows"] is JsonArray rows)
        {
            node["clip"] ??= true;
            if (samples) AddSampleRows(node, rows, withBackground);
        }
        return node;
    }

    JsonObject InsertPart(JsonObject node, string use, bool samples, bool withBackground)
    {
        JsonObject part;
        if (use.StartsWith("screen:"))
        {
            if (!withBackground) return new() { ["at"] = new JsonArray(0f, 0f, 0f, 0f) };
            var background = Read(use[7..]);
            AddParts(background);
            part = CreateRoot(background);
        }
        else part = (JsonObject)(parts[use] ?? throw ErrorAt(use, $"no part \"{use}\"")).DeepClone();
        if (node["at"] != null && part["at"] is JsonArray box)
            part["design"] ??= new JsonArray((float)box[2]!, (float)box[3]!);
        foreach (var (key, value) in node)
            if (key is not ("use" or "set" or "kids")) part[key] = value?.DeepClone();
        if (node["kids"] is JsonArray addedKids)
        {
            if (part["kids"] is not JsonArray children)
            {
                children = [];
                part["kids"] = children;
            }
            foreach (var child in addedKids) children.Add(child!.DeepClone());
        }
        part = Expand(part, samples, withBackground);
        Apply(part, node["set"], use);
        return part;
    }

    void AddSampleRows(JsonObject list, JsonArray rows, bool withBackground)
    {
        var step = list["step"]!.AsArray();
        int columns = list["across"] is { } a ? (int)a : 1;
        var rowNodes = new JsonArray();
        for (int i = 0; i < rows.Count; i++)
        {
            var row = Expand(new() { ["use"] = (string)list["row"]! }, samples: true, withBackground);
            var box = row["at"]!.AsArray();
            float x = (float)box[0]! + i % columns * (float)step[0]!;
            float y = (float)box[1]! + i / columns * (float)step[1]!;
            row["at"] = new JsonArray(x, y, (float)box[2]!, (float)box[3]!);
            row["to"] = "lt";
            Apply(row, rows[i], (string)list["row"]!);
            rowNodes.Add(row);
        }
        list["kids"] = rowNodes;
    }

    void Apply(JsonObject root, JsonNode? changes, string partName)
    {
        if (changes is not JsonObject changesById) return;
        foreach (var (id, change) in changesById)
        {
            if (Set(root, id, change)) continue;
            var exception = ErrorAt(id, $"no widget \"{id}\" in {partName}");
            if (!ErrorReporter.TryReport(name, exception)) throw exception;
        }
    }

    /// <summary>
    /// Changes the widget with this ID. The ID * means the node itself. A text changes the widget's text, or its look
    /// if the widget has no text. True or false shows or hides the widget, and an object sets several fields. Returns
    /// whether there is such a widget.
    /// </summary>
    bool Set(JsonObject node, string id, JsonNode? change)
    {
        if (id == "*" || ((string?)node["id"] ?? "").Split(' ').Contains(id))
        {
            if (change is JsonObject fields)
                foreach (var (key, value) in fields)
                {
                    if (key == "set")
                    {
                        Apply(node, value, id);
                        continue;
                    }
                    if (key == "at" && node["at"] is JsonArray box)
                        node["design"] ??= new JsonArray((float)box[2]!, (float)box[3]!);
                    node[key] = value?.DeepClone();
                }
            else if (change is JsonValue v && v.TryGetValue(out bool show)) node["hide"] = !show;
            else node[node.ContainsKey("text") ? "text" : "look"] = change?.DeepClone();
            return true;
        }
        bool found = false;
        if (node["kids"] is JsonArray kids) foreach (var child in kids) found |= Set(child!.AsObject(), id, change);
        return found;
    }
}
