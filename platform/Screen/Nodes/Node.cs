using Velmora.Screen.Drawing;
using Velmora.Screen.Scenes;

namespace Velmora.Screen.Nodes;

/// <summary>
/// An element of the widget tree. Lengths are in canvas units: the root is at least 1920 x 1080, with x to the right and y down. The node's
/// <see cref="Pivot"/> lies at the <see cref="Anchor"/> of its parent, shifted by <see cref="At"/>. The whole tree is laid out before every
/// rendered frame, so any field can change at any time.
/// </summary>
public class Node
{
    readonly List<Node> kids = [];
    string? table;
    List<Component>? components;

    /// <summary>The IDs by which code finds this node. It may have several.</summary>
    public string[] Ids = [];
    public Vector2 Anchor = new(.5f), Pivot = new(.5f), At, Size;

    /// <summary>
    /// 1 for each direction in which the node grows with its parent. The parent's <see cref="Drawn"/> is the size for which it was placed.
    /// </summary>
    public Vector2 Grow;

    /// <summary>The size for which the children were placed. Zero: the node's current size.</summary>
    public Vector2 Drawn;

    /// <summary>Whether the node is shown. Hidden nodes and their children are neither laid out, drawn, touched nor updated.</summary>
    public bool Visible = true;

    /// <summary>Whether the node reacts to touches. A disabled one still takes them, but ignores them.</summary>
    public bool Enabled = true;

    /// <summary>Disables the node while its last tap is being handled, regardless of <see cref="Enabled"/>.</summary>
    public bool Busy;

    /// <summary>Whether the node takes the touches inside it.</summary>
    public bool Solid;

    /// <summary>Whether the node draws and takes touches only inside its own box.</summary>
    public bool Clip;

    /// <summary>Alpha and scale of the whole subtree. It is scaled about the pivot, and other nodes keep their places.</summary>
    public float Alpha = 1, Scale = 1;

    /// <summary>
    /// A permanent scale, as in tables. Unlike <see cref="Scale"/>, it isn't for animation, because texts and pictures are redrawn for it.
    /// </summary>
    public float Zoom = 1;

    /// <summary>
    /// Visible share of the width while the node is flipped like a card; 0 is its edge. Doesn't affect touches and the layout of texts.
    /// </summary>
    public float Front = 1;

    /// <summary>The speed at which time passes for the children; 0 stops them.</summary>
    public float Pace = 1;

    public string Name => Ids.Length > 0 ? Ids[0] : "";

    /// <summary>The file from which the node was built. Error messages name it.</summary>
    public string? Table
    {
        get => table ?? Parent?.Table;
        internal set => table = value;
    }

    public Node? Parent { get; private set; }
    public IReadOnlyList<Node> Kids => kids;
    public Scene? Scene { get; internal set; }
    public bool IsDestroyed { get; private set; }

    /// <summary>
    /// The results of the last layout: position and size in the window, in canvas
    /// units; scale, zoom and alpha, multiplied with those of all parents.
    /// </summary>
    public Box Place { get; private set; }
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

    public T Add<T>(T kid) where T : Node => Insert(kids.Count, kid);

    /// <summary>Adds a sibling that is drawn directly behind this node.</summary>
    public T AddBehind<T>(T other) where T : Node => Parent!.Insert(Parent.kids.IndexOf(this), other);

    public T Insert<T>(int index, T kid) where T : Node
    {
        if (kid.Parent != null)
        {
            if (kid.Parent == this && kids.IndexOf(kid) < index) index--;
            kid.table ??= kid.Parent.Table;                     // it keeps the file from which it was built
            kid.Parent.kids.Remove(kid);
        }
        kid.Parent = this;
        kids.Insert(index, kid);
        if (Scene != kid.Scene) kid.Enter(Scene);
        return kid;
    }

    /// <summary>Removes the node from its parent. It can be added elsewhere.</summary>
    public void Remove()
    {
        Parent?.kids.Remove(this);
        Parent = null;
        if (Scene != null) Enter(null);
    }

