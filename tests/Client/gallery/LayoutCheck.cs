using System.Text.RegularExpressions;
using Velmora.Screen.Drawing;
using Velmora.Screen.Looks;
using Velmora.Screen.Tables;
using Velmora.Screen.Text;
using Color = Microsoft.Xna.Framework.Color;

namespace Velmora.Client.Tests.Gallery;

/// <summary>
/// Finds layout errors of a screen, in windows of several shapes. Texts must be complete, readable and translated.
/// Images must exist. Buttons must be large enough for a finger. Widgets must stay in the window and must not overlap.
/// A screen that fills the first window must fill all others.
/// </summary>
sealed partial class LayoutCheck(App app)
{
    /// <summary>
    /// Minimum size of buttons and of fonts, in canvas units. They equal a fingertip on a phone, and 12 pixels in a
    /// window of the initial size.
    /// </summary>
    const float MinButtonSize = 72, MinFontSize = 18;
    /// <summary>Allowed rounding error in canvas units, and the alpha from which a widget is visible.</summary>
    const float Tolerance = 1.5f, MinAlpha = .05f;

    /// <summary>
    /// Allowed overlap of two widgets, in canvas units; the area from which a button counts as a background; the area
    /// from which a widget covers what is below it.
    /// </summary>
    const float MaxOverlap = 6, MinBackgroundArea = 800 * 600, MinCoverArea = 400 * 200;

    static readonly (string Name, int Width, int Height)[] windows =
        [("16:9", 1920, 1080), ("16:10", 1920, 1200), ("4:3", 1920, 1440), ("21:9", 2520, 1080)];

    /// <summary>Minimum distance between a text and the sides of its background.</summary>
    const float MinMargin = 8;

    /// <summary>Width of the frame of a card, which isn't part of the background.</summary>
    const float CardFrame = 12;

    static readonly string[] backgrounds = ["panel", "plaque", "row", "card", "toast", "bubble", "frost"];

    /// <summary>
    /// Minimum contrast of a text without an outline. The colours are those of most dark and of most light backgrounds.
    /// </summary>
    const float MinContrast = 4;
    static readonly Color[] usualBackgrounds = [Colours.Parse("#5A4296"), Colours.Parse("#F6E4C4")];

    readonly ScreenCheck artCheck = new(Velmora.Screen.Storage.DataPath.Root,
        static (art, looks) => new LookRenderer(art, looks));
    readonly Stage stage = app.Stage;

    /// <summary>Texts from players, which are the same in every language; null if they aren't known.</summary>
    public IEnumerable<string>? PlayerTexts { get; init; }

    public IEnumerable<string> FindErrors(Node screen)
    {
        // Widgets that overlap in the first window do so on purpose. In other windows, no more widgets may overlap.
        HashSet<(Node, Node)>? intendedOverlaps = null;
        bool isFull = true;
        foreach (var (name, width, height) in windows)
        {
            app.Resize(width, height);
            foreach (string error in CheckWindow(screen)) yield return $"{name}: {error}";
            if (intendedOverlaps == null) isFull = FindGap(screen) == null;
            else if (isFull && FindGap(screen) is { } gap) yield return $"{name}: nothing covers {gap}";
            var overlaps = FindOverlaps(screen);
            intendedOverlaps ??= [.. overlaps];
            foreach (var pair in overlaps)
                if (!intendedOverlaps.Contains(pair))
                    yield return $"{name}: {NameOf(pair.One)} and {NameOf(pair.Other)} overlap";
        }
        app.Resize(windows[0].Width, windows[0].Height);
        foreach (string error in CheckColours(screen)) yield return error;
    }

    // ---- colours

    /// <summary>Finds texts without an outline whose colours are hard to read on any usual background.</summary>
    IEnumerable<string> CheckColours(Node screen)
    {
        var visibleWidgets = new List<Widget>();
        Collect(screen, stage.Root.Bounds, visibleWidgets);
        var letters = new List<Letter>();
        foreach (var widget in visibleWidgets)
        {
            if (widget.Text == "" || widget.Style.Outline != null) continue;
            letters.Clear();
            RichText.Read(widget.Text, widget.Style.Size, letters);
            if (!letters.Exists(static letter => letter.Colour == null && letter.Rune != ' ')) continue;
            var colour = widget.Style.Colour;                        // letters in other colours get an outline
            if (usualBackgrounds.Any(background => GetContrast(colour, background) >= MinContrast)) continue;
            yield return $"{widget.Name} needs a style with an outline, such as \"tag\", because the colour "
                + $"#{colour.R:X2}{colour.G:X2}{colour.B:X2} is hard to read: \"{widget.Text}\"";
        }
    }

