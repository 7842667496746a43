using Velmora.Screen.Drawing;
using Velmora.Screen.Nodes;

namespace Velmora.Screen.Scenes;

/// <summary>
/// The content of the screen: widgets under <see cref="Root"/>, and a background that <see cref="OnDraw"/> paints.
/// <see cref="OnCreate"/> is called when the scene is loaded, <see cref="OnStart"/> before the first update.
/// <see cref="OnUpdate"/>, <see cref="OnLateUpdate"/> (after all updates) and <see cref="OnDraw"/> are called for every
/// rendered frame, and <see cref="OnDestroy"/> at the end.
/// </summary>
public abstract class Scene
{
    readonly List<Component> components = [];

    protected Scene() => Root = new Node
    {
        Ids = [Name],
        Anchor = Vector2.Zero,
        Pivot = Vector2.Zero,
        DesignSize = Stage.DesignSize,
        Scene = this
    };

    /// <summary>The name by which the scene is found. By default, it is the name of the class.</summary>
    public virtual string Name => GetType().Name;
    public Node Root { get; }
    public App App { get; private set; } = null!;
    public bool IsLoaded { get; private set; }
    internal bool HasStarted { get; private set; }

    /// <summary>Whether the display stays on although the player presses nothing, because they only watch.</summary>
    public virtual bool KeepsDisplayOn => false;

    protected virtual void OnCreate() { }
    protected virtual void OnStart() { }
    protected virtual void OnUpdate(float time) { }
    protected virtual void OnLateUpdate(float time) { }
    protected virtual void OnDraw(Painter painter) { }
    protected virtual void OnDestroy() { }

    internal void Create(App app)
    {
        App = app;
        IsLoaded = true;
        Root.Size = app.Stage.Root.Size;
        app.Stage.Root.Add(Root);
        Root.SetScene(this);
        ErrorReporter.RunGuarded(this, OnCreate);
    }

    internal void AddComponent(Component component)
    {
        if (!IsLoaded) return;
        if (!components.Contains(component)) components.Add(component);
        component.Create();
    }

    internal void Update(float time)
    {
        Root.Size = App.Stage.Root.Size;
        if (!HasStarted)
        {
            HasStarted = true;
            ErrorReporter.RunGuarded(this, OnStart);
        }
        try { OnUpdate(time); }
        catch (Exception exception) when (ErrorReporter.TryReport(this, exception)) { }
        for (int i = 0; i < components.Count && IsLoaded; i++)
        {
            var c = components[i];
            if (!c.IsDestroyed && c.Node.Scene == this)
            {
                c.Update(time);
                continue;
            }
            components.RemoveAt(i);
            i--;
        }
    }

    internal void LateUpdate(float time)
    {
        for (int i = 0; i < components.Count; i++) components[i].LateUpdate(time);
        try { OnLateUpdate(time); }
        catch (Exception exception) when (ErrorReporter.TryReport(this, exception)) { }
    }

    /// <summary>
    /// Tells the components that have appeared or disappeared because of another component's update. Otherwise, a page
    /// would show old content for one frame, and the screen behind a closed page would be missing.
    /// </summary>
    internal void ReportVisibility()
    {
        const int maxPasses = 4;                               // a component that appears may show or hide others
        bool hasChanges = true;
        for (int pass = 0; pass < maxPasses && hasChanges; pass++)
        {
            hasChanges = false;
            for (int i = 0; i < components.Count && IsLoaded; i++)
                if (components[i].Node.Scene == this) hasChanges |= components[i].ReportLateVisibility();
        }
    }

    internal void Draw(Painter painter)
    {
        try { OnDraw(painter); }
        catch (Exception exception) when (ErrorReporter.TryReport(this, exception)) { }
    }

    internal void End()
    {
        if (!IsLoaded) return;
        ErrorReporter.RunGuarded(this, OnDestroy);
        Root.Destroy();
        App.Tweens.Kill(this);
        App.Scheduler.Cancel(this);
        IsLoaded = false;
    }
}
