using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

static class MatchLaws
{
    const int AMoment = 6, NowAndThen = 20 * MatchPlan.TickRate;

    public static readonly Law[] All =
    [
        new("no rule fails", static cat => cat.Witness.HasFailed ? "see the errors above" : null),

        new("what is played again comes out the same", static cat =>
            cat.Frame.Tick % NowAndThen == 0 && cat == cat.Witness.Cats[0] ? cat.Witness.DiffersAgain() : null),

        new("everybody in a seat has a hero of his own on his own side", static cat =>
            cat.Frame.GetPlayerData(cat.Slot) is not { } player ? null
            : player.TeamID != cat.Now.TeamID ? $"{player.Nickname} belongs to team {player.TeamID} and plays for team {cat.Now.TeamID}"
            : cat.Player == null ? $"{player.Nickname} plays the hero of {cat.Frame.Get<PlayerData>(cat.Entity).Nickname}" : null),

        new("a switch of practice holds for whoever is played", static cat =>
            cat.Witness.Switches[cat.Slot] is not { } switches ? null
            : switches.IsInvincible && !cat.Now.IsInvincible ? "he can be hurt"
            : switches.IsCooling && !cat.Now.IsCooling ? "his skills cool down" : null),

        new("what a player has set holds for every hero that he gets", static cat =>
        {
            var (mode, fixes) = cat.Witness.Settings[cat.Slot];
            ref var abilities = ref cat.Frame.Get<Abilities>(cat.Entity);
            return mode != 0 && abilities.AutoAttackMode != mode ? $"he strikes by {abilities.AutoAttackMode}, and not by {mode}"
                : fixes != 0 && abilities.IsAttackLockFixed != (fixes == 1) ? "he has another way to keep his target" : null;
        }),

        new("each answer to a vote is told once", static cat =>
        {
            ref int answers = ref cat.Number();
            answers = IsVoting(cat) ? answers + cat.Witness.Votes.Count(vote => vote.Owner == cat.Entity) : 0;
            return answers > 1 ? $"this is the {answers}. time" : null;
        }),

        new("who is told to be felled is", static cat => cat.Witness.Kills.Exists(kill => kill.Target == cat.Entity) && !cat.Falls ? "he lives" : null),

        new("a death is one kill at most", static cat =>
            cat.Witness.Kills.FindAll(kill => kill.Target == cat.Entity) is { Count: > 1 } kills ? $"{kills.Count} are told" : null),

        new("whom foes have struck down is somebody's kill", static cat =>
            cat.Falls && HasFoe(cat) && !cat.Witness.Kills.Exists(kill => kill.Target == cat.Entity) ? "nobody gets anything for him" : null),

        new("everybody who has struck a hero down gets something for him", static cat =>
        {
            if (!cat.Falls) return null;
            foreach (ref var hit in cat.Frame.Open(cat.Now.AttackedHeroInfos))
                if (IsFresh(cat, hit) && hit.AttackedHero is var hero
                    && !cat.Witness.Payments.Exists(payment => payment.Target == cat.Entity && payment.Owner == hero))
                    return $"the hero in slot {cat.Frame.Get<PlayerData>(hero).Player.Slot} gets nothing";
            return null;
        }),

        new("who has fallen comes back when he was told", static cat =>
        {
            ref int back = ref cat.Number();
            if (cat.Falls) back = cat.Frame.Tick + (int)(cat.Now.Cooldown * MatchPlan.TickRate);
            return cat.StaysDead && back > 0 && cat.Frame.Tick > back + AMoment
                ? $"{(cat.Frame.Tick - back) / (double)MatchPlan.TickRate:0.0} s later he isn't" : null;
        }),

        new("who is away is played for, and who is there plays himself", static cat =>
            cat.For(cat.Player != null && cat.Frame.Get<PlayerData>(cat.Entity).AITakeover != cat.Witness.IsAway(cat.Slot)) == AMoment
                ? cat.Witness.IsAway(cat.Slot) ? "nobody plays for him" : "a bot plays for somebody who is there" : null),

        new("kills and deaths add up", static cat =>
        {
            int own = cat.Now.TeamID, kills = 0, deaths = 0;
            if (own is not (0 or 1) || cat.Frame.Config.Playground) return null;
            foreach (var other in cat.Witness.Cats)
                if (other.Now.TeamID == own) kills += other.Score.HeroKills;
                else deaths += other.Score.Deaths;
            int ofTeam = cat.Frame.Global.TeamScores[own].HeroKills;
            if (cat.Falls != cat.Score.Deaths > cat.WasScore.Deaths) return $"he has {cat.Score.Deaths} deaths after {cat.WasScore.Deaths}";
            return kills > ofTeam || ofTeam > deaths ? $"his team has {ofTeam} kills, its heroes {kills}, and the foe {deaths} deaths" : null;
        }),

        new("gold that a hero gets is told, or his income", static cat =>
        {
            Fp got = cat.Now.TotalCoins - cat.Was.TotalCoins;
            foreach (var payment in cat.Witness.Payments)
                if (payment.Owner == cat.Entity) got -= payment.Amount;
            return got != 0 && got != 5 && got != 10 ? $"{got.ToDouble():0} come from nowhere" : null;
        }),

        new("what is bought is worth its price, and what is sold isn't worth more", static cat =>
        {
            var gain = cat.Worth - cat.WasWorth - (cat.Now.TotalCoins - cat.Was.TotalCoins);
            return cat.Command is PracticeSettingCommand || cat.IsLesson ? null
                : gain > 0 ? $"he is worth {gain.ToDouble():0} more" : gain < 0 && cat.Command is ShopCommand { PurchaseEquipment: true }
                    ? $"he is worth {-gain.ToDouble():0} less" : null;
        }),

        new("nothing lies on a hero whose sender has left the match", static cat =>
            cat.For(cat.Witness.Orphaned.ContainsKey(cat.Entity)) == 10 * MatchPlan.TickRate
                ? $"{cat.Frame.Assets.Find(cat.Frame.Get<View>(cat.Witness.Orphaned[cat.Entity]).Prototype)} has been there for 10 s" : null),
    ];

    static bool IsVoting(Cat cat) => cat.Frame.Global.Vote(cat.Now.TeamID).IsSurrender;

    /// <summary>A hero of the other side has hit him in the last ten seconds.</summary>
    static bool HasFoe(Cat cat)
    {
        foreach (ref var hit in cat.Frame.Open(cat.Now.AttackedHeroInfos))
            if (IsFresh(cat, hit)) return true;
        return false;
    }

    static bool IsFresh(Cat cat, in AttackedHeroInfo hit) =>
        cat.Frame.Tick - hit.AttackedFrame < 10 * MatchPlan.TickRate - 1 && cat.Frame.Exists(hit.AttackedHero);
}
