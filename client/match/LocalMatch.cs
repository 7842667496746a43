using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Starts matches on this device, with one player and bots.</summary>
public static class LocalMatch
{
    /// <summary>Starts the tutorial, the player's first match: alone against one bot.</summary>
    public static void StartTutorial(App app) => app.Scenes.Load(CreateTutorial(app));

    public static GameScene CreateTutorial(App app) =>
        CreateScene(GameData.Heroes[0], MatchModeType.NoviceGuidance, 0, Random.Shared.Next(), app.Texts.Language);

    /// <param name="hero">the player's hero; null for a match between bots, one of which the camera follows</param>
    /// <param name="skippedSeconds">seconds of play to skip before the match is shown</param>
    public static GameScene CreateScene(HeroInfo? hero, MatchModeType mode, int team, int seed,
        string language = "zh-CN", int skippedSeconds = 0)
    {
        var config = CreateConfig(mode, hero == null ? 0 : 1, seed, language);
        config.GameNetMode = GameNetMode.Local;
        var session = new LocalSession(GameData.Content.NewMatch(config), 0);
        if (hero != null && mode == MatchModeType.LadderMatching) FillLadderSeats(session, hero, team);
        else if (hero != null) session.SendRecord(0, CreatePlayer(hero, team));
        if (skippedSeconds > 0) Skip(session, skippedSeconds);
        return new(session);
    }

    /// <summary>Runs the match until this many seconds have been played.</summary>
    internal static void Skip(LocalSession session, int seconds)
    {
        while (session.Verified.Global is { Status: not GamePlayStatus.Finished } global
            && (global.Status != GamePlayStatus.Game || global.GameTime < seconds))
            session.RunTick();
        session.Update(0);                         // without subscribers, drops the skipped events
    }

    /// <summary>Starts practice or the tutorial. Neither needs other players or a server.</summary>
    public static Session StartPractice(MatchModeType mode, int playedMatches, string language)
    {
        var config = CreateConfig(mode, 1, Random.Shared.Next(), language);
        config.GameNetMode = GameNetMode.Local;
        config.LobbyTime = RuntimeConfig.ChoosingTime;
        config.TotalField = playedMatches;
        (config.PlayersCount, config.AiPlayerCount) = (1, 0);
        return new LocalSession(GameData.Content.NewMatch(config), 0);
    }

    /// <summary>Starts a match against bots that begins with hero selection.</summary>
    public static GameScene CreateHeroSelection(MatchModeType mode, int seed, string language = "zh-CN")
    {
        var config = CreateConfig(mode, 1, seed, language);
        config.GameNetMode = GameNetMode.Local;
        config.LobbyTime = RuntimeConfig.ChoosingTime;
        return new(new LocalSession(GameData.Content.NewMatch(config), 0));
    }

    /// <summary>
    /// Fills the seats of a ladder match with the player and simulated players. Ladder matches have no seats for bots,
    /// which only replace players who are absent.
    /// </summary>
    static void FillLadderSeats(LocalSession session, HeroInfo hero, int team)
    {
        var heroes = GameData.Heroes.Where(h => h != hero).ToArray();
        Random.Shared.Shuffle(heroes);
        var players = new RuntimePlayer[(int)session.Verified.Config.PlayersCount];
        players[0] = CreatePlayer(hero, team);
        for (int slot = 1; slot < players.Length; slot++)
        {
            int side = slot < players.Length / 2 ? team : 1 - team;
            players[slot] = CreatePlayer(heroes[slot], side, heroes[slot].HeroName);
        }
        // Players of a ladder match choose in turns. Each locks their hero when it is their turn.
        for (int slot = 0; slot < players.Length; slot++) session.SendRecord(slot, players[slot] with { Lock = false });
        session.TickVerified += frame =>
        {
            if (frame.Global.Status != GamePlayStatus.Lobby) return;
            for (int slot = 0; slot < players.Length; slot++)
                if (frame.GetPlayerData(slot) is { IsBanPick: true, Lock: false })
                    session.SendRecord(slot, players[slot]);
        };
    }

    /// <summary>
    /// Returns the configuration of a match whose players have chosen their heroes before it starts. Bots get all
    /// other seats.
    /// </summary>
    internal static RuntimeConfig CreateConfig(MatchModeType mode, int playerCount, int seed, string language)
    {
        var config = GameData.Content.NewConfig();
        int size = MatchMode.Of(mode).TeamSize;
        config.Seed = seed;
        config.MatchModeType = mode;
        config.LanguagesCode = language;
        config.TeamSize = size;
        config.PlayersCount = 2 * size;
        config.Playground = mode == MatchModeType.Practice;
        config.AiPlayerCount = 2 * size - playerCount;
        config.IsFillAi = true;
        config.LobbyTime = (Fp)0.5;
        return config;
    }

    internal static RuntimePlayer CreatePlayer(HeroInfo hero, int team, string? name = null) => new()
    {
        TeamID = team, HeroIndex = hero.Index, HeroName = hero.HeroName, HeroPrototype = hero.Prototype, Lock = true,
        IsConfirmStartGame = true, Nickname = name ?? MenuManager.Localization("你"),
        UserId = UserManager.Instance.ObjectId,
    };
}
