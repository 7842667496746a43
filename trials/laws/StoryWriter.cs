/*
 * Turns a replay into lines of text, by comparing each hero before and after a tick.
 * StoryMinimizer calls AddHeroes once before the first tick, for the situation at the start, and
 * then AddEvents after each tick that the observer has run. AddEvents joins what DescribeChanges
 * yields into at most one line per hero and tick. Nothing is remembered here between calls: the
 * previous values come from TrackedHero and the observer, so a skipped tick would lose its events.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Describes in plain text what heroes do and what happens to them.</summary>
static class StoryWriter
{
    public static void AddHeroes(MatchObserver observer, List<string> story)
    {
        foreach (var tracked in observer.Heroes)
        {
            var unit = tracked.Data;
            var skills = unit.InputInfo;
            var pieces = new List<int>();
            // Empty places are skipped, so the list shows which equipment the hero has, by index,
            // but not in which slot.
            foreach (ref var item in tracked.Frame.Open(tracked.Frame.Get<Inventory>(tracked.Entity).Items))
                if (item.Index != Inventory.Empty) pieces.Add(item.Index);
            // Levels are stored from 0, so a stored 4 is shown as level 5. Skill levels are shown
            // as stored, because 0 there means not learnt.
            story.Add($"{tracked.Name} of team {unit.TeamID}, level {unit.Level + 1}, "
                + $"skills {skills.Skill1Level} {skills.Skill2Level} {skills.Skill3Level}, "
                + $"health {unit.BaseStats.Health.Value.ToDouble():0} of {unit.BaseStats.Health.MaxValue.ToDouble():0}"
                + (pieces.Count > 0 ? $", equipment {string.Join(' ', pieces)}" : "")
                + (tracked.Frame.Get<PlayerData>(tracked.Entity).AITakeover ? ", a bot" : ""));
        }
    }

    /// <param name="violationTick">tick in which the law was broken, from which times are counted</param>
    public static void AddEvents(MatchObserver observer, List<string> story, int violationTick)
    {
        // A hero without changes gives an empty string, which fails the length pattern and adds no
        // line. Times before the violation are negative, and the cast to double keeps fractions of
        // a second. A replay that breaks the law sooner than the original match ends before 0.00.
        foreach (var tracked in observer.Heroes)
            if (string.Join(", ", DescribeChanges(tracked)) is { Length: > 0 } changes)
                story.Add($"{(observer.Frame.Tick - violationTick) / (double)MatchPlan.TickRate,7:0.00} s  "
                    + $"{tracked.Name} {changes}");
    }

    static IEnumerable<string> DescribeChanges(TrackedHero tracked)
    {
        // On its first update a hero has only default values as previous data, so comparing them
        // would report changes that never happened.
        if (tracked.IsNew)
        {
            yield return "appears";
            yield break;
        }
        var (previousData, currentData) = (tracked.PreviousData, tracked.Data);
        // Reports a button only when it differs from the one in the previous tick, so holding it
        // down gives one event. 0 means that no button is pressed.
        if (tracked.Input.skillId is > 0 and <= 4 and var button && button != tracked.PreviousInput.skillId)
            yield return button == 4 ? "presses attack" : $"presses skill {button}";
        if (tracked.Command != null) yield return Describe(tracked.Command);
        // A projectile that exists for many ticks is reported once, in the tick in which it
        // replaces none or another one.
        for (int skill = 1; skill <= TrackedHero.SkillCount; skill++)
            if (tracked.GetAbility(skill).CurrentProjectile is { IsNone: false } item
                && item != tracked.GetPreviousAbility(skill).CurrentProjectile)
                yield return $"has cast skill {skill}";
        // Only a change of state is reported. A stun that is renewed while the hero is still
        // stunned gives no event, and a change from stunned to airborne names just the new state.
        if (previousData.PlayerState != currentData.PlayerState)
            yield return currentData.PlayerState == PlayerState.Normal
                ? $"is no longer {previousData.PlayerState}"
                : $"is {currentData.PlayerState} for {currentData.StateTime.ToDouble():0.00} s";
        if (previousData.IsSecondForm != currentData.IsSecondForm)
            yield return currentData.IsSecondForm ? "changes to the second form" : "changes back";
        if (previousData.IsInvincible != currentData.IsInvincible)
            yield return currentData.IsInvincible ? "is invincible" : "is no longer invincible";
        // Only the number of marks is compared, so a mark that replaces another in the same tick
        // goes unnoticed.
        int previousMarkCount = CountMarks(tracked.Observer.PreviousAttachedEffects, tracked);
        int markCount = CountMarks(tracked.Observer.AttachedEffects, tracked);
        if (markCount != previousMarkCount) yield return markCount > previousMarkCount ? "is marked" : "loses a mark";
        if (previousData.BaseStats.Shield.Value != currentData.BaseStats.Shield.Value)
            yield return $"has a shield of {currentData.BaseStats.Shield.Value.ToDouble():0} "
                + $"instead of {previousData.BaseStats.Shield.Value.ToDouble():0}";
        // Leaves out changes below a twentieth of the maximum health, which would flood the story:
        // with a maximum of 1000, a loss of 50 is told and one of 49 isn't.
        if (FpMath.Abs(tracked.LostHealth) >= currentData.BaseStats.Health.MaxValue / 20)
        {
            string verb = tracked.LostHealth > 0 ? "loses" : "gains";
            yield return $"{verb} {FpMath.Abs(tracked.LostHealth).ToDouble():0} health";
        }
        if (previousData.Level != currentData.Level) yield return $"reaches level {currentData.Level + 1}";
        if (tracked.HasJustDied) yield return "dies";
        if (tracked.HasJustRespawned) yield return "respawns";
    }

    static int CountMarks(List<AttachedEffect> effects, TrackedHero tracked) =>
        effects.Count(effect => effect.Target == tracked.Entity && effect.IsMark);

    /// <summary>
    /// The order of the arms matters. A pattern with var accepts any value, so an option command
    /// that is neither recovery nor recall counts as learning a skill, and a shop command that buys
    /// nothing counts as a sale. Of the practice settings, only public fields that hold true are
    /// named; other values fail the test.
    /// </summary>
    static string Describe(INetworkMessage command) => command switch
    {
        OptionSkillCommand { Recovery: true } => "presses recovery",
        OptionSkillCommand { BackToCity: true } => "starts a recall",
        OptionSkillCommand { LevelUpSkillId: var skill } => $"learns skill {skill}",
        ShopCommand { PurchaseEquipment: true, CommodityIndex: var piece } => $"buys {piece}",
        ShopCommand { EquipmentIndex: var place } => $"sells the equipment in slot {place + 1}",
        PracticeSettingCommand practice =>
            "changes practice settings: " + string.Join(' ',
                typeof(PracticeSettingCommand).GetFields().Where(field => field.GetValue(practice) is true)
                    .Select(static field => field.Name)),
        SurrenderCommand { IsSurrender: true } => "asks to surrender",
        SurrenderCommand { IsAgree: true } => "agrees to surrender",
        SurrenderCommand => "refuses to surrender",
        _ => $"sends a {command.GetType().Name}",
    };
}
