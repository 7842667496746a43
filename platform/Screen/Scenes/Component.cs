using Velmora.Screen.Nodes;

namespace Velmora.Screen.Scenes;

/// <summary>
/// Behaviour on a node of a scene. Steps in order: <see cref="OnCreate"/> when its node comes into a scene,
/// <see cref="OnStart"/> before its first update, then <see cref="OnUpdate"/> and <see cref="OnLateUpdate"/> for every
/// picture while the node is shown, <see cref="OnShow"/> and <see cref="OnHide"/> when that changes,
/// <see cref="OnDestroy"/> once at the end.
/// </summary>
public abstract class Component
{
    bool created, started, shown, ended;

    public Node Node { get; internal set; } = null!;
    public Scene Scene => Node.Scene!;
    public App App => Scene.App;
    public bool IsDestroyed => ended;

    protected virtual void OnCreate() { }
    protected virtual void OnStart() { }
    protected virtual void OnShow() { }
    protected virtual void OnHide() { }
    protected virtual void OnUpdate(float time) { }
    protected virtual void OnLateUpdate(float time) { }
    protected virtual void OnDestroy() { }

    internal void Create()
    {
        if (created) return;
        created = true;
        OnCreate();
    }

    internal void Update(float time)
    {
        bool now = Node.IsShown;
        if (now != shown)
        {
            shown = now;
            if (now) { OnShow(); if (!started && !ended) { started = true; OnStart(); } }
            else OnHide();
        }
        if (now && !ended) OnUpdate(time);
    }

    internal void LateUpdate(float time)
    {
        if (shown && !ended) OnLateUpdate(time);
    }

    internal void End()
    {
        if (ended) return;
        ended = true;
        if (created) OnDestroy();
    }
}
