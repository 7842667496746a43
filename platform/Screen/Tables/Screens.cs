/*
 * Turns the JSON tree of a screen or part into nodes that can be drawn. GetTable loads a
 * ScreenTable on first use, which expands shared parts, states and samples into a new tree for
 * each call. CreateNode then walks down this tree, chooses a list, a widget or a plain node for
 * each element, and converts its box into an anchored position. Looks, text styles and masks are
 * filled in by the smaller methods. ApplyLook and CreateDisabledStyle take the styles from any
 * loaded table, so one must have been loaded before.
 */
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
/// var line = app.Screens.BuildPart("hud", "noteLine");          // a part of the table, for rows and other copies
/// </code>
/// </summary>
public sealed class Screens(string folder, TextTable texts)
{
    /// <summary>
    /// Tables by screen name. Each is read once, so this object doesn't see later changes to a file
    /// it has loaded.
    /// </summary>
    readonly Dictionary<string, ScreenTable> tables = [];

    /// <summary>
    /// "parts" is left out because it holds the shared parts and styles that ScreenTable reads for
    /// each screen.
    /// </summary>
    public IEnumerable<string> Names => Directory.GetFiles(folder, "*.json")
        .Select(file => Path.GetFileNameWithoutExtension(file)!).Where(name => name != "parts").Order();
    public IEnumerable<string> GetStates(string screen) => GetTable(screen).States;

    /// <param name="state">one of the states that the table defines</param>
    /// <param name="samples">whether to fill lists with sample rows, and to add the screen behind this one</param>
    public Node Build(string screen, string? state = null, bool samples = false)
    {
        var table = GetTable(screen);
        var root = CreateNode(table, table.CreateTree(state, samples, samples), Stage.DesignSize);
        // Replaces the IDs that CreateNode has set, so that the root bears the name of its screen.
        root.Ids = [screen];
        root.SourceFile = GetPath(screen);
        return root;
    }

    public Node BuildPart(string screen, string part)
    {
        var table = GetTable(screen);
        // With a parent of size zero, the anchor doesn't shift the position: it is the corner in
        // "at" plus the pivot's share of the size.
        var node = CreateNode(table, table.CreatePart(part), Vector2.Zero);
        node.SourceFile = GetPath(screen);
        return node;
    }

    /// <summary>Gives a button another look, with the matching text style. The font size doesn't change.</summary>
    public void ApplyLook(Widget button, string look)
    {
        if (button.Look == look) return;
        var anyTable = tables.Values.First();                       // all tables have the styles of parts.json
        // The empty JSON object means no overrides: the colour and outline come from the style of
        // the new look, and a "colour" in the button's own table row isn't kept.
        var style = CreateStyle(anyTable, [], look) with { Size = button.Style.Size };
        button.Look = look;
        button.Style = style;
        button.DisabledStyle = CreateDisabledStyle(look, style.Size);
    }

    static string GetPath(string screen) => $"data/screens/{screen}.json";

    ScreenTable GetTable(string screen) =>
        tables.TryGetValue(screen, out var table) ? table : tables[screen] = new(folder, screen);

    /// <summary>
    /// Missing values and texts give the default. A number parsed from a file converts to float,
    /// but a node created in code from an int only gives an int, hence the second attempt.
    /// </summary>
    static float GetNumber(JsonNode? node, float defaultValue = 0)
    {
        if (node is not JsonValue value) return defaultValue;
        if (value.TryGetValue(out float number)) return number;
        return value.TryGetValue(out int integer) ? integer : defaultValue;
    }
    /// <summary>
    /// Both entries must exist: an index beyond the end of the array throws.
    /// </summary>
    static Vector2 GetVector(JsonNode n, int startIndex = 0) =>
        new(GetNumber(n[startIndex]), GetNumber(n[startIndex + 1]));
    static bool GetFlag(JsonObject json, string key) => json[key] is JsonValue v && v.TryGetValue(out bool b) && b;

