using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>Starts a match on this machine: one player, bots for everybody else.</summary>
public static class LocalMatch
{
    static Content? content;

    public static Content Content => content ??= Content.Load();

    public static void Play(App app, HeroInfo hero) => app.Scenes.Load(Make(hero, MatchModeType.AIMatching, 0, Random.Shared.Next(), TextTableLanguage(app)));

    static string TextTableLanguage(App app) => app.Texts.Language;

    /// <param name="hero">null: bots play against bots, and one of them is followed</param>
    public static GameScene Make(HeroInfo? hero, MatchModeType mode, int team, int seed, string language = "zh-CN")
    {
        var config = Content.NewConfig();
        (config.Seed, config.MatchModeType, config.GameNetMode, config.LanguagesCode) = (seed, mode, GameNetMode.Local, language);
        (config.TeamSize, config.PlayersCount, config.AiPlayerCount, config.IsFillAi, config.LobbyTime) = (3, 6, hero == null ? 6 : 5, true, (Fp)0.5);
        var session = new LocalSession(Content.NewMatch(config), 0);
        if (hero != null)
            session.SendRecord(0, new RuntimePlayer
            {
                TeamID = team, HeroIndex = hero.Index, HeroName = hero.HeroName, HeroPrototype = hero.Prototype, Lock = true,
                IsConfirmStartGame = true, Nickname = MenuManager.Localization("你"), UserId = UserManager.Instance.ObjectId,
            });
        return new(session, Content);
    }
}
