using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Starts a match on this machine: one player, bots for everybody else.</summary>
public static class LocalMatch
{
    /// <summary>The first match of a player: alone against one.</summary>
    public static void Teach(App app) => app.Scenes.Load(Lesson(app));

    public static GameScene Lesson(App app) => Make(GameData.Heroes[0], MatchModeType.NoviceGuidance, 0, Random.Shared.Next(), app.Texts.Language);

    /// <param name="hero">null: bots play against bots, and one of them is followed</param>
    /// <param name="played">seconds of play that are over before anybody sees it</param>
    public static GameScene Make(HeroInfo? hero, MatchModeType mode, int team, int seed, string language = "zh-CN", int played = 0)
    {
        var config = Settings(mode, hero == null ? 0 : 1, seed, language);
        config.GameNetMode = GameNetMode.Local;
        var session = new LocalSession(GameData.Content.NewMatch(config), 0);
        if (hero != null && mode == MatchModeType.LadderMatching) FillLadder(session, hero, team);
        else if (hero != null) session.SendRecord(0, Player(hero, team));
        if (played > 0) Skip(session, played);
        return new(session);
    }

    static void Skip(LocalSession session, int played)
    {
        while (session.Verified.Global is { Status: not GamePlayStatus.Finished } global && (global.Status != GamePlayStatus.Game || global.GameTime < played))
            session.RunTick();
        session.Update(0);                                     // what happened meanwhile is news for nobody
    }

    /// <summary>Practice and the first lesson need nobody else, and no server.</summary>
    public static Session Practise(MatchModeType mode, int played, string language)
    {
        var config = Settings(mode, 1, Random.Shared.Next(), language);
        (config.GameNetMode, config.LobbyTime, config.TotalField) = (GameNetMode.Local, RuntimeConfig.ChoosingTime, played);
        (config.PlayersCount, config.AiPlayerCount) = (1, 0);
        return new LocalSession(GameData.Content.NewMatch(config), 0);
    }

    /// <summary>Alone with bots, and all the time to choose a hero.</summary>
    public static GameScene Choose(MatchModeType mode, int seed, string language = "zh-CN")
    {
        var config = Settings(mode, 1, seed, language);
        (config.GameNetMode, config.LobbyTime) = (GameNetMode.Local, RuntimeConfig.ChoosingTime);
        return new(new LocalSession(GameData.Content.NewMatch(config), 0));
    }

    /// <summary>Ladder matches have no seats for bots: they play for people who are away.</summary>
    static void FillLadder(LocalSession session, HeroInfo hero, int team)
    {
        var heroes = GameData.Heroes.Where(h => h != hero).ToArray();
        Random.Shared.Shuffle(heroes);
        var players = Enumerable.Range(0, (int)session.Verified.Config.PlayersCount)
            .Select(slot => slot == 0 ? Player(hero, team) : Player(heroes[slot], slot < 3 ? team : 1 - team, heroes[slot].HeroName)).ToArray();
        for (int slot = 0; slot < players.Length; slot++) session.SendRecord(slot, players[slot] with { Lock = false });
        session.TickClosed += frame =>
        {
            if (frame.Global.Status != GamePlayStatus.Lobby) return;
            for (int slot = 0; slot < players.Length; slot++)
                if (frame.GetPlayerData(slot) is { IsBanPick: true, Lock: false }) session.SendRecord(slot, players[slot]);
        };
    }

    /// <summary>So many people who bring their heroes along, and bots for the other seats.</summary>
    internal static RuntimeConfig Settings(MatchModeType mode, int people, int seed, string language)
    {
        var config = GameData.Content.NewConfig();
        int size = MatchMode.Of(mode).TeamSize;
        (config.Seed, config.MatchModeType, config.LanguagesCode) = (seed, mode, language);
        (config.TeamSize, config.PlayersCount, config.Playground) = (size, 2 * size, mode == MatchModeType.Practice);
        (config.AiPlayerCount, config.IsFillAi, config.LobbyTime) = (2 * size - people, true, (Fp)0.5);
        return config;
    }

    internal static RuntimePlayer Player(HeroInfo hero, int team, string? name = null) => new()
    {
        TeamID = team, HeroIndex = hero.Index, HeroName = hero.HeroName, HeroPrototype = hero.Prototype, Lock = true,
        IsConfirmStartGame = true, Nickname = name ?? MenuManager.Localization("你"), UserId = UserManager.Instance.ObjectId,
    };
}
