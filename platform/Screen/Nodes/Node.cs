using Velmora.Screen.Drawing;
using Velmora.Screen.Scenes;

namespace Velmora.Screen.Nodes;

/// <summary>
/// An element of the widget tree. Lengths are in canvas units: the root is at least 1920 x 1080, with x to the right
/// and y down. The node's <see cref="Pivot"/> lies at the <see cref="Anchor"/> of its parent, shifted by
/// <see cref="Position"/>. The whole tree is laid out before every rendered frame, so any field can change at any time.
/// </summary>
public class Node
{
    readonly List<Node> children = [];
    string? ownFile;
    List<Component>? components;

    /// <summary>The IDs by which code finds this node. A node can have several.</summary>
    public string[] Ids = [];
    public Vector2 Anchor = new(.5f), Pivot = new(.5f), Position, Size;

    /// <summary>
    /// 1 for each direction in which the node grows with its parent, otherwise 0. If the parent is larger than its own
    /// <see cref="DesignSize"/>, the node becomes larger by the same amount.
    /// </summary>
    public Vector2 Grow;

    /// <summary>The size for which the children were placed. Zero: the node's current size.</summary>
    public Vector2 DesignSize;

    /// <summary>
    /// Whether the node is shown. Hidden nodes and their children are neither laid out, drawn, touched nor updated.
    /// </summary>
    public bool Visible = true;

    /// <summary>
    /// Whether the node reacts to touches. A disabled node ignores them, but no node behind it gets them.
    /// </summary>
    public bool Enabled = true;

    /// <summary>Disables the node while its last tap is being handled, regardless of <see cref="Enabled"/>.</summary>
    public bool Busy;

    /// <summary>Whether the node takes the touches inside it.</summary>
    public bool TakesTouches;

    /// <summary>Whether the node draws and takes touches only inside its own box.</summary>
    public bool ClipsToBounds;

    /// <summary>
    /// Alpha and scale of the node with all its children. Scaling doesn't move the pivot, nor any other node.
    /// </summary>
    public float Alpha = 1, Scale = 1;

    /// <summary>
    /// A permanent scale, which tables can set. Use <see cref="Scale"/> for animations, because texts and pictures are
    /// redrawn whenever this value changes.
    /// </summary>
    public float Zoom = 1;

    /// <summary>
    /// Share of the width that is visible while the node turns over like a card; 0 if only the card's edge faces the
    /// player. Doesn't affect touches and the layout of texts.
    /// </summary>
    public float FlipWidth = 1;

    /// <summary>The speed at which time passes for the children; 0 stops them.</summary>
    public float TimeScale = 1;

    public string Name => Ids.Length > 0 ? Ids[0] : "";

    /// <summary>The file from which the node was built. Error messages name it.</summary>
    public string? SourceFile
    {
        get => ownFile ?? Parent?.SourceFile;
        internal set => ownFile = value;
    }

    public Node? Parent { get; private set; }
    public IReadOnlyList<Node> Children => children;
    public Scene? Scene { get; internal set; }
    public bool IsDestroyed { get; private set; }

    /// <summary>
    /// The results of the last layout: position and size in the window, in canvas
    /// units; scale, zoom and alpha, multiplied with those of all parents.
    /// </summary>
    public Box Bounds { get; private set; }
    public float TotalScale { get; private set; } = 1;
    public float TotalZoom { get; private set; } = 1;
    public float TotalAlpha { get; private set; } = 1;

    /// <summary>Whether the node and all its parents are visible, and it hasn't been destroyed.</summary>
    public bool IsShown
    {
        get
        {
            for (var n = this; n != null; n = n.Parent) if (!n.Visible || n.IsDestroyed) return false;
            return true;
        }
    }

    /// <summary>Whether the node and all its parents are enabled and not busy.</summary>
    public bool IsActive
    {
        get
        {
            for (var n = this; n != null; n = n.Parent) if (!n.Enabled || n.Busy) return false;
            return true;
        }
    }

    public T Add<T>(T child) where T : Node => Insert(children.Count, child);