    /// <summary>Returns how much brighter one colour is than the other: from 1 to 21, for black and white.</summary>
    static float GetContrast(Color one, Color other)
    {
        float a = GetLuminance(one) + .05f, b = GetLuminance(other) + .05f;
        return Math.Max(a, b) / Math.Min(a, b);
    }

    static float GetLuminance(Color colour) =>
        .2126f * ToLinear(colour.R) + .7152f * ToLinear(colour.G) + .0722f * ToLinear(colour.B);

    static float ToLinear(byte part) => MathF.Pow(part / 255f, 2.2f);

    // ---- gaps

    /// <summary>
    /// Returns a part of the window that no opaque picture or colour covers, or null if the whole window is covered.
    /// </summary>
    public Box? FindGap(Node screen)
    {
        var covers = new List<Box>();
        AddCovers(screen, stage.Root.Bounds, covers);
        float[] columns = GetEdges(static box => box.X, static box => box.Right);
        float[] rows = GetEdges(static box => box.Y, static box => box.Bottom);
        for (int x = 1; x < columns.Length; x++)
            for (int y = 1; y < rows.Length; y++)
            {
                var part = new Box(columns[x - 1], rows[y - 1], columns[x] - columns[x - 1], rows[y] - rows[y - 1]);
                bool isVisible = part.Width > Tolerance && part.Height > Tolerance;
                if (isVisible && !covers.Exists(cover => cover.Contains(part.Middle))) return part;
            }
        return null;

        float[] GetEdges(Func<Box, float> start, Func<Box, float> end) =>
            [.. covers.Append(stage.Root.Bounds).SelectMany(box => new[] { start(box), end(box) }).Distinct().Order()];
    }

    static void AddCovers(Node node, Box visibleArea, List<Box> covers)
    {
        if (!node.Visible || node.Alpha < 1) return;
        if (node.ClipsToBounds) visibleArea = visibleArea.Intersect(node.Bounds);
        if (node is Widget widget && IsOpaque(widget) && visibleArea.Intersect(node.Bounds) is { IsEmpty: false } cover)
            covers.Add(cover);
        foreach (var child in node.Children) AddCovers(child, visibleArea, covers);
    }

    /// <summary>Whether the widget is a landscape, or has an opaque colour.</summary>
    static bool IsOpaque(Widget widget)
    {
        var look = Look.Of(widget.Look);
        if (look.Kind == LookKind.Fill) return widget.Detail.Round is null or 0 && look.Colors.All(c => c.A == 255);
        return look.Category is "scene" or "field";
    }

    // ---- overlaps

    static string NameOf(Node node)
    {
        if (node.Name != "") return node.Name;
        if (node is Widget { Text: not "" } widget) return $"\"{widget.Text}\"";
        return node.Parent == null ? "" : "a part of " + NameOf(node.Parent);
    }

    List<(Node One, Node Other)> FindOverlaps(Node screen)
    {
        var areas = new List<(Node Node, Box Bounds)>();
        AddAreas(screen, stage.Root.Bounds, areas);
        var overlaps = new List<(Node, Node)>();
        for (int i = 0; i < areas.Count; i++)
            for (int j = 0; j < i; j++)
                if (areas[i].Bounds.Intersect(areas[j].Bounds) is { Width: > MaxOverlap, Height: > MaxOverlap }
                    && !PanelSceneTests.IsInside(areas[i].Node, areas[j].Node))
                    overlaps.Add((areas[j].Node, areas[i].Node));
        return overlaps;
    }

