namespace Velmora.Client.Match;

/// <summary>
/// Shows a lasting state of an entity, such as its size. It reads the state for every rendered frame, so it is correct
/// even if an event is missed or mispredicted. For momentary events, such as hits and sounds, use
/// <see cref="UnitEvents"/>.
/// </summary>
public abstract class PolledStateView<T> : Component where T : struct, IEquatable<T>
{
    T? shownState;

    protected EntityView View => (EntityView)Node;

    protected override void OnCreate() => View.Bound += () => shownState = null;

    /// <summary>Returns the current state; null if the entity has none.</summary>
    protected abstract T? Read();

    /// <param name="hasJustChanged">
    /// whether the player sees the state change; if not, show the new state without an animation
    /// </param>
    protected abstract void Show(T state, bool hasJustChanged);

    protected override void OnUpdate(float time)
    {
        if (Read() is not { } state || shownState is { } before && before.Equals(state)) return;
        bool hasJustChanged = shownState != null && !EntityViews.Instance!.HasJumped;
        shownState = state;
        Show(state, hasJustChanged);
    }
}
