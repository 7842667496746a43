namespace Velmora.Client.Tests.Gallery;

/// <summary>What a finger would miss: in windows of several shapes, buttons that are too small, leave the window or lie half on each other.</summary>
static class Shapes
{
    /// <summary>A fingertip's width on a phone, in canvas units.</summary>
    const float Finger = 72, Rounding = 1.5f;

    static readonly (string Name, int Width, int Height)[] windows = [("16:9", 1920, 1080), ("16:10", 1920, 1200), ("21:9", 2520, 1080)];

    public static IEnumerable<string> Faults(Stage stage, Node panel)
    {
        foreach (var (name, width, height) in windows)
        {
            stage.Resize(width, height);
            stage.Lay();
            var buttons = new List<Widget>();
            Collect(panel, stage, buttons);
            for (int i = 0; i < buttons.Count; i++)
            {
                var at = buttons[i].Place;
                string button = $"{name}: {buttons[i].Name}";
                if (Math.Min(at.Width, at.Height) < Finger - Rounding) yield return $"{button} is too small for a finger, {at.Width:0} x {at.Height:0}";
                if (at.X < -Rounding || at.Y < -Rounding || at.Right > width + Rounding || at.Bottom > height + Rounding) yield return $"{button} leaves the window";
                for (int j = 0; j < i; j++)
                    if (Overlap(at, buttons[j].Place)) yield return $"{button} lies half on {buttons[j].Name}";
            }
        }
        stage.Resize(windows[0].Width, windows[0].Height);
        stage.Lay();
    }

    /// <summary>The buttons whose middle a finger reaches. Of a list those that are wholly in sight.</summary>
    static void Collect(Node node, Stage stage, List<Widget> buttons)
    {
        if (!node.Visible) return;
        if (node is Widget { IsButton: true, IsActive: true } button && PanelSceneTests.IsIn(stage.Root.Hit(button.Place.Middle), button) && IsInSight(button)) buttons.Add(button);
        foreach (var kid in node.Kids) Collect(kid, stage, buttons);
    }

    static bool IsInSight(Node button)
    {
        for (var outer = button.Parent; outer != null; outer = outer.Parent)
            if (outer.Clip && !Holds(outer.Place, button.Place)) return false;
        return true;
    }

    static bool Holds(Box outer, Box inner) =>
        inner.X >= outer.X - Rounding && inner.Y >= outer.Y - Rounding && inner.Right <= outer.Right + Rounding && inner.Bottom <= outer.Bottom + Rounding;

    /// <summary>A button on a larger one is meant; one that covers another's edge isn't.</summary>
    static bool Overlap(Box a, Box b)
    {
        float width = Math.Min(a.Right, b.Right) - Math.Max(a.X, b.X), height = Math.Min(a.Bottom, b.Bottom) - Math.Max(a.Y, b.Y);
        return width > 0 && height > 0 && !Holds(a, b) && !Holds(b, a) && width * height > .1f * Math.Min(a.Width * a.Height, b.Width * b.Height);
    }
}
