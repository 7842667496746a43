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
/// var line = app.Screens.Part("hud", "noteLine");               // one of its parts, for rows and other copies
/// </code>
/// </summary>
public sealed class Screens(string folder, TextTable texts)
{
    readonly Dictionary<string, ScreenTable> tables = [];

    public IEnumerable<string> Names => Directory.GetFiles(folder, "*.json").Select(f => Path.GetFileNameWithoutExtension(f)!).Where(n => n != "parts").Order();
    public IEnumerable<string> States(string screen) => Table(screen).States;

    /// <param name="state">one of the states that the table defines</param>
    /// <param name="samples">fills lists with their sample rows, and adds the screen behind this one</param>
    public Node Build(string screen, string? state = null, bool samples = false)
    {
        var table = Table(screen);
        var root = Make(table, table.Tree(state, samples, samples), Stage.DesignSize);
        (root.Ids, root.SourceFile) = ([screen], FileOf(screen));
        return root;
    }

    public Node Part(string screen, string part)
    {
        var table = Table(screen);
        var node = Make(table, table.Part(part), Vector2.Zero);
        node.SourceFile = FileOf(screen);
        return node;
    }

    /// <summary>Gives a button another look, with the matching text style. The font size doesn't change.</summary>
    public void ApplyLook(Widget button, string look)
    {
        if (button.Look != look) (button.Look, button.Style) = (look, Style(tables.Values.First(), [], look) with { Size = button.Style.Size });
    }

    static string FileOf(string screen) => $"data/screens/{screen}.json";

    ScreenTable Table(string screen) => tables.TryGetValue(screen, out var table) ? table : tables[screen] = new(folder, screen);

    static float Number(JsonNode? n, float other = 0) => n is JsonValue v ? v.TryGetValue(out float f) ? f : v.TryGetValue(out int i) ? i : other : other;
    static Vector2 Pair(JsonNode n, int from = 0) => new(Number(n[from]), Number(n[from + 1]));
    static bool Flag(JsonObject t, string key) => t[key] is JsonValue v && v.TryGetValue(out bool b) && b;

    Node Make(ScreenTable table, JsonObject t, Vector2 parent)
    {
        Node node = t["rows"] != null && t["kids"] == null ? List(table, t)
            : t["look"] != null || t["text"] != null || t["tap"] != null || t["id"] != null ? Widget(table, t) : new Node();
        node.Ids = ((string?)t["id"] ?? "").Split(' ', StringSplitOptions.RemoveEmptyEntries);
        if (t["when"] is { } when && (string)when! == "keyboard") node.Ids = [.. node.Ids, "keyboard"];
        var to = (string?)t["to"] ?? "";
        bool left = to.Contains('l'), right = to.Contains('r'), top = to.Contains('t'), bottom = to.Contains('b');
        var at = t["at"] ?? throw new InvalidDataException($"the widget \"{node.Name}\" has no \"at\"");
        node.Size = Pair(at, 2);
        node.Anchor = node.Pivot = new(left ? 0 : right ? 1 : .5f, top ? 0 : bottom ? 1 : .5f);
        if (t["pivot"] is { } pivot) node.Pivot = Pair(pivot);
        node.Position = Pair(at) + node.Size * node.Pivot - parent * node.Anchor;
        node.Grow = new(left && right ? 1 : 0, top && bottom ? 1 : 0);
        node.DesignSize = t["design"] is { } design ? Pair(design) : node.Size;
        node.Visible = !Flag(t, "hide");
        node.Alpha = Number(t["alpha"], 1);
        node.Zoom = Number(t["scale"], 1);
        node.ClipsToBounds = Flag(t, "clip");
        node.TakesTouches = Flag(t, "solid") || t["tap"] != null;
        if (t["kids"] is JsonArray kids) foreach (var child in kids) node.Add(Make(table, child!.AsObject(), node.DesignSize));
        return node;
    }

    ScrollList List(ScreenTable table, JsonObject t)
    {
        var row = (string)t["row"]!;
        return new() { Step = Pair(t["step"]!), Columns = (int)Number(t["across"], 1), CreateRow = () => Make(table, table.Part(row), Vector2.Zero) };
    }

    Widget Widget(ScreenTable table, JsonObject t)
    {
        var look = (string?)t["look"] ?? "";
        bool cells = look.StartsWith("cells/");
        if (cells) look = look[6..];
        var widget = new Widget
        {
            Look = look, Fill = Number(t["fill"], Looks.Look.Of(look) is { Kind: LookKind.Clock } clock ? clock.Numbers[0] : 1), DrawsSector = Flag(t, "pie"),
            Flip = Flag(t, "flip"), Rotation = Number(t["turn"]),
            IsRound = (string?)t["touch"] == "round", Detail = Detail(t), IsTextAtTop = Flag(t, "top"),
            Align = ((string?)t["align"] ?? (look is "" or "field" ? "l" : "c"))[0]
        };
        if (cells) widget.Mask = Cells(t["seen"] as JsonArray);
        if (t["tint"] is { } tint) widget.Tint = Colours.Parse((string)tint!);
        if (t["pad"] is { } pad) widget.Padding = new(Pair(pad), Number(pad[2]), Number(pad[3]));
        widget.Style = Style(table, t, look);
        if ((string?)t["text"] is { Length: > 0 } text) widget.Text = texts.Format(text, [.. (t["values"] as JsonArray ?? []).Select(v => v!.ToString())]);
        return widget;
    }

    // The map has 86 x 22 cells of 2 world units, starting at -105, -17. On the screen,
    // a cell is 8 wide. "seen" are sample positions of units that reveal it.
    static CellMask Cells(JsonArray? seen)
    {
        var mask = new CellMask(86, 22, new(-108, -44.5f), new(8));
        foreach (var at in seen ?? [])
        {
            int column = (int)((Number(at![0]) + 105) / 2), row = 21 - (int)((Number(at[1]) + 17) / 2);
            mask.Show(column - 7, row - 7, column + 8, row + 8);
        }
        return mask;
    }

    TextStyle Style(ScreenTable table, JsonObject t, string look)
    {
        var name = (string?)t["style"]
            ?? (look.StartsWith("btn_") ? look.Replace("_pressed", "").Replace("_selected", "")
                : look == "title" ? "title" : look.StartsWith("tab_") ? look : "body");
        var s = table.Styles[name] ?? table.Styles["body"]!;
        var size = texts.IsLatin && t["latin"] != null ? t["latin"] : t["size"];
        return new(Number(size, Number(s[0])), Colours.Parse((string?)t["colour"] ?? (string)s[1]!), (string?)s[2] is { } line ? Colours.Parse(line) : null,
            Number(s[3]), (bool)s[4]!);
    }

    static LookDetail Detail(JsonObject t)
    {
        var none = LookDetail.None;
        var detail = new LookDetail
        {
            Round = t["round"] is { } round ? Number(round) : null, Back = (string?)t["back"], Grey = Flag(t, "grey"), NoShadow = Flag(t, "noShadow"),
            Ring = Number(t["ring"]),
            Of = Number(t["of"], none.Of), Filled = Number(t["filled"]), Wide = Number(t["wide"], none.Wide), Eyes = Number(t["eyes"], none.Eyes),
            Shift = Number(t["dx"]),
            Blur = Number(t["blur"]), Without = (string?)t["without"], Focus = Number(t["focus"], none.Focus), Zoom = Number(t["zoom"]), Foe = Flag(t, "foe")
        };
        return detail == none ? none : detail;
    }
}
