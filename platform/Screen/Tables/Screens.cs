using System.Text.Json.Nodes;
using Velmora.Running;
using Velmora.Screen.Text;
using Velmora.Screen.Drawing;
using Velmora.Screen.Looks;
using Velmora.Screen.Nodes;

namespace Velmora.Screen.Tables;

/// <summary>
/// Builds the widgets of a screen from its table in data/screens.
/// <code>
/// var hud = scene.Root.Add(app.Screens.Build("hud"));          // all widgets, found by their IDs
/// var line = app.Screens.Part("hud", "noteLine");               // a part of the table, for rows and other copies
/// </code>
/// </summary>
public sealed class Screens(string folder, TextTable texts)
{
    readonly Dictionary<string, ScreenTable> tables = [];

    public IEnumerable<string> Names => Directory.GetFiles(folder, "*.json")
        .Select(file => Path.GetFileNameWithoutExtension(file)!).Where(name => name != "parts").Order();
    public IEnumerable<string> States(string screen) => Table(screen).States;

    /// <param name="state">one of the states that the table defines</param>
    /// <param name="samples">fills lists with their sample rows, and adds the screen behind this one</param>
    public Node Build(string screen, string? state = null, bool samples = false)
    {
        var table = Table(screen);
        var root = CreateNode(table, table.Tree(state, samples, samples), Stage.DesignSize);
        root.Ids = [screen];
        root.SourceFile = FileOf(screen);
        return root;
    }

    public Node Part(string screen, string part)
    {
        var table = Table(screen);
        var node = CreateNode(table, table.Part(part), Vector2.Zero);
        node.SourceFile = FileOf(screen);
        return node;
    }

    /// <summary>Gives a button another look, with the matching text style. The font size doesn't change.</summary>
    public void ApplyLook(Widget button, string look)
    {
        if (button.Look == look) return;
        var style = Style(tables.Values.First(), [], look) with { Size = button.Style.Size };
        button.Look = look;
        button.Style = style;
    }

    static string FileOf(string screen) => $"data/screens/{screen}.json";

    ScreenTable Table(string screen) =>
        tables.TryGetValue(screen, out var table) ? table : tables[screen] = new(folder, screen);

    static float Number(JsonNode? node, float other = 0)
    {
        if (node is not JsonValue value) return other;
        if (value.TryGetValue(out float number)) return number;
        return value.TryGetValue(out int integer) ? integer : other;
    }
    static Vector2 Pair(JsonNode n, int from = 0) => new(Number(n[from]), Number(n[from + 1]));
    static bool Flag(JsonObject t, string key) => t[key] is JsonValue v && v.TryGetValue(out bool b) && b;

    Node CreateNode(ScreenTable table, JsonObject t, Vector2 parent)
    {
        Node node;
        if (t["rows"] != null && t["kids"] == null) node = List(table, t);
        else if (t["look"] != null || t["text"] != null || t["tap"] != null || t["id"] != null)
            node = Widget(table, t);
        else node = new();
        node.Ids = ((string?)t["id"] ?? "").Split(' ', StringSplitOptions.RemoveEmptyEntries);
        if (t["when"] is { } when && (string)when! == "keyboard") node.Ids = [.. node.Ids, "keyboard"];
        var edges = (string?)t["to"] ?? "";
        bool left = edges.Contains('l'), right = edges.Contains('r');
        bool top = edges.Contains('t'), bottom = edges.Contains('b');
        var at = t["at"] ?? throw new InvalidDataException($"the widget \"{node.Name}\" has no \"at\"");
        node.Size = Pair(at, 2);
        node.Anchor = node.Pivot = new(AnchorOf(left, right), AnchorOf(top, bottom));
        if (t["pivot"] is { } pivot) node.Pivot = Pair(pivot);
        node.Position = Pair(at) + node.Size * node.Pivot - parent * node.Anchor;
        node.Grow = new(left && right ? 1 : 0, top && bottom ? 1 : 0);
        node.DesignSize = t["design"] is { } design ? Pair(design) : node.Size;
        node.Visible = !Flag(t, "hide");
        node.Alpha = Number(t["alpha"], 1);
        node.Zoom = Number(t["scale"], 1);
        node.ClipsToBounds = Flag(t, "clip");
        node.TakesTouches = Flag(t, "solid") || t["tap"] != null;
        if (t["kids"] is JsonArray kids)
            foreach (var child in kids) node.Add(CreateNode(table, child!.AsObject(), node.DesignSize));
        return node;
    }

