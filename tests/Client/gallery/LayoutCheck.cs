using System.Text.RegularExpressions;
using Velmora.Screen.Looks;
using Velmora.Screen.Tables;

namespace Velmora.Client.Tests.Gallery;

/// <summary>
/// Finds layout errors of a screen, in windows of several shapes. Texts must be complete, readable and translated.
/// Images must exist. Buttons must be large enough for a finger. Widgets must stay in the window and must not overlap.
/// </summary>
sealed partial class LayoutCheck(App app)
{
    /// <summary>
    /// Minimum size of buttons and of fonts, in canvas units. They equal a fingertip on a phone, and 12 pixels in a
    /// window of the initial size.
    /// </summary>
    const float Finger = 72, MinFontSize = 18;
    /// <summary>Allowed rounding error in canvas units, and the alpha from which a widget is visible.</summary>
    const float Rounding = 1.5f, Seen = .05f;

    /// <summary>
    /// Allowed overlap of two widgets, in canvas units; the area from which a button counts as a background; the area
    /// from which a widget covers what is below it.
    /// </summary>
    const float Edge = 6, Ground = 800 * 600, Plate = 400 * 200;

    static readonly (string Name, int Width, int Height)[] windows =
        [("16:9", 1920, 1080), ("16:10", 1920, 1200), ("4:3", 1920, 1440), ("21:9", 2520, 1080)];

    /// <summary>Minimum distance between a text and the sides of its background.</summary>
    const float Margin = 8;

    /// <summary>Width of the frame of a card, which isn't part of the background.</summary>
    const float CardFrame = 12;

    static readonly string[] backgrounds = ["panel", "plaque", "row", "card", "toast", "bubble"];

    readonly ScreenCheck pictures = new(Velmora.Screen.Storage.DataPath.Root,
        static (art, looks) => new LookRenderer(art, looks));
    readonly Stage stage = app.Stage;

    /// <summary>Texts from players, which are the same in every language; null if they aren't known.</summary>
    public IEnumerable<string>? Written { get; init; }

    public IEnumerable<string> FindErrors(Node screen)
    {
        HashSet<(Node, Node)>? usual = null;
        foreach (var (name, width, height) in windows)
        {
            Resize(width, height);
            foreach (string error in InWindow(screen)) yield return $"{name}: {error}";
            var meeting = Meetings(screen);
            usual ??= [.. meeting];
            foreach (var pair in meeting)
                if (!usual.Contains(pair))
                    yield return $"{name}: {NameOf(pair.One)} and {NameOf(pair.Other)} overlap";
        }
        Resize(windows[0].Width, windows[0].Height);
    }

    void Resize(int width, int height)
    {
        stage.Resize(width, height);
        // Without this, scenes would change their size only in their next update.
        foreach (var scene in app.Scenes.All) scene.Root.Size = stage.Root.Size;
        stage.UpdateLayout();
    }

    // ---- overlaps

    static string NameOf(Node node)
    {
        if (node.Name != "") return node.Name;
        if (node is Widget { Text: not "" } widget) return $"\"{widget.Text}\"";
        return node.Parent == null ? "" : "a part of " + NameOf(node.Parent);
    }

    List<(Node One, Node Other)> Meetings(Node screen)
    {
        var marks = new List<(Node Node, Box At)>();
        Mark(screen, stage.Root.Bounds, marks);
        var meeting = new List<(Node, Node)>();
        for (int i = 0; i < marks.Count; i++)
            for (int j = 0; j < i; j++)
                if (marks[i].At.Intersect(marks[j].At) is { Width: > Edge, Height: > Edge }
                    && !PanelSceneTests.IsIn(marks[i].Node, marks[j].Node))
                    meeting.Add((marks[j].Node, marks[i].Node));
        return meeting;
    }

    /// <summary>Collects the areas that players read or press: texts, buttons, and each list as a whole.</summary>
    void Mark(Node node, Box sight, List<(Node, Box)> marks)
    {
        if (!node.Visible || node.TotalAlpha < Seen) return;
        if (node.ClipsToBounds) sight = sight.Intersect(node.Bounds);
        var bounds = node switch
        {
            ScrollList => node.Bounds,
            Widget { IsButton: true } when node.Bounds.Width * node.Bounds.Height < Ground => node.Bounds,
            Widget { Text: not "" } text => text.TextBounds,
            _ => default
        };
        // A shade or a window covers all widgets below it.
        if (bounds.IsEmpty && node is Widget { Look: not "" } && node.Bounds.Width * node.Bounds.Height > Plate)
            marks.RemoveAll(below => !below.Item2.Intersect(node.Bounds).IsEmpty);
        if (!bounds.IsEmpty) marks.Add((node, bounds.Intersect(sight)));
        if (node is ScrollList) return;
        foreach (var child in node.Children) Mark(child, sight, marks);
    }

