namespace Velmora.Screen.Nodes;

/// <summary>
/// The root of all widgets. It also sends touches to nodes: a finger belongs to the node on which it went down, until
/// it lifts. Several fingers can therefore hold several nodes. A stage needs no window, so tests can use it.
/// </summary>
public sealed class Stage
{
    public static readonly Vector2 DesignSize = new(1920, 1080);

    /// <summary>
    /// Longest time in seconds, and longest distance in canvas units, between the two clicks of a double click.
    /// </summary>
    const float DoubleClickTime = .4f, ClickDistance = 30;

    readonly Dictionary<int, (Node Node, Vector2 Start)> touchedNodes = [];
    readonly List<int> releasedPointers = [];
    Widget? hoveredWidget;
    bool hasMouse;

    // The last click: all nodes at its position, the position, and the seconds since the click.
    readonly HashSet<Node> clickedNodes = [];
    Vector2 clickPosition;
    float clickAge = float.MaxValue;

    public Node Root { get; } = new()
    {
        Ids = ["stage"],
        Anchor = Vector2.Zero,
        Pivot = Vector2.Zero,
        DesignSize = DesignSize
    };

    /// <summary>Pixels per canvas unit.</summary>
    public float PixelsPerUnit { get; private set; } = 1;

    /// <summary>The position of the mouse, in canvas units.</summary>
    public Vector2 Mouse { get; private set; }

    /// <summary>Receives keyboard input.</summary>
    public IFocus? Focus { get; private set; }

    /// <summary>Raised when a finger goes down, with the node that it hit, or null.</summary>
    public event Action<Node?>? Pressed;

    /// <summary>Raised after a button has handled a click.</summary>
    public event Action<Widget>? Clicked;

    public Stage() => Resize(1920, 1080);

    public void Resize(float width, float height)
    {
        PixelsPerUnit = Math.Min(width / DesignSize.X, height / DesignSize.Y);
        Root.Size = new Vector2(width, height) / PixelsPerUnit;
    }

    public void UpdateLayout()
    {
        Root.UpdateLayout(Vector2.Zero, Root.Size, 1, 1, 1);
        var widget = hasMouse && touchedNodes.Count == 0 ? Root.HitTest(Mouse) as Widget : null;
        if (widget == hoveredWidget) return;
        if (hoveredWidget != null) hoveredWidget.IsHovered = false;
        hoveredWidget = widget;
        if (widget != null) widget.IsHovered = true;
    }

    public void SetFocus(IFocus? newFocus)
    {
        if (Focus == newFocus) return;
        var oldFocus = Focus;
        Focus = newFocus;
        if (oldFocus != null) ErrorReporter.RunGuarded(oldFocus.Node.Description, () => oldFocus.FocusChanged(false));
        newFocus?.FocusChanged(true);
    }

    /// <summary>Handles an event of the mouse or of a finger.</summary>
    /// <param name="id">0 for the mouse, from 1 for fingers</param>
    /// <param name="pixels">position in the window</param>
    public void HandlePointer(int id, TouchPhase phase, Vector2 pixels)
    {
        var point = pixels / PixelsPerUnit;
        if (id == 0) Mouse = point;
        if (phase == TouchPhase.Down) Press(id, point);
        else if (touchedNodes.TryGetValue(id, out var target)) MoveOrLift(id, phase, point, target);
        else if (id == 0) hasMouse = true;                  // only a mouse moves without having been pressed
    }

    void Press(int id, Vector2 point)
    {
        // The system may not have reported that the finger was lifted before.
        if (touchedNodes.TryGetValue(id, out var oldTarget)) MoveOrLift(id, TouchPhase.Cancel, point, oldTarget);
        var hit = Root.HitTest(point);
        // The second half of a double click must not hit a node that has just appeared. It may be a "Buy" button.
        bool isDoubleClick = clickAge < DoubleClickTime && Vector2.Distance(point, clickPosition) < ClickDistance;
        if (hit != null && isDoubleClick && !clickedNodes.Contains(hit)) return;
        if (Focus != null && hit != Focus.Node) SetFocus(null);
        Pressed?.Invoke(hit);
        if (hit == null) return;
        touchedNodes[id] = (hit, point);
        Send(hit, new(id, TouchPhase.Down, point, point));
    }