    /// <summary>Removes the node for good. Its components end, and its tweens and delayed calls are cancelled.</summary>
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
        scene?.App.Calls.Cancel(this);
        foreach (var kid in kids.ToArray()) kid.End(scene);
        if (components == null) return;
        foreach (var c in components.ToArray())
        {
            scene?.App.Calls.Cancel(c);
            c.End();
        }
    }

    /// <summary>Moves the node to the end of its siblings, so that it is drawn over them.</summary>
    public void ToFront()
    {
        if (Parent is { } p && p.kids[^1] != this)
        {
            p.kids.Remove(this);
            p.kids.Add(this);
        }
    }

    internal void Enter(Scene? scene)
    {
        Scene = scene;
        if (components != null && scene != null) foreach (var c in components) scene.Adopt(c);
        foreach (var kid in kids) kid.Enter(scene);
    }

    public T Attach<T>(T component) where T : Component
    {
        (components ??= []).Add(component);
        component.Node = this;
        Scene?.Adopt(component);
        return component;
    }

    /// <summary>Returns the first component of this type on this node, or null.</summary>
    public T? Component<T>() where T : class
    {
        if (components != null) foreach (var c in components) if (c is T found && !c.HasLeft) return found;
        return null;
    }

    /// <summary>Returns the first component of this type on this node or below it, or null. Hidden nodes are included.</summary>
    public T? ComponentBelow<T>() where T : class
    {
        if (Component<T>() is { } own) return own;
        foreach (var kid in kids) if (kid.ComponentBelow<T>() is { } found) return found;
        return null;
    }

    /// <summary>Returns the first node with this ID in the subtree, or null. Hidden nodes are included.</summary>
    public Node? Seek(string id)
    {
        if (Array.IndexOf(Ids, id) >= 0) return this;
        foreach (var kid in kids) if (kid.Seek(id) is { } found) return found;
        return null;
    }

    /// <summary>
    /// Returns the first node with this ID. If there is none, reports the error and returns an invisible one, so that the caller can go on.
    /// </summary>
    public Node Find(string id) => Seek(id) ?? StandIn<Widget>(id);

    public T Find<T>(string id) where T : Node
    {
        var found = Seek(id);
        return found == null ? StandIn<T>(id) : found as T ?? throw new InvalidCastException($"the widget \"{id}\" in {Where} is no {typeof(T).Name}");
    }

    T StandIn<T>(string id) where T : Node
    {
        var fault = new KeyNotFoundException($"{Where} has no widget \"{id}\"");
        if (!Faults.Bear(Where, fault)) throw fault;
        var unseen = Activator.CreateInstance<T>();
        (unseen.Ids, unseen.Clip) = ([id], true);               // it has no size, so nothing of it is visible
        return this is ScrollList ? unseen : Add(unseen);
    }

    internal string Where => Table == null ? $"\"{Name}\"" : $"\"{Name}\" in {Table}";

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
        foreach (var kid in kids) kid.Collect(id, found);
    }

    /// <summary>Lays out this node and its children. <paramref name="size"/> is its size in canvas units.</summary>
    internal void Lay(Vector2 at, Vector2 size, float scale, float zoom, float alpha)
    {
        Place = new(at, size * scale);
        TotalScale = scale;
        TotalZoom = zoom;
        TotalAlpha = alpha;
        LayKids(size);
    }

    protected virtual void LayKids(Vector2 size)
    {
        for (int i = 0; i < kids.Count; i++) if (kids[i].Visible) LayKid(kids[i], size, Drawn == Vector2.Zero ? size : Drawn);
    }

    protected void LayKid(Node kid, Vector2 area, Vector2 drawn)
    {
        var size = kid.Size + (area - drawn) * kid.Grow;
        float own = kid.Scale * kid.Zoom;
        var at = area * kid.Anchor + kid.At - size * kid.Pivot * own;
        kid.Lay(Place.At + at * TotalScale, size, TotalScale * own, TotalZoom * kid.Zoom, TotalAlpha * kid.Alpha);
    }

    /// <summary>The size that the last layout gave the node, in its own units.</summary>
    public Vector2 Inner => Place.Size / TotalScale;

    public virtual bool Contains(Vector2 at) => Place.Contains(at);

    /// <summary>Returns the topmost node that takes a touch at this point, or null.</summary>
    public virtual Node? Hit(Vector2 at)
    {
        if (!Visible || Clip && !Place.Contains(at)) return null;
        for (int i = kids.Count - 1; i >= 0; i--) if (kids[i].Hit(at) is { } n) return n;
        return Solid && Contains(at) ? this : null;
    }

    protected internal virtual void OnTouch(in Touch touch) { }

    /// <summary>Whether to take over a finger from the child on which it went down. A list does so when the finger has moved far enough.</summary>
    protected internal virtual bool Steals(in Touch touch) => false;

    protected virtual void Draw(Painter painter) { }

    /// <summary>Draws the text of the node. A shine is drawn before it, so that the text stays readable.</summary>
    protected virtual void DrawWords(Painter painter) { }

    internal void DrawAlone(Painter painter)
    {
        Draw(painter);
        DrawWords(painter);
    }

    public virtual void DrawAll(Painter painter)
    {
        if (TotalAlpha <= .003f || !painter.Sees(Place) && Clip) return;
        if (Front == 1)
        {
            DrawFront(painter);
            return;
        }
        var before = painter.Lens;
        painter.Lens = before with { Middle = Place.Middle, Scale = new(Front, 1) };
        DrawFront(painter);
        painter.Lens = before;
    }

    void DrawFront(Painter painter)
    {
        try
        {
            Draw(painter);
            if (painter.Lens.Shine > 0) DrawShine(painter);
            DrawWords(painter);
        }
        catch (Exception fault) when (Faults.Bear($"drawing {Where}", fault)) { }
        if (kids.Count == 0) return;
        if (Clip) painter.PushClip(Place);
        for (int i = 0; i < kids.Count; i++) if (kids[i].Visible) kids[i].DrawAll(painter);
        if (Clip) painter.PopClip();
    }

    void DrawShine(Painter painter)
    {
        var before = painter.Lens;
        painter.Lens = before with { Light = before.Shine, Adds = true };
        try { Draw(painter); }
        finally { painter.Lens = before; }
    }
}
