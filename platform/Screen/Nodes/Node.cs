using Velmora.Screen.Drawing;
using Velmora.Screen.Scenes;

namespace Velmora.Screen.Nodes;

/// <summary>
/// One piece of the widget tree. Lengths are canvas units: the root is at least 1920 x 1080, with x to the right and
/// y down. A node lies at a point of its parent (<see cref="Anchor"/>), with a point of its own (<see cref="Pivot"/>),
/// <see cref="At"/> away from there. The whole tree is laid out before every picture, so any field may change at any
/// time and nothing has to be told.
/// </summary>
public class Node
{
    readonly List<Node> kids = [];
    string? table;
    List<Component>? components;

    /// <summary>The names by which code finds this node; a node may have several.</summary>
    public string[] Ids = [];
    public Vector2 Anchor = new(.5f), Pivot = new(.5f), At, Size;

    /// <summary>Per direction 1 when the node grows with its parent; <see cref="Drawn"/> is the parent's size for which it was placed.</summary>
    public Vector2 Grow;

    /// <summary>The size for which the places of the kids were written. Zero: the size it has.</summary>
    public Vector2 Drawn;

    /// <summary>Hidden nodes and all in them are neither placed, drawn, touched nor updated.</summary>
    public bool Visible = true;

    /// <summary>A disabled node still takes its touches, but does nothing with them.</summary>
    public bool Enabled = true;

    /// <summary>Disabled while its last tap is being carried out, whatever <see cref="Enabled"/> becomes meanwhile.</summary>
    public bool Busy;

    /// <summary>Takes the touches inside it.</summary>
    public bool Solid;

    /// <summary>Draws and takes touches only inside its own box.</summary>
    public bool Clip;

    /// <summary>For the whole subtree, about the pivot. The layout of neighbours does not see them.</summary>
    public float Alpha = 1, Scale = 1;

    /// <summary>A lasting scale, as tables have it. Unlike <see cref="Scale"/> it is not for motion: texts and pictures are made anew for it.</summary>
    public float Zoom = 1;

    /// <summary>How much of its front one sees while it is turned over, as a card: 0 is its edge. Touches and texts know nothing of it.</summary>
    public float Front = 1;

    /// <summary>How fast time passes for its kids: 0 stops them.</summary>
    public float Pace = 1;

    public string Name => Ids.Length > 0 ? Ids[0] : "";

    /// <summary>The file that it was made from, for whoever misses something in it.</summary>
    public string? Table
    {
        get => table ?? Parent?.Table;
        internal set => table = value;
    }

    public Node? Parent { get; private set; }
    public IReadOnlyList<Node> Kids => kids;
    public Scene? Scene { get; internal set; }
    public bool IsDestroyed { get; private set; }

    /// <summary>What the last layout found: place and size in the window, in canvas units; the scales and alpha of all parents with its own.</summary>
    public Box Place { get; private set; }
    public float TotalScale { get; private set; } = 1;
    public float TotalZoom { get; private set; } = 1;
    public float TotalAlpha { get; private set; } = 1;

    /// <summary>It and all its parents are visible and it has not been destroyed.</summary>
    public bool IsShown
    {
        get
        {
            for (var n = this; n != null; n = n.Parent) if (!n.Visible || n.IsDestroyed) return false;
            return true;
        }
    }

    /// <summary>It and all its parents are enabled, and have time.</summary>
    public bool IsActive
    {
        get
        {
            for (var n = this; n != null; n = n.Parent) if (!n.Enabled || n.Busy) return false;
            return true;
        }
    }

    public T Add<T>(T kid) where T : Node => Insert(kids.Count, kid);

    /// <summary>Gives the parent another child, right behind this one.</summary>
    public T AddBehind<T>(T other) where T : Node => Parent!.Insert(Parent.kids.IndexOf(this), other);

    public T Insert<T>(int index, T kid) where T : Node
    {
        if (kid.Parent != null)
        {
            if (kid.Parent == this && kids.IndexOf(kid) < index) index--;
            kid.table ??= kid.Parent.Table;                     // what it was made from it takes along
            kid.Parent.kids.Remove(kid);
        }
        kid.Parent = this;
        kids.Insert(index, kid);
        if (Scene != kid.Scene) kid.Enter(Scene);
        return kid;
    }

    /// <summary>Takes it out of its parent; it can be added elsewhere.</summary>
    public void Remove()
    {
        Parent?.kids.Remove(this);
        Parent = null;
        if (Scene != null) Enter(null);
    }

    /// <summary>Removes it for good: its components end, its tweens and delayed calls are dropped.</summary>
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

    /// <summary>Last among its siblings, so drawn over them.</summary>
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

    /// <summary>The first component of this kind on this node.</summary>
    public T? Component<T>() where T : class
    {
        if (components != null) foreach (var c in components) if (c is T found && !c.HasLeft) return found;
        return null;
    }

    /// <summary>The first component of this kind on this node or below it, hidden nodes included.</summary>
    public T? ComponentBelow<T>() where T : class
    {
        if (Component<T>() is { } own) return own;
        foreach (var kid in kids) if (kid.ComponentBelow<T>() is { } found) return found;
        return null;
    }

    /// <summary>The first node of this name in or below this one, hidden ones included; null when there is none.</summary>
    public Node? Seek(string id)
    {
        if (Array.IndexOf(Ids, id) >= 0) return this;
        foreach (var kid in kids) if (kid.Seek(id) is { } found) return found;
        return null;
    }

    /// <summary>The first of this name. Where one is missing the fault is told, and whoever needs it goes on with one that nobody sees.</summary>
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
        (unseen.Ids, unseen.Clip) = ([id], true);               // it has no size, so nothing of it is drawn
        return this is ScrollList ? unseen : Add(unseen);
    }

    internal string Where => Table == null ? $"\"{Name}\"" : $"\"{Name}\" in {Table}";

    /// <summary>All nodes of this name, in the order of the tree.</summary>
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

    /// <summary>Lays out this node and all in it. <paramref name="size"/> is its size in canvas units.</summary>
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

    /// <summary>The size that the layout gave it, in its own units.</summary>
    public Vector2 Inner => Place.Size / TotalScale;

    public virtual bool Contains(Vector2 at) => Place.Contains(at);

    /// <summary>The uppermost node that takes a touch at this point.</summary>
    public virtual Node? Hit(Vector2 at)
    {
        if (!Visible || Clip && !Place.Contains(at)) return null;
        for (int i = kids.Count - 1; i >= 0; i--) if (kids[i].Hit(at) is { } n) return n;
        return Solid && Contains(at) ? this : null;
    }

    protected internal virtual void OnTouch(in Touch touch) { }

    /// <summary>A list takes a finger away from what it went down on when it has moved far enough.</summary>
    protected internal virtual bool Steals(in Touch touch) => false;

    protected virtual void Draw(Painter painter) { }

    /// <summary>What is written on it. No shine covers that: it is read as well as without.</summary>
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
        catch (Exception fault) when (Faults.Bear($"the picture of {Where}", fault)) { }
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
