using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

static class StateLaws
{
    /// <summary>Remaining seconds up to which a state is ignored, because it ends within a few ticks anyway.</summary>
    static readonly Fp Moment = (Fp)0.1;

    const int AWhile = 5;

    public static readonly Law[] All =
    [
        new("stuns don't last longer than reported", static cat =>
        {
            ref int until = ref cat.Number();
            foreach (var stun in cat.Witness.Stuns)
                if (stun.Target == cat.Entity) until = Math.Max(until, cat.Frame.Tick + (int)(stun.StunnedTime * MatchPlan.TickRate));
            // A hero knocked up again in the air isn't lifted a second time. It lands, and is held on the ground for the rest of the time.
            bool isThrownAgain = cat.Was.Airborne.IsEnabled && cat.Was.PlayerState != PlayerState.Airborne
                && cat.Now.PlayerState == PlayerState.Airborne && cat.Now.StateTime > cat.Was.Held.Airborne;
            if (isThrownAgain) until = Math.Max(until, cat.Frame.Tick + (int)(cat.Now.StateTime * MatchPlan.TickRate));
            bool isHeld = cat.Now.PlayerState == PlayerState.Stunned || cat.Now.PlayerState == PlayerState.Airborne && !cat.Now.Airborne.IsEnabled;
            return cat.Lives && isHeld && cat.Now.StateTime > Moment && cat.Frame.Tick > until + AWhile
                ? $"should be free, but is {cat.Now.PlayerState} for another {cat.Now.StateTime.ToDouble():0.00} s" : null;
        }),

        new("stunned and airborne heroes stay so unless something frees them", static cat =>
            cat.Lives && cat.Was.PlayerState is PlayerState.Stunned or PlayerState.Airborne && HasChanged(cat)
                && cat.Now.PlayerState is PlayerState.Unmovable or PlayerState.Silenced && !IsFreed(cat)
                ? $"{cat.Was.PlayerState} for another {cat.Was.StateTime.ToDouble():0.00} s, but now only {cat.Now.PlayerState}" : null),

        new("protection lasts for its full time", static cat =>
            cat.Lives && cat.Was.PlayerState is PlayerState.Invincible or PlayerState.Disappear && HasChanged(cat)
                ? $"{cat.Was.PlayerState} for another {cat.Was.StateTime.ToDouble():0.00} s, but now {cat.Now.PlayerState}" : null),

        new("heroes can't be controlled during a dash", static cat =>
        {
            ref int dashes = ref cat.Number();
            int before = dashes;
            dashes = cat.Frame.Get<Abilities>(cat.Entity).IsDrift(cat.Frame) ? 1 : 0;
            return cat.Lives && before > 0 && dashes > 0 && cat.Was.PlayerState == PlayerState.Normal && cat.IsHeld
                ? $"is {cat.Now.PlayerState} during the dash" : null;
        }),

        new("dead heroes do nothing", static cat =>
            cat.StaysDead && Array.Exists([1, 2, 3], button => cat.Can(button).State == AbilityState.Warming) ? "casts a skill" : null),

        new("nothing from before its death is left on a respawned hero", static cat => cat.Returns ? WhatIsLeft(cat) : null),
    ];

    /// <summary>Whether the hero was freed in this tick before another enemy skill reached it: without enemy skills it would be free.</summary>
    static bool IsFreed(Cat cat) => cat.Witness.Otherwise(cat.Entity, frame =>
    {
        foreach (var item in frame.With<ItemData>())
            if (frame.Get<ItemData>(item).Owner is var owner && frame.Has<CharacterData>(owner) && frame.Get<CharacterData>(owner).TeamID != cat.Now.TeamID)
                frame.Destroy(item);
    }).PlayerState == PlayerState.Normal;

    static bool HasChanged(Cat cat) => cat.Was.PlayerState != cat.Now.PlayerState && cat.Was.StateTime > Moment;

    /// <summary>Returns what is left on the hero from before its death, or null.</summary>
    static string? WhatIsLeft(Cat cat)
    {
        ref readonly var unit = ref cat.Now;
        ref var abilities = ref cat.Frame.Get<Abilities>(cat.Entity);
        return !cat.IsHome ? "isn't at home"
            : unit.BaseStats.Health.Value < unit.BaseStats.Health.MaxValue
                ? $"{unit.BaseStats.Health.Value.ToDouble():0} health of {unit.BaseStats.Health.MaxValue.ToDouble():0}"
            : unit.PlayerState != PlayerState.Normal ? $"{unit.PlayerState} for {unit.StateTime.ToDouble():0.0} s"
            : unit.PlayerStateTime.SilencedTime > 0 ? $"silence for {unit.PlayerStateTime.SilencedTime.ToDouble():0.0} s"
            : unit.IsSecondForm ? "the second form"
            : unit.Airborne.IsEnabled ? "in the air"
            : unit.AdditionalDamage.IsEnabled ? "additional damage"
            : cat.Frame.Open(unit.MarkInfos).Count > 0 ? "a mark"
            : cat.Frame.Open(abilities.ReleaseAbilityList).Count > 0 ? "a queued skill"
            : abilities.IsDrift(cat.Frame) ? "a dash"
            : abilities.IsPlayAbilityAnim(cat.Frame, cat.Entity) ? "an animation that holds it" : null;
    }
}
