using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

static class MatchLaws
{
    const int AMoment = 6, NowAndThen = 20 * MatchPlan.TickRate;

    public static readonly Law[] All =
    [
        new("no errors are logged", static cat => cat.Witness.HasFailed ? "see the errors above" : null),

        new("replaying a match gives the same result", static cat =>
            cat.Frame.Tick % NowAndThen == 0 && cat == cat.Witness.Cats[0] ? cat.Witness.DiffersAgain() : null),

        new("every player has their own hero in their own team", static cat =>
            cat.Frame.GetPlayerData(cat.Slot) is not { } player ? null
            : player.TeamID != cat.Now.TeamID ? $"{player.Nickname} belongs to team {player.TeamID} and plays for team {cat.Now.TeamID}"
            : cat.Player == null ? $"{player.Nickname} plays the hero of {cat.Frame.Get<PlayerData>(cat.Entity).Nickname}" : null),

        new("practice settings apply to every hero that the player chooses", static cat =>
            cat.Witness.Switches[cat.Slot] is not { } switches ? null
            : switches.IsInvincible && !cat.Now.IsInvincible ? "can take damage"
            : switches.IsCooling && !cat.Now.IsCooling ? "skills have cooldowns" : null),

        new("a player's settings apply to every hero that they get", static cat =>
        {
            var (mode, fixes) = cat.Witness.Settings[cat.Slot];
            ref var abilities = ref cat.Frame.Get<Abilities>(cat.Entity);
            return mode != 0 && abilities.AutoAttackMode != mode ? $"attacks in mode {abilities.AutoAttackMode} instead of {mode}"
                : fixes != 0 && abilities.IsAttackLockFixed != (fixes == 1) ? "the setting for locked targets is lost" : null;
        }),

        new("each answer to a surrender vote is reported once", static cat =>
        {
            ref int answers = ref cat.Number();
            answers = IsVoting(cat) ? answers + cat.Witness.Votes.Count(vote => vote.Owner == cat.Entity) : 0;
            return answers > 1 ? $"reported {answers} times" : null;
        }),

        new("a kill is only reported if the hero dies", static cat =>
            cat.Witness.Kills.Exists(kill => kill.Target == cat.Entity) && !cat.Falls ? "is alive" : null),

        new("a death is reported as one kill at most", static cat =>
            cat.Witness.Kills.FindAll(kill => kill.Target == cat.Entity) is { Count: > 1 } kills ? $"{kills.Count} kills are reported" : null),

        new("the death of a hero hit by enemies counts as a kill", static cat =>
            cat.Falls && HasFoe(cat) && !cat.Witness.Kills.Exists(kill => kill.Target == cat.Entity) ? "nobody gets the kill" : null),

        new("all heroes who have helped to kill a hero get gold for it", static cat =>
        {
            if (!cat.Falls) return null;
            foreach (ref var hit in cat.Frame.Open(cat.Now.AttackedHeroInfos))
                if (IsFresh(cat, hit) && hit.AttackedHero is var hero
                    && !cat.Witness.Payments.Exists(payment => payment.Target == cat.Entity && payment.Owner == hero))
                    return $"the hero in slot {cat.Frame.Get<PlayerData>(hero).Player.Slot} gets nothing";
            return null;
        }),

        new("dead heroes respawn on time", static cat =>
        {
            ref int back = ref cat.Number();
            if (cat.Falls) back = cat.Frame.Tick + (int)(cat.Now.Cooldown * MatchPlan.TickRate);
            return cat.StaysDead && back > 0 && cat.Frame.Tick > back + AMoment
                ? $"still dead {(cat.Frame.Tick - back) / (double)MatchPlan.TickRate:0.0} s later" : null;
        }),

        new("bots control the heroes of absent players, and no others", static cat =>
            cat.For(cat.Player != null && cat.Frame.Get<PlayerData>(cat.Entity).AITakeover != cat.Witness.IsAway(cat.Slot)) == AMoment
                ? cat.Witness.IsAway(cat.Slot) ? "no bot plays for the absent player" : "a bot plays although the player is present" : null),

        new("kills and deaths add up", static cat =>
        {
            int own = cat.Now.TeamID, kills = 0, deaths = 0;
            if (own is not (0 or 1) || cat.Frame.Config.Playground) return null;
            foreach (var other in cat.Witness.Cats)
                if (other.Now.TeamID == own) kills += other.Score.HeroKills;
                else deaths += other.Score.Deaths;
            int ofTeam = cat.Frame.Global.TeamScores[own].HeroKills;
            if (cat.Falls != cat.Score.Deaths > cat.WasScore.Deaths) return $"{cat.Score.Deaths} deaths after {cat.WasScore.Deaths}";
            return kills > ofTeam || ofTeam > deaths ? $"the team has {ofTeam} kills, its heroes {kills}, and the enemies {deaths} deaths" : null;
        }),

        new("a hero only gets gold that is reported, or regular income", static cat =>
        {
            Fp got = cat.Now.TotalCoins - cat.Was.TotalCoins;
            foreach (var payment in cat.Witness.Payments)
                if (payment.Owner == cat.Entity) got -= payment.Amount;
            return got != 0 && got != 5 && got != 10 ? $"{got.ToDouble():0} gold come from nowhere" : null;
        }),

        new("equipment is worth its price when bought, and no more when sold", static cat =>
        {
            var gain = cat.Worth - cat.WasWorth - (cat.Now.TotalCoins - cat.Was.TotalCoins);
            return cat.Command is PracticeSettingCommand || cat.IsLesson ? null
                : gain > 0 ? $"the hero's worth rises by {gain.ToDouble():0}" : gain < 0 && cat.Command is ShopCommand { PurchaseEquipment: true }
                    ? $"the hero's worth falls by {-gain.ToDouble():0}" : null;
        }),

        new("no skill object stays on a hero after its owner has left the match", static cat =>
            cat.For(cat.Witness.Orphaned.ContainsKey(cat.Entity)) == 10 * MatchPlan.TickRate
                ? $"{cat.Frame.Assets.Find(cat.Frame.Get<View>(cat.Witness.Orphaned[cat.Entity]).Prototype)} has been there for 10 s" : null),
    ];

    static bool IsVoting(Cat cat) => cat.Frame.Global.Vote(cat.Now.TeamID).IsSurrender;

    /// <summary>Whether an enemy hero has hit this one in the last ten seconds.</summary>
    static bool HasFoe(Cat cat)
    {
        foreach (ref var hit in cat.Frame.Open(cat.Now.AttackedHeroInfos))
            if (IsFresh(cat, hit)) return true;
        return false;
    }

    static bool IsFresh(Cat cat, in AttackedHeroInfo hit) =>
        cat.Frame.Tick - hit.AttackedFrame < 10 * MatchPlan.TickRate - 1 && cat.Frame.Exists(hit.AttackedHero);
}