    /// <summary>Collects the areas that players read or press: texts, buttons, and each list as a whole.</summary>
    void AddAreas(Node node, Box visibleArea, List<(Node, Box)> areas)
    {
        if (!node.Visible || node.TotalAlpha < MinAlpha) return;
        if (node.ClipsToBounds) visibleArea = visibleArea.Intersect(node.Bounds);
        var bounds = node switch
        {
            ScrollList => node.Bounds,
            Widget { IsButton: true } when node.Bounds.Width * node.Bounds.Height < MinBackgroundArea => node.Bounds,
            Widget { Text: not "" } text => text.TextBounds,
            _ => default
        };
        // A shade or a window covers all widgets below it.
        if (bounds.IsEmpty && node is Widget { Look: not "" } && node.Bounds.Width * node.Bounds.Height > MinCoverArea)
            areas.RemoveAll(area => !area.Item2.Intersect(node.Bounds).IsEmpty);
        if (!bounds.IsEmpty) areas.Add((node, bounds.Intersect(visibleArea)));
        if (node is ScrollList) return;
        foreach (var child in node.Children) AddAreas(child, visibleArea, areas);
    }

    IEnumerable<string> CheckWindow(Node screen)
    {
        var visibleWidgets = new List<Widget>();
        Collect(screen, stage.Root.Bounds, visibleWidgets);
        foreach (var widget in visibleWidgets)
        {
            if (widget.Text.Length > 0)
                foreach (string error in CheckText(widget)) yield return $"{widget.Name} {error}: \"{widget.Text}\"";
            if (!artCheck.HasArtFor(widget.Look)) yield return $"{widget.Name} has no image \"{widget.Look}\"";
        }
        foreach (string error in CheckNeighbours(screen)) yield return error;
        foreach (string error in CheckBackgrounds(screen)) yield return error;
        var buttons = visibleWidgets.FindAll(IsReachable);
        for (int i = 0; i < buttons.Count; i++)
        {
            var bounds = buttons[i].Bounds;
            if (Math.Min(bounds.Width, bounds.Height) < MinButtonSize - Tolerance)
                yield return $"{buttons[i].Name} is too small for a finger, {bounds.Width:0} x {bounds.Height:0}";
            if (!Encloses(stage.Root.Bounds, bounds)) yield return $"{buttons[i].Name} leaves the window";
            for (int j = 0; j < i; j++)
                if (Overlap(buttons[i], buttons[j])) yield return $"{buttons[i].Name} partly covers {buttons[j].Name}";
        }
    }

    IEnumerable<string> CheckText(Widget widget)
    {
        if (!widget.FitsText()) yield return "doesn't fit";
        else if (widget.MinFontSize < MinFontSize)
            yield return $"is printed too small, {widget.MinFontSize:0.#}";
        if (IsCut(widget)) yield return "is cut off";
        if (Look.Of(widget.Look).HasLabel && widget.TextBounds.Height > 2 * widget.MinFontSize
            && !widget.Text.Contains('\n'))
            yield return "needs two lines on a background for one";
        string? translatableText = PlayerTexts?.Aggregate(widget.Text,
            static (text, playerText) => text.Replace(playerText, ""));
        if (app.Texts.IsLatin && translatableText?.Any(static letter => letter is >= '\u4e00' and < '\u9fff') == true)
            yield return "isn't translated";
        if (PlayerTexts != null && Numbers.FormatLevel(1)[0] != 'L' && LevelPattern.IsMatch(widget.Text))
            yield return "shows a level in the wrong language";
        if (PlayerTexts != null && app.Texts.NumberFormat.NumberDecimalSeparator == ","
            && DecimalPointPattern.IsMatch(widget.Text))
            yield return "shows a number in the wrong format";
    }

    [GeneratedRegex(@"\b[Ll]v ?\d")] private static partial Regex LevelPattern { get; }

    /// <summary>
    /// Finds numbers with a decimal point. Versions and dates have several points, and stores format their own prices.
    /// </summary>
    [GeneratedRegex(@"(?<![\d.v$])\d+\.\d+(?![\d.])")] private static partial Regex DecimalPointPattern { get; }

