namespace Velmora.Client.Match;

/// <summary>A control that the player may place, with all that goes along.</summary>
/// <param name="twins">lie at the same place and have the same size</param>
/// <param name="aimer">the circle in which it is aimed, round its middle</param>
/// <param name="group">what fades; null: it doesn't</param>
/// <param name="ring">how wide the mark round it is</param>
sealed class LayoutElement(Widget control, Node[] twins, Node? aimer, Node? group, int ring)
{
    const float SettingsCorner = 120;

    public Widget Control => control;
    public Node? Group => group;
    public int Ring => ring;

    /// <summary>Grow and shrink about their middles, whatever edge they keep to.</summary>
    public void Center()
    {
        foreach (var node in All)
        {
            node.At += node.Size * (new Vector2(.5f) - node.Pivot);
            node.Pivot = new(.5f);
        }
    }

    IEnumerable<Node> All => aimer == null ? [control, .. twins] : [control, .. twins, aimer];

    /// <summary>From the middle of the window, y up, when that has its usual shape; in others it keeps its distance to the edge.</summary>
    public Vector2 Place
    {
        get => (control.At + Stage.Design * (control.Anchor - new Vector2(.5f))) * new Vector2(1, -1);
        set => Put(value * new Vector2(1, -1) - Stage.Design * (control.Anchor - new Vector2(.5f)));
    }

    /// <summary>As near to this point as it can be without leaving the window, or lying on the button that leads back to the editor.</summary>
    public void MoveTo(Vector2 at, Vector2 window)
    {
        var half = control.Size * Size / 2;
        at = Vector2.Clamp(at, half, window - half);
        if (at.X + half.X > window.X - SettingsCorner) at.Y = Math.Max(at.Y, SettingsCorner + half.Y);
        Put(at - window * control.Anchor);
    }

    public void KeepIn(Vector2 window) => MoveTo(control.At + window * control.Anchor, window);

    void Put(Vector2 at)
    {
        foreach (var node in All) node.At = at;
    }

    public float Size
    {
        get => control.Zoom;
        set
        {
            control.Zoom = value;
            foreach (var node in twins) node.Zoom = value;
        }
    }
}
