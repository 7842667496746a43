namespace Velmora.Client.Match;

/// <summary>
/// Shows something of an entity that lasts: its size, whether it is ripe. It looks at the match for every picture, so it is right
/// whatever was missed, came late or never happened after all. <see cref="UnitEvents"/> tell what is over at once: blows, sounds, numbers.
/// </summary>
public abstract class Lasting<T> : Component where T : struct, IEquatable<T>
{
    T? shown;

    protected EntityView View => (EntityView)Node;

    protected override void OnCreate() => View.Bound += () => shown = null;

    /// <summary>As the match has it now; null: it has none.</summary>
    protected abstract T? Read();

    /// <param name="changes">It has just become so before the player's eyes. Otherwise it is so already, and no change is played.</param>
    protected abstract void Show(T now, bool changes);

    protected override void OnUpdate(float time)
    {
        if (Read() is not { } now || shown is { } before && before.Equals(now)) return;
        bool changes = shown != null && !EntityViews.Instance!.HasJumped;
        shown = now;
        Show(now, changes);
    }
}