    /// <summary>
    /// Finds texts that touch another text, such as long names in a list, or that are covered by a frame or a button.
    /// </summary>
    IEnumerable<string> CheckNeighbours(Node screen)
    {
        List<Widget> labels = [], frames = [];
        var errors = new List<string>();
        Read(screen, stage.Root.Bounds);
        return errors;

        void Read(Node node, Box visibleArea)
        {
            if (!node.Visible || node.TotalAlpha < MinAlpha) return;
            if (node.ClipsToBounds) visibleArea = visibleArea.Intersect(node.Bounds);
            if (node is Widget widget && !visibleArea.Intersect(widget.Bounds).IsEmpty)
            {
                if (widget.Look.StartsWith("frame", StringComparison.Ordinal))
                {
                    frames.Add(widget);
                    errors.AddRange(labels
                        .Where(label => IsOnEdge(label.Look != "" ? label.Bounds : label.TextBounds, widget.Bounds))
                        .Select(label => $"{label.Name} lies under the edge of {widget.Name}: \"{label.Text}\""));
                }
                else if (widget.Look != "" && widget.Bounds.Width * widget.Bounds.Height > MinCoverArea)
                    labels.RemoveAll(label => !label.TextBounds.Intersect(widget.Bounds).IsEmpty);
                else if (widget is { Look: not "", IsButton: true })
                    errors.AddRange(labels
                        .Where(label => GetVisiblePart(label).Intersect(widget.Bounds)
                            is { Width: > MaxOverlap, Height: > MaxOverlap })
                        .Select(label => $"{label.Name} lies under {widget.Name}: \"{label.Text}\""));
                else if (widget is { Look: not "", Text: not "" })
                    labels.RemoveAll(label => !label.TextBounds.Intersect(widget.Bounds).IsEmpty);
                if (widget.Text.Any(char.IsLetter) && !visibleArea.Intersect(widget.TextBounds).IsEmpty)
                {
                    foreach (var label in labels.Where(label => AreTooClose(label, widget)))
                        errors.Add($"{label.Name} and {widget.Name} run together: "
                            + $"\"{label.Text}\", \"{widget.Text}\"");
                    errors.AddRange(frames
                        .Where(frame => frame.Parent == widget.Parent && CrossesSide(widget.TextBounds, frame.Bounds))
                        .Select(frame => $"{widget.Name} crosses a side of {frame.Name}: \"{widget.Text}\""));
                    labels.Add(widget);
                }
            }
            foreach (var child in node.Children) Read(child, visibleArea);
        }
    }

    /// <summary>Finds texts that touch or cross the edge of their background.</summary>
    IEnumerable<string> CheckBackgrounds(Node screen)
    {
        var candidates = new List<Widget>();
        var errors = new List<string>();
        Read(screen, stage.Root.Bounds);
        return errors;

        void Read(Node node, Box visibleArea)
        {
            if (!node.Visible || node.TotalAlpha < MinAlpha) return;
            if (node.ClipsToBounds) visibleArea = visibleArea.Intersect(node.Bounds);
            if (node is Widget widget)
            {
                if (widget.Look != "") candidates.Add(widget);
                bool isReadable = widget.Text.Any(char.IsLetterOrDigit) && Encloses(visibleArea, widget.TextBounds);
                var background = isReadable
                    ? candidates.FindLast(candidate => candidate.Bounds.Contains(widget.TextBounds.Middle)) : null;
                if (background != null && IsBackground(background)
                    && !Encloses(background.Bounds.Shrink(MarginOn(background), 0, MarginOn(background), 0),
                        widget.TextBounds))
                    errors.Add($"{widget.Name} is too close to the edge of {NameOf(background)} ({background.Look}): "
                        + $"\"{widget.Text}\"");
            }
            foreach (var child in node.Children) Read(child, visibleArea);
        }
    }

    static float MarginOn(Widget background) => background.Look == "card" ? MinMargin + CardFrame : MinMargin;

    static bool IsBackground(Widget widget) =>
        Look.Of(widget.Look).HasLabel || backgrounds.Any(kind => widget.Look.StartsWith(kind, StringComparison.Ordinal))
        || widget.Look.StartsWith("fill/", StringComparison.Ordinal) && widget.Detail.Round > 0;

    /// <summary>Returns the part of a text that is visible in its list.</summary>
    static Box GetVisiblePart(Widget label)
    {
        var visiblePart = label.TextBounds;
        for (var container = label.Parent; container != null; container = container.Parent)
            if (container.ClipsToBounds) visiblePart = visiblePart.Intersect(container.Bounds);
        return visiblePart;
    }