    static float AnchorOf(bool isAtStart, bool isAtEnd)
    {
        if (isAtStart) return 0;
        return isAtEnd ? 1 : .5f;
    }

    ScrollList List(ScreenTable table, JsonObject t)
    {
        var row = (string)t["row"]!;
        return new()
        {
            Step = Pair(t["step"]!),
            Columns = (int)Number(t["across"], 1),
            CreateRow = () => CreateNode(table, table.Part(row), Vector2.Zero)
        };
    }

    Widget Widget(ScreenTable table, JsonObject t)
    {
        var look = (string?)t["look"] ?? "";
        bool cells = look.StartsWith("cells/");
        if (cells) look = look[6..];
        float defaultFill = Looks.Look.Of(look) is { Kind: LookKind.Clock } clock ? clock.Numbers[0] : 1;
        var widget = new Widget
        {
            Look = look,
            Fill = Number(t["fill"], defaultFill),
            DrawsSector = Flag(t, "pie"),
            Flip = Flag(t, "flip"),
            Rotation = Number(t["turn"]),
            IsRound = (string?)t["touch"] == "round",
            Detail = Detail(t),
            IsTextAtTop = Flag(t, "top"),
            Align = ((string?)t["align"] ?? (look is "" or "field" ? "l" : "c"))[0]
        };
        if (cells) widget.Mask = Cells(t["seen"] as JsonArray);
        if (t["tint"] is { } tint) widget.Tint = Colours.Parse((string)tint!);
        if (t["pad"] is { } pad) widget.Padding = new(Pair(pad), Number(pad[2]), Number(pad[3]));
        widget.Style = Style(table, t, look);
        if ((string?)t["text"] is { Length: > 0 } text)
        {
            var values = t["values"] as JsonArray ?? [];
            widget.Text = texts.Format(text, [.. values.Select(value => value!.ToString())]);
        }
        return widget;
    }

    // The map has 86 x 22 cells of 2 world units, starting at -105, -17. On the screen,
    // a cell is 8 wide. "seen" are sample positions of units that reveal the map around them.
    static CellMask Cells(JsonArray? seen)
    {
        var mask = new CellMask(86, 22, new(-108, -44.5f), new(8));
        foreach (var position in seen ?? [])
        {
            int column = (int)((Number(position![0]) + 105) / 2);
            int row = 21 - (int)((Number(position[1]) + 17) / 2);
            mask.Show(column - 7, row - 7, column + 8, row + 8);
        }
        return mask;
    }

    TextStyle Style(ScreenTable table, JsonObject t, string look)
    {
        var name = (string?)t["style"] ?? StyleNameOf(look);
        var s = table.Styles[name] ?? table.Styles["body"]!;
        var size = texts.IsLatin && t["latin"] != null ? t["latin"] : t["size"];
        float height = Number(size, Number(s[0]));
        var colour = Colours.Parse((string?)t["colour"] ?? (string)s[1]!);
        Color? outline = (string?)s[2] is { } outlineColour ? Colours.Parse(outlineColour) : null;
        return new(height, colour, outline, Number(s[3]), (bool)s[4]!);
    }

    static string StyleNameOf(string look)
    {
        if (look.StartsWith("btn_")) return look.Replace("_pressed", "").Replace("_selected", "");
        return look == "title" || look.StartsWith("tab_") ? look : "body";
    }

    static LookDetail Detail(JsonObject t)
    {
        var none = LookDetail.None;
        var detail = new LookDetail
        {
            Round = t["round"] is { } round ? Number(round) : null,
            Back = (string?)t["back"],
            Grey = Flag(t, "grey"),
            NoShadow = Flag(t, "noShadow"),
            Ring = Number(t["ring"]),
            Of = Number(t["of"], none.Of),
            Filled = Number(t["filled"]),
            Wide = Number(t["wide"], none.Wide),
            Eyes = Number(t["eyes"], none.Eyes),
            Shift = Number(t["dx"]),
            Blur = Number(t["blur"]),
            Without = (string?)t["without"],
            Focus = Number(t["focus"], none.Focus),
            Zoom = Number(t["zoom"]),
            Foe = Flag(t, "foe")
        };
        return detail == none ? none : detail;
    }
}
