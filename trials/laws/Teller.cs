/*
 * Tells the course of a match as lines of text, from the values that each cat has before and after
 * a tick. Begin adds one line per cat with its level, health and equipment, and GoOn adds the
 * events of the current tick, timed relative to a given end. GoOn has to run once for each tick,
 * because News sees only the difference from the previous one. The caller owns the list, and both
 * methods only append to it.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Describes in plain text what heroes do and what happens to them.</summary>
static class Teller
{
    public static void Begin(Witness witness, List<string> story)
    {
        foreach (var cat in witness.Cats)
        {
            var (unit, skills) = (cat.Now, cat.Now.InputInfo);
            var pieces = new List<int>();
            // Places that hold nothing are marked with Inventory.Empty and must not be listed as
            // equipment.
            foreach (ref var item in cat.Frame.Open(cat.Frame.Get<Inventory>(cat.Entity).Items))
                if (item.Index != Inventory.Empty) pieces.Add(item.Index);
            // The stored level counts from 0 and is raised by one for the reader; the skill levels
            // are printed unchanged.
            story.Add($"{cat.Name} of team {unit.TeamID}, level {unit.Level + 1}, skills {skills.Skill1Level} {skills.Skill2Level} {skills.Skill3Level}, "
                + $"health {unit.BaseStats.Health.Value.ToDouble():0} of {unit.BaseStats.Health.MaxValue.ToDouble():0}"
                + (pieces.Count > 0 ? $", equipment {string.Join(' ', pieces)}" : "")
                + $"{(cat.Frame.Get<PlayerData>(cat.Entity).AITakeover ? ", a bot" : "")}");
        }
    }

    /// <param name="end">tick in which the law was broken, from which times are counted</param>
    public static void GoOn(Witness witness, List<string> story, int end)
    {
        // News runs while string.Join reads it, and a cat without news adds no line. The time is
        // negative before the end tick: a tick that lies half of TickRate earlier is shown as
        // -0.50, padded to seven characters so that the names line up.
        foreach (var cat in witness.Cats)
            if (string.Join(", ", News(cat)) is { Length: > 0 } news)
                story.Add($"{(witness.Frame.Tick - end) / (double)MatchPlan.TickRate,7:0.00} s  {cat.Name} {news}");
    }

    /// <summary>
    /// Yields the pieces in the order in which they appear in the line: what the player does first,
    /// then what happens to the cat.
    /// </summary>
    static IEnumerable<string> News(Cat cat)
    {
        // Stops after this one piece, so that a new cat isn't compared with a past that it doesn't
        // have.
        if (cat.IsNew)
        {
            yield return "appears";
            yield break;
        }
        var (was, now) = (cat.Was, cat.Now);
        // The comparison with the previous input turns a held button into a single event. Values
        // above 4 are ignored.
        if (cat.Input.skillId is > 0 and <= 4 and var button && button != cat.WasInput.skillId)
            yield return button == 4 ? "presses attack" : $"presses skill {button}";
        if (cat.Command != null) yield return Describe(cat.Command);
        // A skill counts as cast when its projectile is set and isn't the one from the tick
        // before, so a lasting projectile isn't told again.
        for (int skill = 1; skill <= Cat.Skills; skill++)
            if (cat.Can(skill).CurrentProjectile is { IsNone: false } item && item != cat.Could(skill).CurrentProjectile)
                yield return $"has cast skill {skill}";
        if (was.PlayerState != now.PlayerState)
            yield return now.PlayerState == PlayerState.Normal
                ? $"is no longer {was.PlayerState}" : $"is {now.PlayerState} for {now.StateTime.ToDouble():0.00} s";
        if (was.IsSecondForm != now.IsSecondForm) yield return now.IsSecondForm ? "changes to the second form" : "changes back";
        if (was.IsInvincible != now.IsInvincible) yield return now.IsInvincible ? "is invincible" : "is no longer invincible";
        // The var patterns always match and only name the two counts; the last comparison decides.
        // Gaining two marks at once still gives one piece of news.
        if (Marks(cat.Witness.WasLent, cat) is var had && Marks(cat.Witness.Lent, cat) is var has && has != had)
            yield return has > had ? "is marked" : "loses a mark";
        if (was.BaseStats.Shield.Value != now.BaseStats.Shield.Value)
            yield return $"has a shield of {now.BaseStats.Shield.Value.ToDouble():0} instead of {was.BaseStats.Shield.Value.ToDouble():0}";
        // Multiplying the change by 20 sets the limit at 5 % of the maximum without a division: of
        // 2000 health, a change of 100 is told and one of 99 isn't.
        if (FpMath.Abs(cat.Lost) * 20 >= now.BaseStats.Health.MaxValue)
            yield return $"{(cat.Lost > 0 ? "loses" : "gains")} {FpMath.Abs(cat.Lost).ToDouble():0} health";
        if (was.Level != now.Level) yield return $"reaches level {now.Level + 1}";
        if (cat.Falls) yield return "dies";
        if (cat.Returns) yield return "respawns";
    }

    static int Marks(List<Loan> loans, Cat cat) => loans.Count(loan => loan.To == cat.Entity && loan.IsMark);

    /// <summary>
    /// Arms are tried from top to bottom, so the general ones must stay below the specific ones:
    /// moved up, the arm for learning a skill would also take recovery and recall. In a vote,
    /// IsSurrender is checked before IsAgree, and a vote with neither is a refusal. A command
    /// without an arm of its own is told by its type name.
    /// </summary>
    static string Describe(IWire command) => command switch
    {
        OptionSkillCommand { Recovery: true } => "presses recovery",
        OptionSkillCommand { BackToCity: true } => "starts a recall",
        OptionSkillCommand { LevelUpSkillId: var skill } => $"learns skill {skill}",
        ShopCommand { PurchaseEquipment: true, CommodityIndex: var piece } => $"buys {piece}",
        ShopCommand { EquipmentIndex: var place } => $"sells the equipment in slot {place + 1}",
        PracticeSettingCommand practice =>
            "changes practice settings: " + string.Join(' ',
                typeof(PracticeSettingCommand).GetFields().Where(field => field.GetValue(practice) is true).Select(static field => field.Name)),
        SurrenderCommand vote => vote.IsSurrender ? "asks to surrender" : vote.IsAgree ? "agrees to surrender" : "refuses to surrender",
        _ => $"sends a {command.GetType().Name}",
    };
}
