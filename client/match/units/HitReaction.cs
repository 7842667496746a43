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
    const float RecoveryTime = .4f, HardestHitShare = .1f, MinStrength = .35f;

    /// <summary>The share of full health below which a hero is in danger.</summary>
    public const float LowHealth = .25f;

    /// <summary>
    /// Duration of a flash, and seconds between two flashes. Without the pause, a unit under many attacks would be
    /// white all the time.
    /// </summary>
    const float FlashTime = .08f, FlashPause = .35f;

    float strength, timeSinceFlash = FlashPause;
    float direction = 1;                                // direction of the push on the ground: 1 for right, −1 for left

    EntityView View => (EntityView)Node;

    internal static void Subscribe(UnitEvents events) =>
        events.Route<HitReaction, EventChangesHealth>(e => e.Target, (component, e) => component.OnChangesHealth(e));

    void OnChangesHealth(in EventChangesHealth e)
    {
        if (e.Amount >= 0 || e.IsImmunity || !View.Has<CharacterData>()) return;
        float share = -Fp.SafeDiv(e.Amount, View.Get<CharacterData>().BaseStats.Health.MaxValue).ToFloat();
        strength = Math.Max(strength, Math.Clamp(share / HardestHitShare, MinStrength, 1));
        if (timeSinceFlash >= FlashPause && (e.Flags & EffectFlags.Continuous) == 0) timeSinceFlash = 0;
        if (EntityViews.Instance?.Find(e.Owner) is { } attacker && attacker != View)
            direction = attacker.Ground.X > View.Ground.X ? -1 : 1;
    }

    protected override void OnUpdate(float time)
    {
        View.HitStrength = strength * direction;
        View.Flash = timeSinceFlash < FlashTime ? strength : 0;
        timeSinceFlash += time;
        View.ClipPlayer!.Face = FindFace();
        strength = Math.Max(0, strength - time / RecoveryTime);
    }

    /// <summary>Returns the name of the unit's current face; null for its normal face.</summary>
    string? FindFace()
    {
        if (!View.Has<CharacterData>() || View.Get<CharacterData>().IsDead) return null;
        if (strength > 0) return "face_hurt";
        return HasLowHealth ? "face_sad" : null;
    }

    bool HasLowHealth => View.Get<CharacterData>() is { Type: UnitType.Hero } unit
        && unit.BaseStats.Health.Value < unit.BaseStats.Health.MaxValue * (Fp)LowHealth;
}
