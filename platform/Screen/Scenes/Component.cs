using Velmora.Screen.Nodes;

namespace Velmora.Screen.Scenes;

/// <summary>
/// Behaviour that is attached to a node. <see cref="OnCreate"/> is called when the node enters a scene,
/// <see cref="OnStart"/> before the first update, <see cref="OnUpdate"/> and <see cref="OnLateUpdate"/> for every
/// rendered frame while the node is shown, <see cref="OnShow"/> and <see cref="OnHide"/> when the node appears or
/// disappears, and <see cref="OnDestroy"/> once at the end. If a component throws an exception, only this component is
/// removed.
/// </summary>
public abstract class Component
{
    bool isCreated, isStarted, wasShown, hasEnded;

    /// <summary>Whether the component was removed because of an exception.</summary>
    internal bool HasFailed { get; private set; }

    public Node Node { get; internal set; } = null!;
    public Scene Scene => Node.Scene!;
    public App App => Scene.App;
    public bool IsDestroyed => hasEnded;

    /// <summary>Raised when the component has ended.</summary>
    internal event Action? Ended;

    protected virtual void OnCreate() { }
    protected virtual void OnStart() { }
    protected virtual void OnShow() { }
    protected virtual void OnHide() { }
    protected virtual void OnUpdate(float time) { }
    protected virtual void OnLateUpdate(float time) { }
    protected virtual void OnDestroy() { }

    internal void Create()
    {
        if (isCreated) return;
        isCreated = true;
        try { OnCreate(); }
        catch (Exception exception) when (ErrorReporter.TryReport(this, exception)) { EndAfterError(); }
    }

    void EndAfterError()
    {
        HasFailed = true;
        End();
    }

    internal void Update(float time)
    {
        try { CallUpdateMethods(time); }
        catch (Exception exception) when (ErrorReporter.TryReport(this, exception)) { EndAfterError(); }
    }

    void CallUpdateMethods(float time)
    {
        ReportVisibility();
        if (wasShown && !hasEnded) OnUpdate(time * (Node.Parent?.TimeScale ?? 1));
    }

    /// <summary>
    /// Tells the component if its node has appeared or disappeared since the last call. Returns whether it has.
    /// </summary>
    bool ReportVisibility()
    {
        bool isShown = Node.IsShown;
        if (isShown == wasShown) return false;
        wasShown = isShown;
        if (!isShown)
        {
            OnHide();
            return true;
        }
        OnShow();
        if (!isStarted && !hasEnded)
        {
            isStarted = true;
            OnStart();
        }
        return true;
    }

    /// <summary>
    /// Reports the visibility again after all updates of a frame, because another component may have shown or hidden
    /// the node.
    /// </summary>
    internal bool ReportLateVisibility()
    {
        if (hasEnded || !isCreated) return false;
        try { return ReportVisibility(); }
        catch (Exception exception) when (ErrorReporter.TryReport(this, exception))
        {
            EndAfterError();
            return true;
        }
    }

    internal void LateUpdate(float time)
    {
        if (!wasShown || hasEnded) return;
        try { OnLateUpdate(time); }
        catch (Exception exception) when (ErrorReporter.TryReport(this, exception)) { EndAfterError(); }
    }

    internal void End()
    {
        if (hasEnded) return;
        hasEnded = true;
        if (!isCreated) return;
        try { OnDestroy(); }
        catch (Exception exception) when (ErrorReporter.TryReport(this, exception)) { }
        Ended?.Invoke();
    }
}
