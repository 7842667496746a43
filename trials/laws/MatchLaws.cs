/*
 * Supplies the laws that look at players, votes, kills and gold, which LawsCommand joins with
 * those of the other law classes. After a tick, MatchObserver.FindViolations hands each law a
 * tracked hero that isn't new, and gets null if the law holds or else the words that describe the
 * breach. The laws compare the hero's state with that before the tick, and with the events that
 * the observer collected during it. What has to be remembered for longer is kept in the counters
 * of the tracked hero.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Laws about players, votes, kills and gold.</summary>
static class MatchLaws
{
    /// <summary>
    /// The replay law answers only for the first hero in the list, in one tick out of
    /// ReplayInterval, so that one replay serves the whole match instead of one for each hero.
    /// </summary>
    const int ToleranceTicks = 6, ReplayInterval = 20 * MatchPlan.TickRate;

    /// <summary>
    /// LawsCommand plays matches in parallel with this one array, so a law must not keep state of
    /// its own; the lambdas are static and capture nothing. A law is still evaluated after its
    /// first report, which keeps its counters up to date.
    /// </summary>
    public static readonly Law[] All =
    [
        new("no errors are logged", static tracked => tracked.Observer.HasFailed ? "see the errors above" : null),

        new("replaying a match gives the same result", static tracked =>
            tracked.Frame.Tick % ReplayInterval == 0 && tracked == tracked.Observer.Heroes[0]
                ? tracked.Observer.FindReplayDifference() : null),

        new("every player has their own hero in their own team", static tracked =>
        {
            if (tracked.Frame.GetPlayerData(tracked.Slot) is not { } player) return null;
            if (player.TeamID != tracked.Data.TeamID)
                return $"{player.Nickname} belongs to team {player.TeamID} and plays for team {tracked.Data.TeamID}";
            // The slot has a player of the right team here, so a missing tracked.Player leaves
            // only the hero's own PlayerData to tell whose hero it is.
            if (tracked.Player != null) return null;
            return $"{player.Nickname} plays the hero of {tracked.Frame.Get<PlayerData>(tracked.Entity).Nickname}";
        }),

        new("practice settings apply to every hero that the player chooses", static tracked =>
        {
            // Null until the player sends a practice command. Only switches that are on are
            // checked: a hero that is invincible with the switch off passes.
            if (tracked.Observer.PracticeSettings[tracked.Slot] is not { } switches) return null;
            if (switches.IsInvincible && !tracked.Data.IsInvincible) return "can take damage";
            return switches.IsCooling && !tracked.Data.IsCooling ? "skills have cooldowns" : null;
        }),

        new("a player's settings apply to every hero that they get", static tracked =>
        {
            var (mode, fixes) = tracked.Observer.Settings[tracked.Slot];
            ref var abilities = ref tracked.Frame.Get<Abilities>(tracked.Entity);
            if (mode != 0 && abilities.AutoAttackMode != mode)
                return $"attacks in mode {abilities.AutoAttackMode} instead of {mode}";
            // 0 means never changed and is let through below; 1 asks for a fixed lock, any other
            // value for none. With 2, a hero whose lock is fixed breaks the law.
            bool keepsTarget = fixes == 1;
            return fixes != 0 && abilities.IsAttackLockFixed != keepsTarget ? "the setting for locked targets is lost"
                : null;
        }),

        new("each answer to a surrender vote is reported once", static tracked =>
        {
            // A reference, so the sum outlasts the tick: one report now and another three ticks
            // later make 2. It returns to 0 when the team's vote ends, so that the next vote
            // starts afresh.
            ref int voteCount = ref tracked.GetCounter();
            voteCount = IsVoting(tracked)
                ? voteCount + tracked.Observer.Votes.Count(vote => vote.Owner == tracked.Entity)
                : 0;
            return voteCount > 1 ? $"reported {voteCount} times" : null;
        }),

        new("a kill is only reported if the hero dies", static tracked =>
            tracked.Observer.Kills.Exists(kill => kill.Target == tracked.Entity) && !tracked.HasJustDied
                ? "is alive" : null),

        new("a death is reported as one kill at most", static tracked =>
            tracked.Observer.Kills.FindAll(kill => kill.Target == tracked.Entity) is { Count: > 1 } kills
                ? $"{kills.Count} kills are reported" : null),

        new("the death of a hero hit by enemies counts as a kill", static tracked =>
            tracked.HasJustDied && HasRecentAttacker(tracked) && !tracked.Observer.Kills.Exists(kill =>
                kill.Target == tracked.Entity) ? "nobody gets the kill" : null),

        new("all heroes who have helped to kill a hero get gold for it", static tracked =>
        {
            if (!tracked.HasJustDied) return null;
            // Both the victim and the helper must match, because payments for other kills can fall
            // in the same tick. The first helper without a payment ends the search.
            foreach (ref var hit in tracked.Frame.Open(tracked.Data.AttackedHeroInfos))
                if (IsRecent(tracked, hit) && hit.AttackedHero is var hero
                    && !tracked.Observer.Payments.Exists(payment => payment.Target == tracked.Entity
                        && payment.Owner == hero))
                    return $"the hero in slot {tracked.Frame.Get<PlayerData>(hero).Player.Slot} gets nothing";
            return null;
        }),

        new("dead heroes respawn on time", static tracked =>
        {
            ref int respawnTick = ref tracked.GetCounter();
            // The due tick is fixed at the moment of death, since the cooldown may change
            // afterwards. While it is 0, no death has been seen and the law stays silent.
            if (tracked.HasJustDied)
                respawnTick = tracked.Frame.Tick + (int)(tracked.Data.Cooldown * MatchPlan.TickRate);
            return tracked.StaysDead && respawnTick > 0 && tracked.Frame.Tick > respawnTick + ToleranceTicks
                ? $"still dead {(tracked.Frame.Tick - respawnTick) / (double)MatchPlan.TickRate:0.0} s later" : null;
        }),

        new("bots control the heroes of absent players, and no others", static tracked =>
        {
            bool isAway = tracked.Observer.IsAway(tracked.Slot);
            bool hasBot = tracked.Frame.Get<PlayerData>(tracked.Entity).AITakeover;
            bool isWrong = tracked.Player != null && hasBot != isAway;
            // Equality gives an answer only when the count reaches 6, so a shorter mismatch during
            // a handover passes. The count is also told of the ticks in which nothing is wrong.
            if (tracked.CountTicks(isWrong) != ToleranceTicks) return null;
            return isAway ? "no bot plays for the absent player" : "a bot plays although the player is present";
        }),

        new("kills and deaths add up", static tracked =>
        {
            int team = tracked.Data.TeamID, kills = 0, deaths = 0;
            if (team is not (0 or 1) || tracked.Frame.Config.Playground) return null;
            foreach (var other in tracked.Observer.Heroes)
                if (other.Data.TeamID == team) kills += other.Score.HeroKills;
                else deaths += other.Score.Deaths;
            int teamKills = tracked.Frame.Global.TeamScores[team].HeroKills;
            // The comparison binds tighter than the inequality: dying and a rise in the death
            // count must come in the same tick, or not at all.
            if (tracked.HasJustDied != tracked.Score.Deaths > tracked.PreviousScore.Deaths)
                return $"{tracked.Score.Deaths} deaths after {tracked.PreviousScore.Deaths}";
            // Kills of heroes ≤ kills of the team ≤ deaths of enemies: 7, 8 and 9 pass, as a kill
            // may belong to no hero and a death to no killer, but 7, 10 and 9 fail.
            return kills > teamKills || teamKills > deaths
                ? $"the team has {teamKills} kills, its heroes {kills}, and the enemies {deaths} deaths" : null;
        }),

        new("a hero only gets gold that is reported, or regular income", static tracked =>
        {
            Fp earned = tracked.Data.TotalCoins - tracked.PreviousData.TotalCoins;
            foreach (var payment in tracked.Observer.Payments)
                if (payment.Owner == tracked.Entity) earned -= payment.Amount;
            // What remains after the reported payments must be one of these amounts. A rise of 45
            // with a payment of 40 leaves 5 and passes; a rise of 60 leaves 20 and fails. A
            // payment reported but not received leaves a negative rest, which fails too.
            bool isIncome = earned == 0 || earned == 5 || earned == 10;         // per second
            return isIncome ? null : $"{earned.ToDouble():0} gold come from nowhere";
        }),

        new("equipment is worth its price when bought, and no more when sold", static tracked =>
        {
            if (tracked.Command is PracticeSettingCommand || tracked.IsTutorial) return null;
            Fp earned = tracked.Data.TotalCoins - tracked.PreviousData.TotalCoins;
            // Gold earned in the same tick is taken out, so that only trading remains. If worth
            // rises by 5 and 5 were earned, the gain is 0. A loss is accepted unless the hero has
            // just bought something, because selling may pay less than the price.
            Fp gain = tracked.Worth - tracked.PreviousWorth - earned;
            if (gain > 0) return $"the hero's worth rises by {gain.ToDouble():0}";
            bool hasBought = tracked.Command is ShopCommand { PurchaseEquipment: true };
            return gain < 0 && hasBought ? $"the hero's worth falls by {-gain.ToDouble():0}" : null;
        }),

        new("no skill object stays on a hero after its owner has left the match", static tracked =>
            tracked.CountTicks(tracked.Observer.OrphanedObjects.ContainsKey(tracked.Entity)) == 10 * MatchPlan.TickRate
                ? $"{PrototypeOf(tracked.Frame, tracked.Observer.OrphanedObjects[tracked.Entity])} "
                    + "has been there for 10 s"
                : null),
    ];

    static EntityPrototype? PrototypeOf(Frame frame, EntityRef entity) =>
        frame.Assets.Find(frame.Get<View>(entity).Prototype);

    /// <summary>
    /// Looks only at the vote of the hero's own team, so a vote of the enemies doesn't keep the
    /// counter running.
    /// </summary>
    static bool IsVoting(TrackedHero tracked) => tracked.Frame.Global.Vote(tracked.Data.TeamID).IsSurrender;

    /// <summary>Whether an enemy hero has hit this hero in the last ten seconds.</summary>
    static bool HasRecentAttacker(TrackedHero tracked)
    {
        foreach (ref var hit in tracked.Frame.Open(tracked.Data.AttackedHeroInfos))
            if (IsRecent(tracked, hit)) return true;
        return false;
    }

    /// <summary>
    /// The limit lies just inside ten seconds, so that a hit on the very edge isn't held against
    /// the game: at 30 ticks per second, the oldest that counts is 298 ticks old. The attacker must
    /// still exist, as the gold law reads its PlayerData.
    /// </summary>
    static bool IsRecent(TrackedHero tracked, in AttackedHeroInfo hit) =>
        tracked.Frame.Tick - hit.AttackedFrame < 10 * MatchPlan.TickRate - 1 && tracked.Frame.Exists(hit.AttackedHero);
}
