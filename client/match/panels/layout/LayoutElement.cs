namespace Velmora.Client.Match;

/// <summary>A control that players can move, and the nodes that move with it.</summary>
/// <param name="twins">nodes that always have the same position and size as the control</param>
/// <param name="aimer">the circle around the control in which it is aimed</param>
/// <param name="group">the node that fades with the control; null if its opacity is fixed</param>
/// <param name="ring">diameter of the mark around the control, in canvas units</param>
sealed class LayoutElement(Widget control, Node[] twins, Node? aimer, Node? group, int ring)
{
    const float SettingsCorner = 120;                       // size of the corner with the settings button

    public Widget Control => control;
    public Node? Group => group;
    public int Ring => ring;

    /// <summary>Moves all pivots to the middle, so that the control grows and shrinks around it.</summary>
    public void Center()
    {
        foreach (var node in AllNodes)
        {
            node.Position += node.Size * (new Vector2(.5f) - node.Pivot);
            node.Pivot = new(.5f);
        }
    }

    IEnumerable<Node> AllNodes => aimer == null ? [control, .. twins] : [control, .. twins, aimer];

    /// <summary>
    /// Position relative to the middle of a window of the default shape, with y pointing up. In other windows, the
    /// control keeps its distance to the edge.
    /// </summary>
    public Vector2 Place
    {
        get => (control.Position + Stage.DesignSize * (control.Anchor - new Vector2(.5f))) * new Vector2(1, -1);
        set => SetPosition(value * new Vector2(1, -1) - Stage.DesignSize * (control.Anchor - new Vector2(.5f)));
    }

    /// <summary>
    /// Moves the control as near to a point as possible. It stays inside the window, and doesn't cover the button of
    /// the settings, from which players open the editor.
    /// </summary>
    public void MoveTo(Vector2 position, Vector2 window)
    {
        var halfSize = control.Size * Size / 2;
        position = Vector2.Clamp(position, halfSize, window - halfSize);
        if (position.X + halfSize.X > window.X - SettingsCorner)
            position.Y = Math.Max(position.Y, SettingsCorner + halfSize.Y);
        SetPosition(position - window * control.Anchor);
    }

    public void KeepIn(Vector2 window) => MoveTo(control.Position + window * control.Anchor, window);

    void SetPosition(Vector2 position)
    {
        foreach (var node in AllNodes) node.Position = position;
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