    void MoveOrLift(int id, TouchPhase phase, Vector2 point, (Node Node, Vector2 Start) target)
    {
        var touch = new Touch(id, phase, point, target.Start);
        if (target.Node.IsDestroyed)
        {
            touchedNodes.Remove(id);
            return;
        }
        if (!target.Node.IsShown)                                // hidden while the finger was on it
        {
            phase = TouchPhase.Cancel;
            touch = touch with { Phase = phase };
        }
        if (phase == TouchPhase.Move)
            for (var p = target.Node.Parent; p != null; p = p.Parent)
                if (p.TakesOver(touch))
                {
                    Send(target.Node, touch with { Phase = TouchPhase.Cancel });
                    target = (p, target.Start);
                    touchedNodes[id] = target;
                    Send(p, touch with { Phase = TouchPhase.Down });
                    break;
                }
        if (phase is TouchPhase.Up or TouchPhase.Cancel) touchedNodes.Remove(id);
        if (phase == TouchPhase.Up && target.Node is Widget && Vector2.Distance(point, target.Start) < ClickDistance)
        {
            (clickPosition, clickAge) = (point, 0);
            clickedNodes.Clear();
            CollectUnderClick(Root);
        }
        Send(target.Node, touch);
    }

    internal void RaiseClicked(Widget button) => Clicked?.Invoke(button);

    void CollectUnderClick(Node node)
    {
        if (!node.Visible || node.ClipsToBounds && !node.Bounds.Contains(clickPosition)) return;
        if (node.TakesTouches && node.Contains(clickPosition)) clickedNodes.Add(node);
        foreach (var child in node.Children) CollectUnderClick(child);
    }

    /// <summary>
    /// Ignores the second half of a double click. Call it if the widget under the finger now does something else.
    /// </summary>
    public void IgnoreDoubleClick() => clickedNodes.Clear();

    internal void ForgetOldClicks(float time)
    {
        clickAge += time;
        if (clickAge >= DoubleClickTime) clickedNodes.Clear();            // lets removed nodes be garbage-collected
    }

    static void Send(Node node, in Touch touch)
    {
        try { node.OnTouch(touch); }
        catch (Exception exception) when (ErrorReporter.TryReport($"a tap on {node.Description}", exception)) { }
    }

    /// <summary>Scrolls the list under the mouse.</summary>
    public void HandleWheel(float steps)
    {
        var node = Root.HitTest(Mouse);
        while (node is not (null or ScrollList)) node = node.Parent;
        (node as ScrollList)?.ScrollByWheel(steps);
    }

    /// <summary>Releases all fingers, because the window has lost the focus.</summary>
    public void ReleaseAll()
    {
        releasedPointers.AddRange(touchedNodes.Keys);
        foreach (int id in releasedPointers)
            HandlePointer(id, TouchPhase.Cancel, touchedNodes[id].Start * PixelsPerUnit);
        releasedPointers.Clear();
    }

    /// <summary>
    /// Presses and lifts a finger on a widget, as a player would. Throws if another widget covers it.
    /// </summary>
    public void Tap(string id) => Tap(Root.Find(id));

    public void Tap(Node node)
    {
        UpdateLayout();
        var point = node.Bounds.Middle;
        var hit = Root.HitTest(point);
        if (!node.IsShown) throw new InvalidOperationException($"\"{node.Name}\" is hidden");
        for (var n = hit; n != node; n = n.Parent)
            if (n == null) throw new InvalidOperationException($"\"{node.Name}\" is covered by \"{hit?.Name}\"");
        HandlePointer(0, TouchPhase.Down, point * PixelsPerUnit);
        HandlePointer(0, TouchPhase.Up, point * PixelsPerUnit);
        ForgetOldClicks(DoubleClickTime);         // otherwise the next tap would count as a double click
    }
}

/// <summary>Receives keyboard input while it has the focus.</summary>
public interface IFocus
{
    Node Node { get; }
    string SelectedText { get; }
    void SelectAll();
    void FocusChanged(bool hasFocus);
    void OnTextTyped(string text);

    /// <summary>
    /// Shows letters that the player's input method hasn't turned into characters yet. An empty text removes them.
    /// </summary>
    void OnTextComposed(string text);
    void KeyDown(Key key);
}