    /// <summary>Adds a sibling that is drawn directly behind this node.</summary>
    public T AddBehind<T>(T sibling) where T : Node => Parent!.Insert(Parent.children.IndexOf(this), sibling);

    public T Insert<T>(int index, T child) where T : Node
    {
        if (child.Parent != null)
        {
            if (child.Parent == this && children.IndexOf(child) < index) index--;
            child.ownFile ??= child.Parent.SourceFile;                     // the new parent may come from another file
            child.Parent.children.Remove(child);
        }
        child.Parent = this;
        children.Insert(index, child);
        if (Scene != child.Scene) child.SetScene(Scene);
        return child;
    }

    /// <summary>Removes the node from its parent. It can be added to another parent.</summary>
    public void Remove()
    {
        Parent?.children.Remove(this);
        Parent = null;
        if (Scene != null) SetScene(null);
    }

    /// <summary>
    /// Removes the node for good. Its components end, and its tweens and delayed calls are cancelled.
    /// </summary>
    public void Destroy()
    {
        if (IsDestroyed) return;
        End(Scene);
        Remove();
    }

    internal void End(Scene? scene)
    {
        if (IsDestroyed) return;
        IsDestroyed = true;
        scene?.App.Tweens.Kill(this);
        scene?.App.Scheduler.Cancel(this);
        foreach (var child in children.ToArray()) child.End(scene);
        if (components == null) return;
        foreach (var c in components.ToArray())
        {
            scene?.App.Scheduler.Cancel(c);
            c.End();
        }
    }

    /// <summary>Moves the node to the end of its siblings, so that it is drawn over them.</summary>
    public void MoveToFront()
    {
        if (Parent is { } p && p.children[^1] != this)
        {
            p.children.Remove(this);
            p.children.Add(this);
        }
    }

    internal void SetScene(Scene? scene)
    {
        Scene = scene;
        if (components != null && scene != null) foreach (var c in components) scene.AddComponent(c);
        foreach (var child in children) child.SetScene(scene);
    }

    public T Attach<T>(T component) where T : Component
    {
        (components ??= []).Add(component);
        component.Node = this;
        Scene?.AddComponent(component);
        return component;
    }

    /// <summary>Returns the first component of this type on this node, or null.</summary>
    public T? GetComponent<T>() where T : class
    {
        if (components != null) foreach (var c in components) if (c is T found && !c.HasFailed) return found;
        return null;
    }

    /// <summary>
    /// Returns the first component of this type on this node or below it, or null. Hidden nodes are included.
    /// </summary>
    public T? GetComponentInChildren<T>() where T : class
    {
        if (GetComponent<T>() is { } component) return component;
        foreach (var child in children) if (child.GetComponentInChildren<T>() is { } found) return found;
        return null;
    }

    /// <summary>Returns the first node with this ID in the subtree, or null. Hidden nodes are included.</summary>
    public Node? FindOrNull(string id)
    {
        if (Array.IndexOf(Ids, id) >= 0) return this;
        foreach (var child in children) if (child.FindOrNull(id) is { } found) return found;
        return null;
    }

    /// <summary>
    /// Returns the first node with this ID. If there is none, reports the error
    /// and returns an invisible node, so that the caller can continue.
    /// </summary>
    public Node Find(string id) => FindOrNull(id) ?? CreatePlaceholder<Widget>(id);

    public T Find<T>(string id) where T : Node
    {
        var found = FindOrNull(id);
        if (found == null) return CreatePlaceholder<T>(id);
        return found as T
            ?? throw new InvalidCastException($"the widget \"{id}\" in {Description} is no {typeof(T).Name}");
    }

    T CreatePlaceholder<T>(string id) where T : Node
    {
        var exception = new KeyNotFoundException($"{Description} has no widget \"{id}\"");
        if (!ErrorReporter.TryReport(Description, exception)) throw exception;
        var placeholder = Activator.CreateInstance<T>();
        placeholder.Ids = [id];
        placeholder.ClipsToBounds = true;                           // hides its children, too, because its size is 0
        return this is ScrollList ? placeholder : Add(placeholder); // the children of a list are its rows
    }

    internal string Description => SourceFile == null ? $"\"{Name}\"" : $"\"{Name}\" in {SourceFile}";

