using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Shows hits on a unit: it flashes, reddens, reels and grimaces. The effect is stronger for harder hits. Heroes with
/// little health look sad.
/// </summary>
public sealed class HitReaction : Component
{
    /// <summary>
    /// Seconds until the reaction to the hardest hit ends; the share of full health that such a hit costs; and the
    /// minimum strength of a reaction, 0 to 1.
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
        View.HitStrength = force * side;
        View.Flash = lit < FlashTime ? force : 0;
        lit += time;
        View.ClipPlayer!.Face = FindFace();
        force = Math.Max(0, force - time / Time);
    }

    /// <summary>Returns the name of the unit's current face; null for its normal face.</summary>
    string? FindFace()
    {
        if (!View.Has<CharacterData>() || View.Get<CharacterData>().IsDead) return null;
        if (force > 0) return "face_hurt";
        return IsWeak ? "face_sad" : null;
    }

    bool IsWeak => View.Get<CharacterData>() is { Type: UnitType.Hero } unit
        && unit.BaseStats.Health.Value < unit.BaseStats.Health.MaxValue * (Fp)Serious;
}
