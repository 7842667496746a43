using System.Globalization;
using Velmora.Screen.Drawing;

namespace Velmora.Screen.Looks;

/// <summary>
/// How a look is drawn. A piece comes from the widget sheets, and a still from the <see cref="ILookRenderer"/>. Ticks
/// are marks on a bar, and pips are a row of dots of which some are lit. A hole is a shade with a round opening.
/// </summary>
public enum LookKind { None, Piece, Still, Fill, Clock, Ticks, Pips, Hole }

/// <summary>
/// The appearance of a widget, as the tables write it: "btn_gold" is a piece of the widget sheets, "item/1201"
/// or "cat/baozhu:walk:4" a picture, "fill/#2C1B52 #1C0F34" a gradient, "pie/0.6 #1A0C2EB8" a clock's face.
/// </summary>
public sealed class Look
{
    internal const float PressedTextLift = 3;

    static readonly Dictionary<string, Look> looks = [];
    static readonly Color clockShade = Colours.Parse("#1A0C2EB8");

    public static Look None { get; } = new("");

    public static Look Of(string text)
    {
        if (text.Length == 0) return None;
        lock (looks) return looks.TryGetValue(text, out var look) ? look : looks[text] = new(text);
    }

    Look(string text)
    {
        Text = text;
        int slash = text.IndexOf('/');
        (Category, Value) = slash < 0 ? ("", text) : (text[..slash], text[(slash + 1)..]);
        Kind = text == "" ? LookKind.None : Category switch
        {
            "" => Value switch { "ticks" => LookKind.Ticks, "pips" => LookKind.Pips, _ => LookKind.Piece },
            "fill" => LookKind.Fill, "pie" => LookKind.Clock, "hole" => LookKind.Hole, _ => LookKind.Still
        };
        var words = Value.Split(' ', StringSplitOptions.RemoveEmptyEntries);
        if (Kind is LookKind.Clock or LookKind.Hole)
            Numbers = [.. words.Where(w => w[0] != '#').Select(w => float.Parse(w, CultureInfo.InvariantCulture))];
        if (Kind is LookKind.Clock or LookKind.Hole or LookKind.Fill)
            Colors = [.. words.Where(w => w[0] == '#').Select(Colours.Parse)];
        if (Kind == LookKind.Clock && Colors.Length == 0) Colors = [clockShade];
        if (Kind != LookKind.Piece) return;
        bool isButton = Value.StartsWith("btn_", StringComparison.Ordinal);
        bool isPlayButton = Value.StartsWith("btn_play", StringComparison.Ordinal);
        bool isPressed = Value.EndsWith("_pressed", StringComparison.Ordinal);
        TextMargin = Value switch
        {
            _ when isPlayButton => 40,
            _ when isButton => 20,
            _ when Value.StartsWith("tab_", StringComparison.Ordinal) => 16,
            "title" => 66,
            "field" => 26,
            "chip" or "tag" => 14,
            _ => 0
        };
        TextLift = Value switch
        {
            _ when isPlayButton => -8,
            _ when isPressed => PressedTextLift,
            _ when isButton => 5,
            "title" => 8,
            _ => 0
        };
        if (!isButton || isPressed) return;
        PressedLook = Value + "_pressed";
        if (isPlayButton) DisabledLook = "btn_play_disabled";
        else if (!Value.StartsWith("btn_round", StringComparison.Ordinal)) DisabledLook = "btn_disabled";
    }

    /// <summary>Whether the look is a button, a ribbon or a tag, whose text is a label.</summary>
    public bool HasLabel => TextMargin > 0 && Value != "field";

    /// <summary>Room that the look needs on both sides of a text.</summary>
    public float TextMargin { get; }

    /// <summary>How far the text stands above the middle.</summary>
    public float TextLift { get; }

    /// <summary>Name of the look for the pressed button; empty if there is none.</summary>
    public string PressedLook { get; } = "";

    /// <summary>Name of the look for the disabled button; empty if there is none.</summary>
    public string DisabledLook { get; } = "";

    public string Text { get; }
    public LookKind Kind { get; }

    /// <summary>The text before the slash, or "" if there is no slash.</summary>
    public string Category { get; }

    /// <summary>The text after the slash, or the whole text if there is no slash.</summary>
    public string Value { get; }
    public float[] Numbers { get; } = [];
    public Color[] Colors { get; } = [];
}

/// <summary>Options that a table adds to a look. Lengths are in canvas units.</summary>
public sealed record LookDetail
{
    public static LookDetail None { get; } = new();

    /// <summary>Radius of round corners. For skill pictures, a share of their width.</summary>
    public float? Round { get; init; }

    /// <summary>Background colours of a face or a bust.</summary>
    public string? Back { get; init; }
    public bool Grey { get; init; }

    /// <summary>For heroes and effects: whether the shadow on the ground is left out.</summary>
    public bool NoShadow { get; init; }

    /// <summary>Thickness of the ring, if a clock has one instead of a full face.</summary>
    public float Ring { get; init; }

    /// <summary>Number of ticks or pips.</summary>
    public float Of { get; init; } = 5;

    /// <summary>Number of pips that are lit.</summary>
    public float Filled { get; init; }

    /// <summary>For a bust: the visible width of the drawing, in its own units.</summary>
    public float Wide { get; init; } = 330;

    /// <summary>For a bust: the distance of the eyes from the upper edge, as a share of the height.</summary>
    public float Eyes { get; init; } = .56f;

    /// <summary>For a bust: how far the hero is moved to the right.</summary>
    public float Shift { get; init; }

    /// <summary>Strength of the blur; 0 for a sharp picture.</summary>
    public float Blur { get; init; }

    /// <summary>For a scene: the ID of the part that is left out.</summary>
    public string? Without { get; init; }

    /// <summary>For an effect: its scale; 0 means 0.5.</summary>
    public float Zoom { get; init; }

    /// <summary>For an effect: whether it has the colours of the opponents.</summary>
    public bool Foe { get; init; }
}