    IEnumerable<string> InWindow(Node screen)
    {
        var seen = new List<Widget>();
        Collect(screen, stage.Root.Bounds, seen);
        foreach (var widget in seen)
        {
            if (widget.Text.Length > 0)
                foreach (string error in OfText(widget)) yield return $"{widget.Name} {error}: \"{widget.Text}\"";
            if (!pictures.HasArtFor(widget.Look)) yield return $"{widget.Name} has no image \"{widget.Look}\"";
        }
        foreach (string error in OfLines(screen)) yield return error;
        foreach (string error in OfBackgrounds(screen)) yield return error;
        var buttons = seen.FindAll(IsInReach);
        for (int i = 0; i < buttons.Count; i++)
        {
            var bounds = buttons[i].Bounds;
            if (Math.Min(bounds.Width, bounds.Height) < Finger - Rounding)
                yield return $"{buttons[i].Name} is too small for a finger, {bounds.Width:0} x {bounds.Height:0}";
            if (!Holds(stage.Root.Bounds, bounds)) yield return $"{buttons[i].Name} leaves the window";
            for (int j = 0; j < i; j++)
                if (Overlap(buttons[i], buttons[j])) yield return $"{buttons[i].Name} partly covers {buttons[j].Name}";
        }
    }

    IEnumerable<string> OfText(Widget widget)
    {
        if (!widget.FitsText()) yield return "doesn't fit";
        else if (widget.MinFontSize < MinFontSize)
            yield return $"is printed too small, {widget.MinFontSize:0.#}";
        if (IsCut(widget)) yield return "is cut off";
        if (Look.Of(widget.Look).HasLabel && widget.TextBounds.Height > 2 * widget.MinFontSize
            && !widget.Text.Contains('\n'))
            yield return "needs two lines on a background for one";
        string? ownText = Written?.Aggregate(widget.Text, static (text, written) => text.Replace(written, ""));
        if (app.Texts.IsLatin && ownText?.Any(static letter => letter is >= '\u4e00' and < '\u9fff') == true)
            yield return "isn't translated";
        if (Written != null && Numbers.Level(1)[0] != 'L' && Level.IsMatch(widget.Text))
            yield return "shows a level in the wrong language";
        if (Written != null && app.Texts.NumberFormat.NumberDecimalSeparator == "," && Point.IsMatch(widget.Text))
            yield return "shows a number in the wrong format";
    }

    [GeneratedRegex(@"\b[Ll]v ?\d")] private static partial Regex Level { get; }

    /// <summary>
    /// Finds numbers with a decimal point. Versions and dates have several points, and stores format their own prices.
    /// </summary>
    [GeneratedRegex(@"(?<![\d.v$])\d+\.\d+(?![\d.])")] private static partial Regex Point { get; }

    /// <summary>
    /// Finds texts that touch another text, such as long names in a list, or that are covered by a frame or a button.
    /// </summary>
    IEnumerable<string> OfLines(Node screen)
    {
        var words = new List<Widget>();
        var errors = new List<string>();
        Read(screen, stage.Root.Bounds);
        return errors;

        void Read(Node node, Box sight)
        {
            if (!node.Visible || node.TotalAlpha < Seen) return;
            if (node.ClipsToBounds) sight = sight.Intersect(node.Bounds);
            if (node is Widget widget && !sight.Intersect(widget.Bounds).IsEmpty)
            {
                if (widget.Look.StartsWith("frame", StringComparison.Ordinal))
                    errors.AddRange(words
                        .Where(label => IsOnEdge(label.Look != "" ? label.Bounds : label.TextBounds, widget.Bounds))
                        .Select(label => $"{label.Name} lies under the edge of {widget.Name}: \"{label.Text}\""));
                else if (widget.Look != "" && widget.Bounds.Width * widget.Bounds.Height > Plate)
                    words.RemoveAll(label => !label.TextBounds.Intersect(widget.Bounds).IsEmpty);
                else if (widget is { Look: not "", IsButton: true })
                    errors.AddRange(words
                        .Where(label => InSight(label).Intersect(widget.Bounds)
                            is { Width: > Edge, Height: > Edge })
                        .Select(label => $"{label.Name} lies under {widget.Name}: \"{label.Text}\""));
                else if (widget is { Look: not "", Text: not "" })
                    words.RemoveAll(label => !label.TextBounds.Intersect(widget.Bounds).IsEmpty);
                if (widget.Text.Any(char.IsLetter) && !sight.Intersect(widget.TextBounds).IsEmpty)
                {
                    foreach (var label in words.Where(label => RunTogether(label, widget)))
                        errors.Add($"{label.Name} and {widget.Name} run together: "
                            + $"\"{label.Text}\", \"{widget.Text}\"");
                    words.Add(widget);
                }
            }
            foreach (var child in node.Children) Read(child, sight);
        }
    }