    Node CreateNode(ScreenTable table, JsonObject json, Vector2 parent)
    {
        Node node;
        // Lists come first because they may have an ID or look too. If ScreenTable has added
        // sample rows as "kids", the list becomes an ordinary node with these children.
        if (json["rows"] != null && json["kids"] == null) node = CreateList(table, json);
        else if (json["look"] != null || json["text"] != null || json["tap"] != null || json["id"] != null)
            node = CreateWidget(table, json);
        else node = new();
        node.Ids = ((string?)json["id"] ?? "").Split(' ', StringSplitOptions.RemoveEmptyEntries);
        var edges = (string?)json["to"] ?? "";
        bool left = edges.Contains('l'), right = edges.Contains('r');
        bool top = edges.Contains('t'), bottom = edges.Contains('b');
        var box = json["at"] ?? throw new InvalidDataException($"the widget \"{node.Name}\" has no \"at\"");
        node.Size = GetVector(box, 2);
        node.Anchor = node.Pivot = new(AnchorOf(left, right), AnchorOf(top, bottom));
        if (json["pivot"] is { } pivot) node.Pivot = GetVector(pivot);
        // Converts the corner in "at" to the distance between anchor and pivot. With a parent 1920
        // wide, a widget at 1700 with width 200 and "r" gets 1700 + 200 - 1920 = -20, so it ends
        // 20 units before the right edge. Anchor and pivot must be set before this.
        node.Position = GetVector(box) + node.Size * node.Pivot - parent * node.Anchor;
        node.Grow = new(left && right ? 1 : 0, top && bottom ? 1 : 0);
        // When a table gives a part another box, ScreenTable keeps the part's former size in
        // "design". The children's positions refer to that size, so it is passed to them below as
        // the parent's size.
        node.DesignSize = json["design"] is { } design ? GetVector(design) : node.Size;
        node.Visible = !GetFlag(json, "hide");
        node.Alpha = GetNumber(json["alpha"], 1);
        node.Zoom = GetNumber(json["scale"], 1);
        node.ClipsToBounds = GetFlag(json, "clip");
        node.TakesTouches = GetFlag(json, "solid") || json["tap"] != null;
        if (json["kids"] is JsonArray kids)
            foreach (var child in kids) node.Add(CreateNode(table, child!.AsObject(), node.DesignSize));
        return node;
    }

    /// <summary>
    /// If both edges are named, the start wins, and Grow stretches the node. If neither is, it is
    /// anchored at the centre.
    /// </summary>
    static float AnchorOf(bool isAtStart, bool isAtEnd)
    {
        if (isAtStart) return 0;
        return isAtEnd ? 1 : .5f;
    }

    ScrollList CreateList(ScreenTable table, JsonObject json)
    {
        // Each call of CreateRow expands the part again, so rows share no JSON or nodes. Sample
        // texts are removed from them.
        var row = (string)json["row"]!;
        return new()
        {
            Step = GetVector(json["step"]!),
            Columns = (int)GetNumber(json["across"], 1),
            CreateRow = () => CreateNode(table, table.CreatePart(row), Vector2.Zero)
        };
    }

    Widget CreateWidget(ScreenTable table, JsonObject json)
    {
        var look = (string?)json["look"] ?? "";
        // The prefix only asks for a mask of cells. The rest is the actual look, which also
        // decides the style and alignment.
        bool cells = look.StartsWith("cells/");
        if (cells) look = look[6..];
        // A clock look carries its own fill as its first number, which "fill" overrides.
        float defaultFill = Looks.Look.Of(look) is { Kind: LookKind.Clock } clock ? clock.Numbers[0] : 1;
        var widget = new Widget
        {
            Look = look,
            Fill = GetNumber(json["fill"], defaultFill),
            DrawsSector = GetFlag(json, "pie"),
            Flip = GetFlag(json, "flip"),
            Rotation = GetNumber(json["turn"]),
            IsRound = (string?)json["touch"] == "round",
            Detail = CreateDetail(json),
            IsTextAtTop = GetFlag(json, "top"),
            Align = ((string?)json["align"] ?? (look is "" or "field" ? "l" : "c"))[0]
        };
        if (cells) widget.Mask = CreateMask(json["seen"] as JsonArray);
        if (json["tint"] is { } tint) widget.Tint = Colours.Parse((string)tint!);
        if (json["pad"] is { } pad) widget.Padding = new(GetVector(pad), GetNumber(pad[2]), GetNumber(pad[3]));
        widget.Style = CreateStyle(table, json, look);
        widget.DisabledStyle = CreateDisabledStyle(look, widget.Style.Size);
        if ((string?)json["text"] is { Length: > 0 } text)
        {
            // Without samples, ScreenTable has emptied the text of a widget with "values", so
            // these only appear in sample screens.
            var values = json["values"] as JsonArray ?? [];
            widget.Text = texts.Format(text, [.. values.Select(value => value!.ToString())]);
        }
        return widget;
    }

