/*
 * Checks, for one hero and one tick at a time, that control effects and protection last as long as
 * they should, and that death and respawn leave nothing behind. The laws compare the hero before
 * and after the tick, as TrackedHero holds it, and return a text that describes the violation, or
 * null if the law holds. Two of them carry a number from tick to tick through GetCounter, so they
 * rely on running once per tick. IsFreed needs a whole replay, and therefore stands last in its
 * condition, where the cheaper checks have already passed.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Laws about the control states of heroes, such as stuns, and about death.</summary>
static class StateLaws
{
    /// <summary>Remaining seconds up to which a state is ignored, because it ends within a few ticks.</summary>
    static readonly Fp MinRemainingSeconds = (Fp)0.1;

    /// <summary>
    /// Ticks past the expected end that are still accepted: with an end at tick 100, tick 105
    /// passes and tick 106 is the first that can be reported.
    /// </summary>
    const int ToleranceTicks = 5;

    public static readonly Law[] All =
    [
        new("stuns don't last longer than reported", static tracked =>
        {
            // Tick at which the hero should be free, kept from tick to tick; 0 until a stun is
            // seen. The reference points into the dictionary of counters, so no new counter may be
            // added while it is in use.
            ref int freeAtTick = ref tracked.GetCounter();
            // The later end wins when stuns overlap: if the hero is held until tick 160, a stun of
            // 30 ticks at tick 100 would end at 130 and changes nothing.
            foreach (var stun in tracked.Observer.Stuns)
                if (stun.Target == tracked.Entity)
                    freeAtTick = Math.Max(freeAtTick,
                        tracked.Frame.Tick + (int)(stun.StunnedTime * MatchPlan.TickRate));
            // A hero knocked up again in the air isn't lifted a second time. It lands, and is held on the ground for
            // the rest of the time.
            bool isThrownAgain =
                tracked.PreviousData.Airborne.IsEnabled && tracked.PreviousData.PlayerState != PlayerState.Airborne
                && tracked.Data.PlayerState == PlayerState.Airborne
                && tracked.Data.StateTime > tracked.PreviousData.ControlTimes.Airborne;
            // Takes the end from the hero's own StateTime, or the time on the ground would count
            // as an overrun.
            if (isThrownAgain)
                freeAtTick = Math.Max(freeAtTick,
                    tracked.Frame.Tick + (int)(tracked.Data.StateTime * MatchPlan.TickRate));
            // Being airborne counts only once the flight itself is over; while Airborne.IsEnabled
            // is set, the law doesn't judge the hero.
            bool isHeld = tracked.Data.PlayerState == PlayerState.Stunned
                || tracked.Data.PlayerState == PlayerState.Airborne && !tracked.Data.Airborne.IsEnabled;
            // If no stun was ever reported, freeAtTick is still 0, so a held hero breaks the law
            // from tick 6 on if more than 0.1 s remain.
            return tracked.StaysAlive && isHeld && tracked.Data.StateTime > MinRemainingSeconds
                && tracked.Frame.Tick > freeAtTick + ToleranceTicks
                ? $"should be free, but is {tracked.Data.PlayerState} for another "
                    + $"{tracked.Data.StateTime.ToDouble():0.00} s" : null;
        }),

        new("stunned and airborne heroes stay so unless something frees them", static tracked =>
            tracked.StaysAlive && tracked.PreviousData.PlayerState is PlayerState.Stunned or PlayerState.Airborne
                && HasEndedEarly(tracked)
                && tracked.Data.PlayerState is PlayerState.Unmovable or PlayerState.Silenced && !IsFreed(tracked)
                ? $"{tracked.PreviousData.PlayerState} for another {tracked.PreviousData.StateTime.ToDouble():0.00} s, "
                    + $"but now only {tracked.Data.PlayerState}" : null),

        new("protection lasts for its full time", static tracked =>
            tracked.StaysAlive && tracked.PreviousData.PlayerState is PlayerState.Invincible or PlayerState.Disappear
                && HasEndedEarly(tracked)
                ? $"{tracked.PreviousData.PlayerState} for another {tracked.PreviousData.StateTime.ToDouble():0.00} s, "
                    + $"but now {tracked.Data.PlayerState}" : null),

        new("heroes can't be controlled during a dash", static tracked =>
        {
            ref int dashes = ref tracked.GetCounter();
            // dashes refers to the stored number, so the value from the last tick must be copied
            // before the next line overwrites it.
            int previousDashes = dashes;
            dashes = tracked.Frame.Get<Abilities>(tracked.Entity).IsDrift(tracked.Frame) ? 1 : 0;
            // Needs a dash in both ticks and a normal state before, so a hero that was already
            // held, or whose dash only starts in this tick, isn't reported.
            return tracked.StaysAlive && previousDashes > 0 && dashes > 0
                && tracked.PreviousData.PlayerState == PlayerState.Normal
                && tracked.IsHeld
                ? $"is {tracked.Data.PlayerState} during the dash" : null;
        }),

        new("dead heroes do nothing", static tracked =>
            tracked.StaysDead && Array.Exists([1, 2, 3],
                button => tracked.GetAbility(button).State == AbilityState.Warming) ? "casts a skill" : null),

        new("a respawned hero has no effects from before its death",
            static tracked => tracked.HasJustRespawned ? FindRemainingState(tracked) : null),
    ];

    /// <summary>
    /// Whether something freed the hero in this tick, before another enemy skill reached it. If so, the hero is free in
    /// a replay without enemy skills.
    /// </summary>
    static bool IsFreed(TrackedHero tracked) => tracked.Observer.ReplayWithChange(tracked.Entity, frame =>
    {
        foreach (var item in frame.With<ItemData>())
        {
            var owner = frame.Get<ItemData>(item).Owner;
            // An owner without CharacterData has no team to compare, so its item stays.
            if (!frame.Has<CharacterData>(owner)) continue;
            // Items of the hero's own team stay, so that a skill of its own side that frees it
            // still works in the replay.
            if (frame.Get<CharacterData>(owner).TeamID != tracked.Data.TeamID) frame.Destroy(item);
        }
    }).PlayerState == PlayerState.Normal;

    /// <summary>Whether the hero's state has changed, although it should have lasted longer.</summary>
    static bool HasEndedEarly(TrackedHero tracked) =>
        tracked.PreviousData.PlayerState != tracked.Data.PlayerState
            && tracked.PreviousData.StateTime > MinRemainingSeconds;

    /// <summary>Returns what is left on the hero from before its death, or null.</summary>
    static string? FindRemainingState(TrackedHero tracked)
    {
        ref readonly var unit = ref tracked.Data;
        ref var abilities = ref tracked.Frame.Get<Abilities>(tracked.Entity);
        ref readonly var health = ref unit.BaseStats.Health;
        // The first finding is returned, so a hero with several leftovers gets only one reason.
        if (!tracked.IsAtBase) return "isn't at home";
        // The comparison is exact but the text is rounded: 999.6 of 1000 is a violation, although
        // it reads as 1000 of 1000.
        if (health.Value < health.MaxValue)
            return $"{health.Value.ToDouble():0} health of {health.MaxValue.ToDouble():0}";
        if (unit.PlayerState != PlayerState.Normal) return $"{unit.PlayerState} for {unit.StateTime.ToDouble():0.0} s";
        // The state is known to be Normal here and wouldn't show a silence, so its timer is read
        // separately.
        if (unit.PlayerStateTime.SilencedTime > 0)
            return $"silence for {unit.PlayerStateTime.SilencedTime.ToDouble():0.0} s";
        if (unit.IsSecondForm) return "the second form";
        if (unit.Airborne.IsEnabled) return "in the air";
        if (unit.AdditionalDamage.IsEnabled) return "additional damage";
        if (tracked.Frame.Open(unit.MarkInfos).Count > 0) return "a mark";
        if (tracked.Frame.Open(abilities.ReleaseAbilityList).Count > 0) return "a queued skill";
        if (abilities.IsDrift(tracked.Frame)) return "a dash";
        return abilities.IsPlayAbilityAnim(tracked.Frame, tracked.Entity) ? "an animation that holds it" : null;
    }
}
