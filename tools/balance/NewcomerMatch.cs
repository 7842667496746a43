/*
 * Simulates ranked matches in which a Newcomer plays slot 0, and prints averages for several
 * stages of experience. PrintAll goes through Steps and lets Play run the matches of a stage in
 * parallel. Play steps the frame itself, hands in the newcomer's input tick by tick, and reads
 * scores and coins from the last frame.
 */
using System.Globalization;
using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Tools;

/// <summary>How somebody's match went who has hardly ever played. His mates and his foes are bots, as in a player's first matches.</summary>
readonly record struct NewcomerMatch(bool IsWon, double Minutes, int Kills, int Deaths, int TeamKills, int FoeKills, int Coins)
{
    const int MostMinutes = 45, Seats = 6;

    /// <summary>Ranked matches after how many, and at which rank.</summary>
    static readonly (int Played, int Rank)[] Steps = [(5, 1), (20, 1), (30, 4), (40, 7), (60, 11), (100, 15), (200, 20), (300, 25)];

    public static bool PrintAll(Content content, int count, int seed)
    {
        foreach (var (played, rank) in Steps)
        {
            // The stages use the same seeds, and so the same heroes, which makes their lines
            // comparable. The rank only labels the line; Play gets the number of matches played.
            var matches = Enumerable.Range(seed, count).AsParallel().AsOrdered().Select(i => Play(content, MatchModeType.Qualifying, i, played)).ToArray();
            Console.WriteLine(string.Create(CultureInfo.InvariantCulture, $"""
                ranked after {played} at rank {rank}: wins {100 * matches.Average(m => m.IsWon ? 1 : 0):0} %, {matches.Average(m => m.Minutes):0.0} minutes, his side {matches.Average(m => m.TeamKills):0.0} : {matches.Average(m => m.FoeKills):0.0}, he {matches.Average(m => m.Kills):0.0} kills and {matches.Average(m => m.Deaths):0.0} deaths, {matches.Average(m => m.Coins):0} coins
                """));
        }
        return true;
    }

    static NewcomerMatch Play(Content content, MatchModeType mode, int seed, int played)
    {
        var config = MatchPlan.OfClients(content, seed, clients: 1, Seats, mode).Config;
        (config.TotalField, config.MatchLevel, config.GameNetMode, config.LobbyTime) = (played, mode == MatchModeType.Matching ? 1 : 0, GameNetMode.Local, RuntimeConfig.ChoosingTime);
        int[] heroes = [.. Enumerable.Range(0, content.Heroes.Length).Where(LobbySystem.IsDrawn)];
        // Seeds in a row go through the drawn heroes in turn: with ten of them, seed 12 takes the
        // one at 2.
        int chosen = heroes[seed % heroes.Length];
        using var frame = content.NewMatch(config).FirstFrame();
        var input = new TickInput();
        input.Slots[0].Record = new RuntimePlayer
        {
            TeamID = 0, HeroIndex = chosen, HeroName = config.BotName[chosen], HeroPrototype = config.BotPrototypes[chosen], IsConfirmStartGame = true,      // he takes all the time there is, and bots choose meanwhile
        };
        Newcomer? player = null;
        EntityRef hero = default;
        // The limit ends a match that nobody wins. It counts ticks from the first frame, so the
        // time for choosing heroes is included.
        while (frame.Global.Status != GamePlayStatus.Finished && frame.Tick < MostMinutes * 60 * MatchPlan.TickRate)
        {
            frame.Step(input, verified: true);
            // Clears the slot after the step, so the record goes in with the first tick only and
            // no old input is repeated outside the game.
            input.Slots[0] = default;
            if (frame.Global.Status != GamePlayStatus.Game) continue;
            // Runs once, in the first tick of the game itself; hero is kept for the scores at the
            // end.
            player ??= new(hero = HeroMovementSystem.GetHeroEntity(frame, 0), seed);
            input.Slots[0] = player.Next(frame);
        }
        var scores = MatchScores.Of(frame, WatchedMatch.WinnerOf(frame), hero);
        var own = scores.Own!;
        return new(scores.IsWin, frame.Global.GameTime.ToDouble() / 60, own.Did.HeroKills, own.Did.Deaths, scores.Kills[0], scores.Kills[1],
            Prizes.OfMatch(scores.Seconds, scores.IsWin, own.Did.HangUpTime, own.Score).Coin);
    }
}