    /// <summary>Finds texts that touch or cross the edge of their background.</summary>
    IEnumerable<string> OfBackgrounds(Node screen)
    {
        var grounds = new List<Widget>();
        var errors = new List<string>();
        Read(screen, stage.Root.Bounds);
        return errors;

        void Read(Node node, Box sight)
        {
            if (!node.Visible || node.TotalAlpha < Seen) return;
            if (node.ClipsToBounds) sight = sight.Intersect(node.Bounds);
            if (node is Widget widget)
            {
                if (widget.Look != "") grounds.Add(widget);
                bool isReadable = widget.Text.Any(char.IsLetterOrDigit) && Holds(sight, widget.TextBounds);
                var ground = isReadable
                    ? grounds.FindLast(below => below.Bounds.Contains(widget.TextBounds.Middle)) : null;
                if (ground != null && IsBackground(ground)
                    && !Holds(ground.Bounds.Shrink(MarginOn(ground), 0, MarginOn(ground), 0), widget.TextBounds))
                    errors.Add($"{widget.Name} is too close to the edge of {NameOf(ground)} ({ground.Look}): "
                        + $"\"{widget.Text}\"");
            }
            foreach (var child in node.Children) Read(child, sight);
        }
    }

    static float MarginOn(Widget background) => background.Look == "card" ? Margin + CardFrame : Margin;

    static bool IsBackground(Widget widget) =>
        Look.Of(widget.Look).HasLabel || backgrounds.Any(kind => widget.Look.StartsWith(kind, StringComparison.Ordinal))
        || widget.Look.StartsWith("fill/", StringComparison.Ordinal) && widget.Detail.Round > 0;

    /// <summary>Returns the part of a text that is visible in its list.</summary>
    static Box InSight(Widget label)
    {
        var shown = label.TextBounds;
        for (var outer = label.Parent; outer != null; outer = outer.Parent)
            if (outer.ClipsToBounds) shown = shown.Intersect(outer.Bounds);
        return shown;
    }

    static bool IsOnEdge(Box word, Box frame)
    {
        const float edge = 8;
        return word.Intersect(frame) is { Width: > Edge, Height: > Edge }
            && !Holds(frame.Shrink(edge, edge, edge, edge), word);
    }

    /// <summary>
    /// Returns whether two texts are on one line, with less space between them than between two words.
    /// </summary>
    static bool RunTogether(Widget one, Widget other)
    {
        const float blank = .25f;
        Box a = one.TextBounds, b = other.TextBounds;
        float sharedHeight = Math.Min(a.Bottom, b.Bottom) - Math.Max(a.Y, b.Y);
        float gap = Math.Max(a.X, b.X) - Math.Min(a.Right, b.Right);
        return sharedHeight > Math.Min(a.Height, b.Height) / 2
            && gap < blank * Math.Min(one.MinFontSize, other.MinFontSize);
    }

    /// <summary>
    /// Returns whether a text is cut off by the window, or by the sides of its container. Texts may cross the lower
    /// edge of a container, because lists continue there.
    /// </summary>
    bool IsCut(Widget widget)
    {
        var text = widget.TextBounds;
        Node? outer = widget;
        while (outer is { ClipsToBounds: false }) outer = outer.Parent;
        if (outer == null) return !Holds(stage.Root.Bounds, text);
        return !IsWithin(outer.Bounds.X, text.X, text.Right, outer.Bounds.Right)
            && outer is not ScrollList { Step.Y: 0 };
    }

    /// <param name="sight">the visible area</param>
    static void Collect(Node node, Box sight, List<Widget> seen)
    {
        if (!node.Visible || node.TotalAlpha < Seen) return;
        if (node.ClipsToBounds) sight = sight.Intersect(node.Bounds);
        if (node is Widget widget && !sight.Intersect(widget.Bounds).IsEmpty) seen.Add(widget);
        foreach (var child in node.Children) Collect(child, sight, seen);
    }

    /// <summary>
    /// Returns whether a finger reaches the middle of a button. In a list, the whole button must be visible.
    /// </summary>
    bool IsInReach(Widget widget) =>
        widget is { IsButton: true, IsActive: true }
            && PanelSceneTests.IsIn(stage.Root.HitTest(widget.Bounds.Middle), widget) && IsInSight(widget);

    static bool IsInSight(Node button)
    {
        for (var outer = button.Parent; outer != null; outer = outer.Parent)
            if (outer.ClipsToBounds && !Holds(outer.Bounds, button.Bounds)) return false;
        return true;
    }

    static bool Holds(Box outer, Box inner) => IsWithin(outer.X, inner.X, inner.Right, outer.Right)
        && IsWithin(outer.Y, inner.Y, inner.Bottom, outer.Bottom);

    static bool IsWithin(float from, float start, float end, float to) =>
        start >= from - Rounding && end <= to + Rounding;

    /// <summary>
    /// Returns whether two buttons partly cover each other. A small button inside a larger button is allowed.
    /// </summary>
    static bool Overlap(Widget one, Widget other)
    {
        Box a = one.Bounds, b = other.Bounds, both = a.Intersect(b);
        if (one.IsRound && other.IsRound && Vector2.Distance(a.Middle, b.Middle) > (a.Width + b.Width) / 2)
            return false;
        return !both.IsEmpty && !Holds(a, b) && !Holds(b, a)
            && both.Width * both.Height > .1f * Math.Min(a.Width * a.Height, b.Width * b.Height);
    }
}
