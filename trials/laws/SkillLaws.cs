using Velmora.Sim;
using static Velmora.Trials.TrackedHero;

namespace Velmora.Trials;

/// <summary>Laws about the skills of heroes: requests, cooldowns and levels.</summary>
static class SkillLaws
{
    /// <summary>Ticks that the rules may take for something that is possible at once.</summary>
    const int MaxDelayTicks = 3;

    /// <summary>Ticks after which a hero who keeps walking no longer waits for a requested skill.</summary>
    const int MaxWaitTicks = MatchPlan.TickRate / 2;

    public static readonly Law[] All =
    [
        new("a skill that has taken effect always cools down", static tracked => FindInSkills(button =>
        {
            // Counts the ticks in which the skill is ready although it hasn't cooled down; 0 if no cooldown is due.
            ref int readyTicks = ref tracked.GetCounter(button);
            ref readonly var skill = ref tracked.GetAbility(button);
            bool hasActed = !skill.CurrentProjectile.IsNone
                && skill.CurrentProjectile != tracked.GetPreviousAbility(button).CurrentProjectile;
            bool isAnimating = skill.AnimationPlayTime > 0
                && skill.CompositeAnimation.State != CompositeAnimationState.End;
            if (!skill.TimeControl.Enabled || tracked.Data.IsCooling || tracked.IsTutorial) readyTicks = 0;
            else if (hasActed || readyTicks > 0 && skill.State == AbilityState.Ready && !isAnimating) readyTicks++;
            return readyTicks > MaxDelayTicks ? $"skill {button} is ready again without having cooled down" : null;
        })),

        new("a requested skill is cast as soon as nothing holds the hero", static tracked => FindInSkills(button =>
            IsIgnored(tracked, button, ref tracked.GetCounter(button),
                tracked.Input.skillId == button && HasSkill(tracked, button))
                ? $"skill {button} was ready when it was requested, but isn't cast" : null)),

        new("the recovery button works", static tracked =>
            IsIgnored(tracked, RecoveryButton, ref tracked.GetCounter(),
                tracked.Command is OptionSkillCommand { Recovery: true, BackToCity: false })
                ? "recovery was ready when it was requested, but isn't cast" : null),

        new("a hero doesn't stand idle while its automatic attack is on", static tracked =>
            tracked.CountTicks(tracked.FreeTicks > 0 && tracked.Input.Direction == 0
                && tracked.Frame.Get<Abilities>(tracked.Entity).IsAutoAttack) == 2 * MatchPlan.TickRate
                ? "has stood idle for 2 s with the automatic attack on" : null),

        // GetCd(0): practice mode can reset the hero to skill level 0 during the cast.
        new("a cooldown isn't longer than the skill states", static tracked => FindInSkills(button =>
            tracked.GetAbility(button).TimeControl is var timer && timer.Time > timer.GetCd(0)
                ? $"skill {button} cools down for {timer.Time.ToDouble():0.0} s, not {timer.GetCd(1).ToDouble():0.0}"
                : null)),

        new("a hero doesn't have more skill levels than levels", static tracked =>
            tracked.Data.InputInfo is var skills
                && skills.Skill1Level + skills.Skill2Level + skills.Skill3Level > tracked.Data.Level + 1
                ? $"at level {tracked.Data.Level + 1} the skills have levels "
                    + $"{skills.Skill1Level}, {skills.Skill2Level} and {skills.Skill3Level}" : null),
    ];

    static string? FindInSkills(Func<int, string?> findViolation)
    {
        for (int button = 1; button <= SkillCount; button++)
            if (findViolation(button) is { } violation) return violation;
        return null;
    }

    static bool HasLearnt(TrackedHero tracked, int button) =>
        button == RecoveryButton || tracked.Data.InputInfo.LevelOf(AbilityType.Attack + button) > 0;

    /// <summary>Whether the hero has learnt the skill, and no other form replaces it.</summary>
    static bool HasSkill(TrackedHero tracked, int button) =>
        tracked.PreviousData.InputInfo.LevelOf(AbilityType.Attack + button) > 0
            && !tracked.GetPreviousAbility(button).IsStrengthen
        && !tracked.PreviousData.IsSecondForm;

    /// <summary>
    /// Whether an ability was ready when it was requested, but doesn't start although nothing holds the hero.
    /// </summary>
    /// <param name="pendingTick">
    /// tick of the request, or the last tick in which the previous cast was still running; 0 if nothing is pending
    /// </param>
    static bool IsIgnored(TrackedHero tracked, int button, ref int pendingTick, bool isPressed)
    {
        // Tick of the request itself. It isn't pendingTick, because each line that calls GetCounter has its own number.
        ref int requestTick = ref tracked.GetCounter(button);
        if (isPressed && tracked.GetPreviousAbility(button) is { State: AbilityState.Ready, TimeControl.Enabled: true })
        {
            requestTick = tracked.Frame.Tick;
            pendingTick = requestTick;
        }
        // The previous cast is still running.
        if (pendingTick > 0 && tracked.GetAbility(button).AnimationPlayTime > 0) pendingTick = tracked.Frame.Tick;
        // In practice mode without cooldowns, only the state shows that another form of the skill was cast in its
        // place.
        bool hasBegun = tracked.GetAbility(button).State != AbilityState.Ready
            || !tracked.GetAbility(button).TimeControl.Enabled;
        bool hasWalkedOn = button != RecoveryButton && tracked.Input.Direction != 0
            && tracked.Frame.Tick - requestTick >= MaxWaitTicks;
        bool isSettled = !tracked.StaysAlive || tracked.IsHeld || !HasLearnt(tracked, button) || hasBegun || hasWalkedOn
            || pendingTick > 0 && !tracked.IsBusy && tracked.HasNoTarget(button);
        if (isSettled) pendingTick = 0;
        if (pendingTick == 0 || tracked.FreeTicks <= MaxDelayTicks
            || tracked.Frame.Tick - pendingTick <= MaxDelayTicks) return false;
        if (tracked.HadNoTarget(button, pendingTick)) pendingTick = 0;
        return pendingTick > 0;
    }
}
