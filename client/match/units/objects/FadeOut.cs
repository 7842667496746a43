/*
 * Events from the match drive both components: Subscribe routes each one by its Owner to a
 * component, which changes the opacity or scale of views. Neither component does anything per
 * frame.
 */
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Fades the pieces of a trail together with its head.</summary>
public sealed unsafe class FadeOut : Component
{
    PooledEntityView View => (PooledEntityView)Node;

    internal static void Subscribe(UnitEvents events) =>
        events.Route<FadeOut, EventFadeOut>(e => e.Owner, (component, e) => component.Fade(e.Value.ToFloat()));

    /// <summary>
    /// Views are reused, and Fade may have left this clip transparent.
    /// </summary>
    protected override void OnCreate() => View.Bound += () => View.ClipPlayer!.Alpha = 1;

    void Fade(float opacity)
    {
        if (View.Frame is not { } frame) return;
        var head = frame.Find<ItemData>(View.Entity);
        if (head == null) return;
        // Pieces that have no view or clip are skipped. An opacity of 1.2 becomes 1, and -0.1
        // becomes 0.
        foreach (var piece in frame.Open(head->Items))
            if (EntityViews.Instance?.Find(piece) is { ClipPlayer: { } clip }) clip.Alpha = Math.Clamp(opacity, 0, 1);
    }
}

/// <summary>Makes some shots of a volley larger than others.</summary>
public sealed class ProjectileSize : Component
{
    PooledEntityView View => (PooledEntityView)Node;

    internal static void Subscribe(UnitEvents events) =>
        events.Route<ProjectileSize, EventProjectileSize>(e => e.Owner,
            (component, e) => component.SetSize(e.Size.ToFloat()));

    /// <param name="factor">size relative to other shots</param>
    void SetSize(float factor)
    {
        // Must come first, because the factor multiplies the scale that this call leaves.
        View.SetSize();
        View.LookScale *= factor;
    }
}
