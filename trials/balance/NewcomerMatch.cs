using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>A match of players against bots. Bots also fill the free seats beside the players.</summary>
/// <param name="Players">number of players, who are all in the same team</param>
/// <param name="PlayedMatches">number of matches that they have played before</param>
/// <param name="Level">level of the match</param>
/// <param name="IsFair">
/// whether the players are experienced but slow, instead of playing like <see cref="Newcomer"/>
/// </param>
readonly record struct NewcomerPlan(MatchModeType Mode, int Players, int PlayedMatches, int Level, bool IsFair);

/// <summary>Result of a match of new players.</summary>
readonly record struct NewcomerMatch(NewcomerPlan Plan, bool IsWon, double Minutes, int Kills, int Deaths,
    int TeamKills, int OpponentKills, int Coins, OpponentWatch[] Opponents)
{
    const int MaxMinutes = 45, Seats = 6;

    /// <summary>The strength of bots that play like experienced but slow players.</summary>
    const string FairStrength = "fair";

    public static NewcomerMatch Play(Content content, int seed, NewcomerPlan plan)
    {
        var config = MatchPlan.OfClients(content, seed, plan.Players, Seats, plan.Mode).Config;
        config.TotalField = plan.PlayedMatches;
        config.MatchLevel = plan.Level;
        config.GameNetMode = GameNetMode.Local;
        config.LobbyTime = RuntimeConfig.ChoosingTime;
        int[] heroes = [.. content.Heroes.Where(static hero => hero.CanBeRandom).Select(static hero => hero.Index)];
        new Random(seed).Shuffle(heroes);
        using var frame = content.NewMatch(config).FirstFrame();
        var input = new TickInput();
        for (int slot = 0; slot < plan.Players; slot++)
            input.Slots[slot].Record = new RuntimePlayer
            {
                // The hero isn't locked, so hero selection takes its full time, and the bots choose in that time.
                TeamID = 0, HeroIndex = heroes[slot], HeroName = config.BotName[heroes[slot]],
                HeroPrototype = config.BotPrototypes[heroes[slot]], IsConfirmStartGame = true,
            };
        var players = new Newcomer[plan.Players];
        OpponentWatch[] opponents = [];
        while (frame.Global.Status != GamePlayStatus.Finished && frame.Tick < MaxMinutes * 60 * MatchPlan.TickRate)
        {
            frame.Step(input, verified: true);
            for (int slot = 0; slot < plan.Players; slot++)
            {
                input.Slots[slot] = default;
                if (frame.Global.Status != GamePlayStatus.Game) continue;
                if (players[slot] == null)
                {
                    var hero = HeroMovementSystem.GetHeroEntity(frame, slot);
                    players[slot] = new(hero, seed + slot);
                    if (plan.IsFair) HFSM.Init(frame, hero, FindFairGraph(content, heroes[slot]));
                }
                input.Slots[slot] = plan.IsFair ? new() { Flags = SlotTick.NotPresent }
                    : players[slot].ChooseNextInput(frame);
            }
            if (frame.Global.Status != GamePlayStatus.Game) continue;
            if (opponents.Length == 0) opponents = FindOpponents(frame);
            foreach (var opponent in opponents) opponent.Watch(frame);
        }
        var scores = MatchScores.Of(frame, WatchedMatch.FindWinner(frame), HeroMovementSystem.GetHeroEntity(frame, 0));
        var localHero = scores.LocalHero!;
        int coins = RewardCalculator.GetCoinsAndXp(scores.Seconds, scores.IsWin, localHero.Did.HangUpTime,
            localHero.Score).Coin;
        return new(plan, scores.IsWin, frame.Global.GameTime.ToDouble() / 60, localHero.Did.HeroKills,
            localHero.Did.Deaths, scores.Kills[0], scores.Kills[1], coins, opponents);
    }

    static OpponentWatch[] FindOpponents(Frame frame)
    {
        var opponents = new List<OpponentWatch>();
        foreach (var hero in frame.With<PlayerData, CharacterData>())
            if (frame.Get<CharacterData>(hero).TeamID == 1) opponents.Add(new(hero));
        return [.. opponents];
    }

    static AssetRef<BotGraph> FindFairGraph(Content content, int hero) =>
        new(AssetId.Of($"bots/{FairStrength}/{content.Heroes[hero].Role.ToString().TrimEnd('s')}"));
}
