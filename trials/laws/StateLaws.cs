using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

static class StateLaws
{
    /// <summary>States that end in the next ticks anyway decide nothing.</summary>
    static readonly Fp Moment = (Fp)0.1;

    const int AWhile = 5;

    public static readonly Law[] All =
    [
        new("nobody is held longer than told", static cat =>
        {
            ref int until = ref cat.Number();
            foreach (var stun in cat.Witness.Stuns)
                if (stun.Target == cat.Entity) until = Math.Max(until, cat.Frame.Tick + (int)(stun.StunnedTime * MatchPlan.TickRate));
            // Who is thrown again while he still flies isn't lifted once more: he comes down, and the rest of it holds him there.
            bool isThrownAgain = cat.Was.Airborne.IsEnabled && cat.Was.PlayerState != PlayerState.Airborne
                && cat.Now.PlayerState == PlayerState.Airborne && cat.Now.StateTime > cat.Was.Held.Airborne;
            if (isThrownAgain) until = Math.Max(until, cat.Frame.Tick + (int)(cat.Now.StateTime * MatchPlan.TickRate));
            bool isHeld = cat.Now.PlayerState == PlayerState.Stunned || cat.Now.PlayerState == PlayerState.Airborne && !cat.Now.Airborne.IsEnabled;
            return cat.Lives && isHeld && cat.Now.StateTime > Moment && cat.Frame.Tick > until + AWhile
                ? $"he should be free, and is {cat.Now.PlayerState} for another {cat.Now.StateTime.ToDouble():0.00} s" : null;
        }),

        new("who is stunned or in the air stays so, unless something frees him", static cat =>
            cat.Lives && cat.Was.PlayerState is PlayerState.Stunned or PlayerState.Airborne && HasChanged(cat)
                && cat.Now.PlayerState is PlayerState.Unmovable or PlayerState.Silenced && !IsFreed(cat)
                ? $"{cat.Was.PlayerState} for another {cat.Was.StateTime.ToDouble():0.00} s, he is only {cat.Now.PlayerState}" : null),

        new("what protects a hero lasts as long as it says", static cat =>
            cat.Lives && cat.Was.PlayerState is PlayerState.Invincible or PlayerState.Disappear && HasChanged(cat)
                ? $"{cat.Was.PlayerState} for another {cat.Was.StateTime.ToDouble():0.00} s, he is {cat.Now.PlayerState}" : null),

        new("whoever dashes can't be held", static cat =>
        {
            ref int dashes = ref cat.Number();
            int before = dashes;
            dashes = cat.Frame.Get<Abilities>(cat.Entity).IsDrift(cat.Frame) ? 1 : 0;
            return cat.Lives && before > 0 && dashes > 0 && cat.Was.PlayerState == PlayerState.Normal && cat.IsHeld
                ? $"in the middle of it he is {cat.Now.PlayerState}" : null;
        }),

        new("the dead do nothing", static cat =>
            cat.StaysDead && Array.Exists([1, 2, 3], button => cat.Can(button).State == AbilityState.Warming) ? "he casts" : null),

        new("who comes back begins anew", static cat => cat.Returns ? WhatIsLeft(cat) : null),
    ];

    /// <summary>A friend, or he himself, has freed him in this tick, and then a foe's skill has reached him: without foes he'd be free.</summary>
    static bool IsFreed(Cat cat) => cat.Witness.Otherwise(cat.Entity, frame =>
    {
        foreach (var item in frame.With<ItemData>())
            if (frame.Get<ItemData>(item).Owner is var owner && frame.Has<CharacterData>(owner) && frame.Get<CharacterData>(owner).TeamID != cat.Now.TeamID)
                frame.Destroy(item);
    }).PlayerState == PlayerState.Normal;

    static bool HasChanged(Cat cat) => cat.Was.PlayerState != cat.Now.PlayerState && cat.Was.StateTime > Moment;

    /// <summary>What his life before has left on him.</summary>
    static string? WhatIsLeft(Cat cat)
    {
        ref readonly var unit = ref cat.Now;
        ref var abilities = ref cat.Frame.Get<Abilities>(cat.Entity);
        return !cat.IsHome ? "he is not at home"
            : unit.BaseStats.Health.Value < unit.BaseStats.Health.MaxValue
                ? $"{unit.BaseStats.Health.Value.ToDouble():0} health of {unit.BaseStats.Health.MaxValue.ToDouble():0}"
            : unit.PlayerState != PlayerState.Normal ? $"{unit.PlayerState} for {unit.StateTime.ToDouble():0.0} s"
            : unit.PlayerStateTime.SilencedTime > 0 ? $"silence for {unit.PlayerStateTime.SilencedTime.ToDouble():0.0} s"
            : unit.IsSecondForm ? "his second form"
            : unit.Airborne.IsEnabled ? "he flies"
            : unit.AdditionalDamage.IsEnabled ? "the strength of his blows"
            : cat.Frame.Open(unit.MarkInfos).Count > 0 ? "a mark"
            : cat.Frame.Open(abilities.ReleaseAbilityList).Count > 0 ? "a skill that waits"
            : abilities.IsDrift(cat.Frame) ? "a dash"
            : abilities.IsPlayAbilityAnim(cat.Frame, cat.Entity) ? "a cast that holds him" : null;
    }
}