    /// <summary>Returns all nodes with this ID, in the order of the tree.</summary>
    public List<T> FindAll<T>(string id) where T : Node
    {
        var found = new List<T>();
        Collect(id, found);
        return found;
    }

    void Collect<T>(string id, List<T> found) where T : Node
    {
        if (this is T t && Array.IndexOf(Ids, id) >= 0) found.Add(t);
        foreach (var child in children) child.Collect(id, found);
    }

    /// <summary>
    /// Lays out this node and its children. <paramref name="size"/> is the node's size in canvas units.
    /// </summary>
    internal void UpdateLayout(Vector2 position, Vector2 size, float scale, float zoom, float alpha)
    {
        Bounds = new(position, size * scale);
        TotalScale = scale;
        TotalZoom = zoom;
        TotalAlpha = alpha;
        LayOutChildren(size);
    }

    protected virtual void LayOutChildren(Vector2 size)
    {
        for (int i = 0; i < children.Count; i++)
            if (children[i].Visible) LayOutChild(children[i], size, DesignSize == Vector2.Zero ? size : DesignSize);
    }

    protected void LayOutChild(Node child, Vector2 area, Vector2 designSize)
    {
        var size = child.Size + (area - designSize) * child.Grow;
        float scale = child.Scale * child.Zoom;
        var corner = area * child.Anchor + child.Position - size * child.Pivot * scale;
        child.UpdateLayout(Bounds.Position + corner * TotalScale, size,
            TotalScale * scale, TotalZoom * child.Zoom, TotalAlpha * child.Alpha);
    }

    /// <summary>The node's size after the last layout, in canvas units before scaling.</summary>
    public Vector2 LocalSize => Bounds.Size / TotalScale;

    public virtual bool Contains(Vector2 point) => Bounds.Contains(point);

    /// <summary>Returns the topmost node that takes a touch at this point, or null.</summary>
    public virtual Node? HitTest(Vector2 position)
    {
        if (!Visible || ClipsToBounds && !Bounds.Contains(position)) return null;
        for (int i = children.Count - 1; i >= 0; i--) if (children[i].HitTest(position) is { } n) return n;
        return TakesTouches && Contains(position) ? this : null;
    }

    protected internal virtual void OnTouch(in Touch touch) { }

    /// <summary>
    /// Whether to take over a touch from the child on which it began.
    /// A list takes over a touch when the finger has moved far enough.
    /// </summary>
    protected internal virtual bool TakesOver(in Touch touch) => false;

    protected virtual void Draw(Painter painter) { }

    /// <summary>Draws the text of the node. A shine is drawn before it, so that the text stays readable.</summary>
    protected virtual void DrawText(Painter painter) { }

    internal void DrawWithoutChildren(Painter painter)
    {
        Draw(painter);
        DrawText(painter);
    }

    public virtual void DrawAll(Painter painter)
    {
        if (TotalAlpha <= .003f || !painter.IsVisible(Bounds) && ClipsToBounds) return;
        if (FlipWidth == 1)
        {
            DrawWithChildren(painter);
            return;
        }
        var effect = painter.Effect;
        painter.Effect = effect with { Middle = Bounds.Middle, Scale = new(FlipWidth, 1) };
        DrawWithChildren(painter);
        painter.Effect = effect;
    }

    void DrawWithChildren(Painter painter)
    {
        try
        {
            Draw(painter);
            if (painter.Effect.Shine > 0) DrawShine(painter);
            DrawText(painter);
        }
        catch (Exception exception) when (ErrorReporter.TryReport($"drawing {Description}", exception)) { }
        if (children.Count == 0) return;
        if (ClipsToBounds) painter.PushClip(Bounds);
        for (int i = 0; i < children.Count; i++) if (children[i].Visible) children[i].DrawAll(painter);
        if (ClipsToBounds) painter.PopClip();
    }

    void DrawShine(Painter painter)
    {
        var effect = painter.Effect;
        painter.Effect = effect with { Brightness = effect.Shine, IsAdditive = true };
        try { Draw(painter); }
        finally { painter.Effect = effect; }
    }
}
