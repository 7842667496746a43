using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Shows hits on a unit: it flashes, reddens, reels and grimaces, the more the harder the hit. Heroes with little
/// health left look sad.
/// </summary>
public sealed class HitReaction : Component
{
    /// <summary>
    /// Seconds to recover from the hardest hit, the share of full health that such a hit costs, and the least strength
    /// that is shown.
    /// </summary>
    const float Time = .4f, MaxShare = .1f, MinForce = .35f;

    /// <summary>The share of full health below which a hero is in danger.</summary>
    public const float Serious = .25f;

    /// <summary>
    /// Duration of a flash, and seconds between two flashes. Without the pause, a unit under many attacks would be
    /// white all the time.
    /// </summary>
    const float FlashTime = .08f, FlashPause = .35f;

    float force, side = 1, lit = FlashPause;

    EntityView View => (EntityView)Node;

    internal static void Subscribe(UnitEvents events) =>
        events.Route<HitReaction, EventChangesHealth>(e => e.Target, (component, e) => component.OnChangesHealth(e));

    void OnChangesHealth(in EventChangesHealth e)
    {
        if (e.Amount >= 0 || e.IsImmunity || !View.Has<CharacterData>()) return;
        float share = -Fp.SafeDiv(e.Amount, View.Get<CharacterData>().BaseStats.Health.MaxValue).ToFloat();
        force = Math.Max(force, Math.Clamp(share / MaxShare, MinForce, 1));
        if (lit >= FlashPause && (e.Flags & EffectFlags.Continuous) == 0) lit = 0;
        if (EntityViews.Instance?.Find(e.Owner) is { } striker && striker != View)
            side = striker.Ground.X > View.Ground.X ? -1 : 1;
    }

    protected override void OnUpdate(float time)
    {
        (View.HitStrength, View.Flash) = (force * side, lit < FlashTime ? force : 0);
        lit += time;
        bool isAlive = View.Has<CharacterData>() && !View.Get<CharacterData>().IsDead;
        View.ClipPlayer!.Face = !isAlive ? null : force > 0 ? "face_hurt" : IsWeak ? "face_sad" : null;
        force = Math.Max(0, force - time / Time);
    }

    bool IsWeak => View.Get<CharacterData>() is { Type: UnitType.Hero } unit
        && unit.BaseStats.Health.Value < unit.BaseStats.Health.MaxValue * (Fp)Serious;
}
