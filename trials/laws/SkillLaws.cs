using Velmora.Sim;
using static Velmora.Trials.Cat;

namespace Velmora.Trials;

static class SkillLaws
{
    /// <summary>How many ticks the rules may take for what could be done at once.</summary>
    const int AtOnce = 3;

    /// <summary>Whoever walks on doesn't wait longer for a skill.</summary>
    const int Patience = MatchPlan.TickRate / 2;

    public static readonly Law[] All =
    [
        new("a skill that has taken effect cools down, however it ends", static cat => OfSkills(button =>
        {
            ref int ready = ref cat.Number(button);        // since when it could be cast again though it owes its cooldown; 0: it owes none
            ref readonly var skill = ref cat.Can(button);
            bool hasActed = !skill.CurrentProjectile.IsNone && skill.CurrentProjectile != cat.Could(button).CurrentProjectile;
            bool goesOn = skill.AnimationPlayTime > 0 && skill.CompositeAnimation.State != CompositeAnimationState.End;
            if (!skill.TimeControl.Enabled || cat.Now.IsCooling || cat.IsLesson) ready = 0;
            else if (hasActed || ready > 0 && skill.State == AbilityState.Ready && !goesOn) ready++;
            return ready > AtOnce ? $"skill {button} is ready again, and has not cooled down at all" : null;
        })),

        new("a skill that was pressed comes as soon as nothing holds the hero", static cat => OfSkills(button =>
            WaitsInVain(cat, button, ref cat.Number(button), cat.Input.skillId == button && IsHis(cat, button))
                ? $"skill {button} was ready when it was pressed, and doesn't come" : null)),

        new("the heal button heals", static cat =>
            WaitsInVain(cat, Heal, ref cat.Number(), cat.Command is OptionSkillCommand { Recovery: true, BackToCity: false })
                ? "it was ready when it was pressed, and nothing comes" : null),

        new("who attacks strikes", static cat =>
            cat.For(cat.FreeFor > 0 && cat.Input.Direction == 0 && cat.Frame.Get<Abilities>(cat.Entity).IsAutoAttack) == 2 * MatchPlan.TickRate
                ? "for 2 s his attack has been on, and he stands there" : null),

        new("nobody waits longer for a skill than it says", static cat => OfSkills(button =>
            cat.Can(button).TimeControl is var timer && timer.Time > timer.GetCd(0)
                ? $"skill {button} takes {timer.Time.ToDouble():0.0} s, not {timer.GetCd(1).ToDouble():0.0}" : null)),

        new("nobody knows more steps of skills than he has levels", static cat =>
            cat.Now.InputInfo is var skills && skills.Skill1Level + skills.Skill2Level + skills.Skill3Level > cat.Now.Level + 1
                ? $"at level {cat.Now.Level + 1} he has {skills.Skill1Level}, {skills.Skill2Level} and {skills.Skill3Level}" : null),
    ];

    static string? OfSkills(Func<int, string?> look)
    {
        for (int button = 1; button <= Skills; button++)
            if (look(button) is { } found) return found;
        return null;
    }

    static bool IsKnown(Cat cat, int button) => button == Heal || cat.Now.InputInfo.LevelOf(AbilityType.Attack + button) > 0;

    /// <summary>He has learnt it, and no other form stands in for it.</summary>
    static bool IsHis(Cat cat, int button) => cat.Was.InputInfo.LevelOf(AbilityType.Attack + button) > 0 && !cat.Could(button).IsStrengthen
        && !cat.Was.IsSecondForm;

    /// <summary>He has pressed a button when what is behind it was ready, nothing holds him any more, and still it doesn't begin.</summary>
    /// <param name="pressed">the tick in which he did, or was still at the one before; 0: he waits for nothing</param>
    static bool WaitsInVain(Cat cat, int button, ref int pressed, bool isPressed)
    {
        ref int asked = ref cat.Number(button);            // in any case the tick in which he did: who walks on is patient from then on
        if (isPressed && cat.Could(button) is { State: AbilityState.Ready, TimeControl.Enabled: true }) pressed = asked = cat.Frame.Tick;
        if (pressed > 0 && cat.Can(button).AnimationPlayTime > 0) pressed = cat.Frame.Tick;       // he is still at it
        // Or his other form's has come in its place: in practice nothing else shows it.
        bool hasBegun = cat.Can(button).State != AbilityState.Ready || !cat.Can(button).TimeControl.Enabled;
        bool hasWalkedOn = button != Heal && cat.Input.Direction != 0 && cat.Frame.Tick - asked >= Patience;
        if (!cat.Lives || cat.IsHeld || !IsKnown(cat, button) || hasBegun || hasWalkedOn || pressed > 0 && !cat.IsBusy && cat.FindsNobody(button)) pressed = 0;
        if (pressed == 0 || cat.FreeFor <= AtOnce || cat.Frame.Tick - pressed <= AtOnce) return false;
        if (cat.FoundNobody(button, pressed)) pressed = 0;
        return pressed > 0;
    }
}