    // The map has 86 x 22 cells of 2 world units, starting at -105, -17. On the widget, they start at -108, -44.5, and
    // a cell is 8 wide. "seen" are sample positions of units, which reveal 7 cells on each side.
    static CellMask CreateMask(JsonArray? positions)
    {
        var mask = new CellMask(86, 22, new(-108, -44.5f), new(8));
        foreach (var position in positions ?? [])
        {
            // A unit at -5, 5 is in column 100 / 2 = 50 and row 21 - 22 / 2 = 10, because rows
            // count against the world's second axis. It reveals from 43, 3 up to but not including
            // 58, 18.
            int column = (int)((GetNumber(position![0]) + 105) / 2);
            int row = 21 - (int)((GetNumber(position[1]) + 17) / 2);
            mask.Show(column - 7, row - 7, column + 8, row + 8);
        }
        return mask;
    }

    TextStyle CreateStyle(ScreenTable table, JsonObject json, string look)
    {
        // The style named in the table wins over the one that belongs to the look. If parts.json
        // lacks it, "body" is used, which must exist.
        var name = (string?)json["style"] ?? StyleNameOf(look);
        // A style is a list: size, colour, outline, width of the outline, bold.
        var row = table.Styles[name] ?? table.Styles["body"]!;
        // "latin" replaces "size" only if the texts are Latin. Without either, the size of the
        // style applies.
        var size = texts.IsLatin && json["latin"] != null ? json["latin"] : json["size"];
        float height = GetNumber(size, GetNumber(row[0]));
        var colour = Colours.Parse((string?)json["colour"] ?? (string)row[1]!);
        Color? outline = (string?)row[2] is { } outlineColour ? Colours.Parse(outlineColour) : null;
        return new(height, colour, outline, GetNumber(row[3]), (bool)row[4]!);
    }

    /// <summary>
    /// Returns null if the look has no disabled variant. Only the size is taken over from the
    /// normal style.
    /// </summary>
    TextStyle? CreateDisabledStyle(string look, float size) =>
        Looks.Look.Of(look).DisabledLook is { Length: > 0 } disabledLook
            ? CreateStyle(tables.Values.First(), [], disabledLook) with { Size = size } : null;

    /// <summary>
    /// Button states share one style: "btn_blue_pressed" gives "btn_blue". Titles and tabs use
    /// their look as the name.
    /// </summary>
    static string StyleNameOf(string look)
    {
        if (look.StartsWith("btn_")) return look.Replace("_pressed", "").Replace("_selected", "");
        return look == "title" || look.StartsWith("tab_") ? look : "body";
    }

    /// <summary>
    /// Of, Wide and Eyes take their defaults from None rather than 0. Round stays null without its
    /// key, so that a missing value differs from 0.
    /// </summary>
    static LookDetail CreateDetail(JsonObject json)
    {
        var none = LookDetail.None;
        var detail = new LookDetail
        {
            Round = json["round"] is { } round ? GetNumber(round) : null,
            Back = (string?)json["back"],
            Grey = GetFlag(json, "grey"),
            NoShadow = GetFlag(json, "noShadow"),
            Ring = GetNumber(json["ring"]),
            Of = GetNumber(json["of"], none.Of),
            Filled = GetNumber(json["filled"]),
            Wide = GetNumber(json["wide"], none.Wide),
            Eyes = GetNumber(json["eyes"], none.Eyes),
            Shift = GetNumber(json["dx"]),
            Blur = GetNumber(json["blur"]),
            Without = (string?)json["without"],
            Zoom = GetNumber(json["zoom"]),
            Foe = GetFlag(json, "foe")
        };
        return detail == none ? none : detail;
    }
}