    static bool IsOnEdge(Box text, Box frame)
    {
        const float frameWidth = 8;
        return text.Intersect(frame) is { Width: > MaxOverlap, Height: > MaxOverlap }
            && !Encloses(frame.Shrink(frameWidth, frameWidth, frameWidth, frameWidth), text);
    }

    /// <summary>
    /// Returns whether a text inside a frame reaches its left or right side. Names may cover the lower edge.
    /// </summary>
    static bool CrossesSide(Box text, Box frame)
    {
        const float sideWidth = 11;
        return IsWithin(frame.Y, text.Y, text.Bottom, frame.Bottom)
            && !IsWithin(frame.X + sideWidth, text.X, text.Right, frame.Right - sideWidth);
    }

    /// <summary>
    /// Returns whether two texts are on one line, with less space between them than between two words.
    /// </summary>
    static bool AreTooClose(Widget one, Widget other)
    {
        const float minGap = .25f;
        Box a = one.TextBounds, b = other.TextBounds;
        float sharedHeight = Math.Min(a.Bottom, b.Bottom) - Math.Max(a.Y, b.Y);
        float gap = Math.Max(a.X, b.X) - Math.Min(a.Right, b.Right);
        return sharedHeight > Math.Min(a.Height, b.Height) / 2
            && gap < minGap * Math.Min(one.MinFontSize, other.MinFontSize);
    }

    /// <summary>
    /// Returns whether a text is cut off by the window, or by the sides of its container. Texts may cross the lower
    /// edge of a container, because lists continue there.
    /// </summary>
    bool IsCut(Widget widget)
    {
        var text = widget.TextBounds;
        Node? container = widget;
        while (container is { ClipsToBounds: false }) container = container.Parent;
        if (container == null) return !Encloses(stage.Root.Bounds, text);
        return !IsWithin(container.Bounds.X, text.X, text.Right, container.Bounds.Right)
            && container is not ScrollList { Step.Y: 0 };
    }

    /// <summary>Collects the widgets that are visible, even if only in part.</summary>
    static void Collect(Node node, Box visibleArea, List<Widget> visibleWidgets)
    {
        if (!node.Visible || node.TotalAlpha < MinAlpha) return;
        if (node.ClipsToBounds) visibleArea = visibleArea.Intersect(node.Bounds);
        if (node is Widget widget && !visibleArea.Intersect(widget.Bounds).IsEmpty) visibleWidgets.Add(widget);
        foreach (var child in node.Children) Collect(child, visibleArea, visibleWidgets);
    }

    /// <summary>
    /// Returns whether a finger reaches the middle of a button. In a list, the whole button must be visible.
    /// </summary>
    bool IsReachable(Widget widget) =>
        widget is { IsButton: true, IsActive: true }
            && PanelSceneTests.IsInside(stage.Root.HitTest(widget.Bounds.Middle), widget) && IsFullyVisible(widget);

    static bool IsFullyVisible(Node button)
    {
        for (var container = button.Parent; container != null; container = container.Parent)
            if (container.ClipsToBounds && !Encloses(container.Bounds, button.Bounds)) return false;
        return true;
    }

    static bool Encloses(Box outer, Box inner) => IsWithin(outer.X, inner.X, inner.Right, outer.Right)
        && IsWithin(outer.Y, inner.Y, inner.Bottom, outer.Bottom);

    static bool IsWithin(float min, float start, float end, float max) =>
        start >= min - Tolerance && end <= max + Tolerance;

    /// <summary>
    /// Returns whether two buttons partly cover each other. A small button inside a larger button is allowed.
    /// </summary>
    static bool Overlap(Widget one, Widget other)
    {
        Box a = one.Bounds, b = other.Bounds, intersection = a.Intersect(b);
        if (one.IsRound && other.IsRound && Vector2.Distance(a.Middle, b.Middle) > (a.Width + b.Width) / 2)
            return false;
        return !intersection.IsEmpty && !Encloses(a, b) && !Encloses(b, a)
            && intersection.Width * intersection.Height > .1f * Math.Min(a.Width * a.Height, b.Width * b.Height);
    }
}
