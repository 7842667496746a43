using Velmora.Sim;
using static Velmora.Trials.Cat;

namespace Velmora.Trials;

static class SkillLaws
{
    /// <summary>Ticks that the rules may take for something that is possible at once.</summary>
    const int AtOnce = 3;

    /// <summary>Ticks after which a hero who keeps walking no longer waits for a requested skill.</summary>
    const int Patience = MatchPlan.TickRate / 2;

    public static readonly Law[] All =
    [
        new("a skill that has taken effect always cools down", static cat => OfSkills(button =>
        {
            // 0: no cooldown is due. Otherwise it grows in each tick in which the skill is ready without having cooled down.
            ref int ready = ref cat.Number(button);
            ref readonly var skill = ref cat.Can(button);
            bool hasActed = !skill.CurrentProjectile.IsNone && skill.CurrentProjectile != cat.Could(button).CurrentProjectile;
            bool goesOn = skill.AnimationPlayTime > 0 && skill.CompositeAnimation.State != CompositeAnimationState.End;
            if (!skill.TimeControl.Enabled || cat.Now.IsCooling || cat.IsLesson) ready = 0;
            else if (hasActed || ready > 0 && skill.State == AbilityState.Ready && !goesOn) ready++;
            return ready > AtOnce ? $"skill {button} is ready again without having cooled down" : null;
        })),

        new("a requested skill is cast as soon as nothing holds the hero", static cat => OfSkills(button =>
            IsIgnored(cat, button, ref cat.Number(button), cat.Input.skillId == button && IsHis(cat, button))
                ? $"skill {button} was ready when it was requested, but isn't cast" : null)),

        new("the recovery button works", static cat =>
            IsIgnored(cat, Heal, ref cat.Number(), cat.Command is OptionSkillCommand { Recovery: true, BackToCity: false })
                ? "recovery was ready when it was requested, but isn't cast" : null),

        new("a hero doesn't stand idle while its attack is on", static cat =>
            cat.For(cat.FreeFor > 0 && cat.Input.Direction == 0 && cat.Frame.Get<Abilities>(cat.Entity).IsAutoAttack) == 2 * MatchPlan.TickRate
                ? "has stood idle for 2 s with the attack on" : null),

        new("a cooldown isn't longer than the skill states", static cat => OfSkills(button =>
            cat.Can(button).TimeControl is var timer && timer.Time > timer.GetCd(0)
                ? $"skill {button} cools down for {timer.Time.ToDouble():0.0} s, not {timer.GetCd(1).ToDouble():0.0}" : null)),

        new("a hero doesn't have more skill levels than levels", static cat =>
            cat.Now.InputInfo is var skills && skills.Skill1Level + skills.Skill2Level + skills.Skill3Level > cat.Now.Level + 1
                ? $"at level {cat.Now.Level + 1} the skills have levels {skills.Skill1Level}, {skills.Skill2Level} and {skills.Skill3Level}" : null),
    ];

    static string? OfSkills(Func<int, string?> look)
    {
        for (int button = 1; button <= Skills; button++)
            if (look(button) is { } found) return found;
        return null;
    }

    static bool IsKnown(Cat cat, int button) => button == Heal || cat.Now.InputInfo.LevelOf(AbilityType.Attack + button) > 0;

    /// <summary>Whether the hero has learnt the skill, and no other form replaces it.</summary>
    static bool IsHis(Cat cat, int button) => cat.Was.InputInfo.LevelOf(AbilityType.Attack + button) > 0 && !cat.Could(button).IsStrengthen
        && !cat.Was.IsSecondForm;

    /// <summary>Whether an ability was ready when it was requested, and still doesn't start although nothing holds the hero any more.</summary>
    /// <param name="pressed">tick of the request, or the last tick in which the previous cast was still running; 0: nothing is pending</param>
    static bool IsIgnored(Cat cat, int button, ref int pressed, bool isPressed)
    {
        ref int asked = ref cat.Number(button);   // tick of the request itself, from which Patience counts
        if (isPressed && cat.Could(button) is { State: AbilityState.Ready, TimeControl.Enabled: true }) pressed = asked = cat.Frame.Tick;
        if (pressed > 0 && cat.Can(button).AnimationPlayTime > 0) pressed = cat.Frame.Tick;   // the previous cast is still running
        // In practice mode without cooldowns, only the state shows that another form of the skill was cast in its place.
        bool hasBegun = cat.Can(button).State != AbilityState.Ready || !cat.Can(button).TimeControl.Enabled;
        bool hasWalkedOn = button != Heal && cat.Input.Direction != 0 && cat.Frame.Tick - asked >= Patience;
        if (!cat.Lives || cat.IsHeld || !IsKnown(cat, button) || hasBegun || hasWalkedOn || pressed > 0 && !cat.IsBusy && cat.FindsNobody(button)) pressed = 0;
        if (pressed == 0 || cat.FreeFor <= AtOnce || cat.Frame.Tick - pressed <= AtOnce) return false;
        if (cat.FoundNobody(button, pressed)) pressed = 0;
        return pressed > 0;
    }
}
