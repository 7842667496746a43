using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Settings and players of a match that runs without a window.</summary>
sealed class MatchPlan
{
    public const int TickRate = 60;

    /// <summary>Numbers of matches after which players meet normal and strong bots.</summary>
    const int NormalBots = 100, StrongBots = 300;

    public required RuntimeConfig Config { get; init; }
    public int Players => (int)Config.PlayersCount;

    /// <summary>Records that arrive in the first tick, by slot.</summary>
    public RuntimePlayer?[] Records { get; } = new RuntimePlayer?[Frame.MaxPlayers];

    /// <summary>Whether the players are absent from the start, so that bots control their heroes.</summary>
    public bool ArePlayersAbsent { get; init; }

    public MatchSetup CreateSetup(Content content) => content.NewMatch(Config);

    /// <summary>
    /// Plans a match of bots, split evenly between the teams. If heroes are given, the bots play these.
    /// </summary>
    /// <param name="level">level of the match; from 3 on, the bots are strong</param>
    public static MatchPlan OfBots(Content content, int seed, int bots, MatchModeType mode, int level, int[]? heroes)
    {
        var config = content.NewConfig();
        config.Seed = seed;
        config.MatchModeType = mode;
        config.MatchLevel = level;
        config.TeamSize = (bots + 1) / 2;
        config.PlayersCount = bots;
        config.AiPlayerCount = bots;
        config.IsFillAi = heroes == null;
        config.GameNetMode = GameNetMode.Local;
        config.TotalField = level < 3 ? NormalBots : StrongBots;
        config.LobbyTime = 1;
        var plan = new MatchPlan { Config = config, ArePlayersAbsent = heroes != null };
        for (int i = 0; i < heroes?.Length; i++)
            plan.Records[i] = new()
            {
                TeamID = i < (heroes.Length + 1) / 2 ? 0 : 1, HeroIndex = heroes[i],
                HeroPrototype = config.BotPrototypes[heroes[i]], HeroName = config.BotName[heroes[i]],
                Nickname = config.BotName[heroes[i]], Lock = true, IsConfirmStartGame = true,
            };
        return plan;
    }

    /// <summary>Plans a match of players on a relay. Bots fill the other seats.</summary>
    public static MatchPlan OfClients(Content content, int seed, int clients, int seats, MatchModeType mode)
    {
        var config = content.NewConfig();
        config.Seed = seed;
        config.MatchModeType = mode;
        config.TeamSize = (seats + 1) / 2;
        config.PlayersCount = seats;
        config.AiPlayerCount = seats - clients;
        config.IsFillAi = true;
        config.TotalField = FirstMatches.Count;
        config.LobbyTime = 5;
        var plan = new MatchPlan { Config = config };
        for (int i = 0; i < clients; i++)
            plan.Records[i] = new()
            {
                TeamID = i % 2, Nickname = $"player {i}", UserId = $"{i:x24}", IsConfirmStartGame = true,
                UnLockHero = [.. Enumerable.Range(0, config.BotName.Length)],
            };
        return plan;
    }
}
