/*
 * Runs the hero selection in whole scenes and checks what it shows and accepts while its time
 * passes. Some tests load a match against bots on this client alone. StartSelection and
 * StartWatchedSelection instead join two sessions through one relay and return an action that
 * moves the relay, the other session and the app on by one step; these tests must pass time with
 * it, or the relay's ticks stand still. Status and Player read the static
 * MatchSimulation.Verified, so they are for use once a match is loaded.
 */
using Velmora.Client.Match;
using Velmora.Client.Shop;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

public sealed class HeroSelectionTests : IDisposable
{
    readonly TestScene test = new();

    public void Dispose() => test.Dispose();

    /// <summary>
    /// Lets the app run on after the tap, so that what it opens is there before the next tap looks
    /// for its target.
    /// </summary>
    void Tap(string id)
    {
        test.App.Stage.Tap(id);
        test.Run(.5f, .1f);
    }

    static GamePlayStatus Status => MatchSimulation.Verified!.Global.Status;

    [Fact]
    public void Hero_selection_closes_its_text_fields_when_play_begins()
    {
        // The page is added before the scene is created, so that the selection finds one whose
        // name can be edited.
        UserManager.Instance.Heirlooms.inheritPageInfos.Add(new() { name = "mine", ids = [.. new int[9]] });
        UserManager.Instance.Heirlooms.infos.Add(new() { id = 7, level = 1 });
        var match = LocalMatch.CreateHeroSelection(MatchModeType.AIMatching, seed: 7);
        test.App.Scenes.Load(match);
        test.RunUntil(static () => Status == GamePlayStatus.Lobby);
        match.Root.GetComponentInChildren<CharacterSelectionManager>()!.ChoseHero(0, isLock: true);
        test.Run(.5f, .1f);
        Tap("inheritPageObj");
        Tap("changeNameBtn");
        // Without this check, the last assertion would also hold if no text field had ever been
        // open.
        Assert.True(test.App.Keys.IsTyping);
        test.RunUntil(static () => Status == GamePlayStatus.Game);
        test.Run(.5f, .1f);
        Assert.Equal((false, false), (test.App.Keys.IsTyping, Panel.IsAnyOpen(match)));
    }

    /// <summary>Players can choose the hero of a bot, even if the bot has locked it.</summary>
    [Fact]
    public void Hero_selection_offers_heroes_that_bots_have_chosen()
    {
        // With all heroes unlocked, a visible mask can't be put down to a hero that the user
        // doesn't own.
        foreach (var hero in GameData.Heroes) UserManager.Instance.unlockHero[hero.HeroName] = true;
        var match = LocalMatch.CreateHeroSelection(MatchModeType.AIMatching, seed: 7);
        test.App.Scenes.Load(match);
        test.RunUntil(HasBotLockedHero);
        test.Run(.2f, .1f);
        Assert.All(match.Root.Find("HeroesContainer").Children, static row => Assert.False(row.Find("mask").Visible));

        // A lock counts only together with a chosen hero, because a HeroIndex of -1 means that
        // there is none yet.
        static bool HasBotLockedHero()
        {
            var frame = MatchSimulation.Verified!;
            foreach (ref var bot in frame.Open(frame.Global.Bots(0)))
                if (bot is { Lock: true, HeroIndex: >= 0 }) return true;
            return false;
        }
    }

    /// <summary>
    /// While the player thinks about buying a hero, their time may end, and they would get a random hero. In ladder
    /// matches, each turn has its own time.
    /// </summary>
    [Theory, InlineData(MatchModeType.AIMatching), InlineData(MatchModeType.LadderMatching)]
    public void Offer_to_buy_a_hero_closes_shortly_before_the_players_time_ends(MatchModeType mode)
    {
        var config = LocalMatch.CreateConfig(mode, playerCount: 6, seed: 7, "zh-CN");
        config.GameNetMode = GameNetMode.Local;
        config.LobbyTime = RuntimeConfig.ChoosingTime;
        var session = new LocalSession(GameData.Content.NewMatch(config), 0);
        // Slots 0 to 2 join team 0 and slots 3 to 5 join team 1, by integer division. Nobody has a
        // hero yet, so the selection has something to wait for.
        for (int slot = 0; slot < 6; slot++)
            session.SendRecord(slot, new RuntimePlayer { TeamID = slot / 3, HeroIndex = -1, IsConfirmStartGame = true,
                Nickname = "P" + slot });
        var match = new GameScene(session);
        test.App.Scenes.Load(match);
        test.RunUntil(static () => Status == GamePlayStatus.Lobby);
        test.Run(.5f, .1f);
        PurchaseDialog.Open(match, Offer.OfHero(GameData.Heroes[^1]), static () => { });
        var offer = match.Root.GetComponentInChildren<ShopBuyView>()!;
        // The two waits enclose the moment of closing: the offer must still be open when less than
        // 7 is left, and closed when less than 5 is left.
        test.RunUntil(() => GetTimeLeft() < 7);
        Assert.True(offer.IsOpen);
        test.RunUntil(() => GetTimeLeft() < 5);
        Assert.False(offer.IsOpen);

        // With bans and picks, the simulation holds the time left directly. Otherwise it is the
        // lobby time minus the time gone by: a lobby time of 60 with 54 gone would give 6.
        Fp GetTimeLeft()
        {
            ref var global = ref session.Verified.Global;
            return global.isBanPick ? global.BanPickTime : config.LobbyTime - global.GameTime;
        }
    }

    /// <summary>Starts a match with another player, who has the hero with index 3.</summary>
    /// <returns>the scene, the other player's client, and an action that lets time pass for both</returns>
    (GameScene Match, Session Other, Action Run) StartSelection(int otherTeam = 0)
    {
        var config = GameData.Content.NewConfig();
        config.MatchModeType = MatchModeType.CreateRoom;
        config.TeamSize = 3;
        config.PlayersCount = 6;
        // Four bots and the two players fill the six places.
        config.AiPlayerCount = 4;
        config.IsFillAi = true;
        config.LobbyTime = RuntimeConfig.ChoosingTime;
        var relay = new Relay(new MatchRules());
        // Both sessions share the relay and the config, but each has its own link, whose seed is
        // the slot.
        RelaySession Client(int slot) => new(new SimulatedLink(relay, config.ToByteArray(), seed: slot),
            GameData.Content.NewMatch, slot);
        // The caller takes over this session and has to dispose of it, while the scene belongs to
        // the app of the fixture.
        var other = Client(1);
        other.SendRecord(1, new RuntimePlayer { Nickname = "mate", UserId = "mate", HeroIndex = 3,
            TeamID = otherTeam });
        var match = new GameScene(Client(0));
        test.App.Scenes.Load(match);
        // The players' records have to travel through the relay first. Waiting for both here
        // spares the tests from acting before the simulation knows who takes part.
        TestScene.RunUntil(test.App, static () => Player(1) is { HeroIndex: 3 } && Player(0) != null, Run);
        return (match, other, Run);

        // Passes 1/60 s for both clients. Both must be updated in each step, or one would fall
        // behind the ticks that the relay closes.
        void Run()
        {
            relay.CloseTick();
            other.Update(1 / 60.0);
            test.App.Update(1 / 60f);
        }
    }

    /// <summary>
    /// Gives null as long as the simulation has no data for the slot, so conditions that wait for a
    /// player must allow for it.
    /// </summary>
    static RuntimePlayer? Player(int slot) => MatchSimulation.Verified!.GetPlayerData(slot);

    /// <summary>Both players have chosen the same hero at the same moment.</summary>
    [Fact]
    public void Player_chooses_another_hero_when_a_team_mate_got_the_same_hero_first()
    {
        var (match, teamMate, run) = StartSelection();
        using var _ = teamMate;
        var selection = match.Root.GetComponentInChildren<CharacterSelectionManager>()!;
        selection.ChoseHero(3, isLock: true);
        // No step has run since the choice, so this is the client's own view of it. The index
        // changes only later, when the simulation has given hero 3 to the team mate.
        Assert.Equal(3, selection.CurrentHeroIndex);
        TestScene.RunUntil(test.App, () => selection.CurrentHeroIndex != 3, run);
        Assert.True(match.Root.Find("HeroesContainer").IsShown);
        selection.ChoseHero(4, isLock: true);
        TestScene.RunUntil(test.App, static () => Player(0) is { HeroIndex: 4, Lock: true }, run);
    }

    [Theory, InlineData(0, true), InlineData(1, false)]
    public void Messages_in_hero_selection_are_shown_only_to_the_senders_team(int team, bool isShown)
    {
        var (match, other, run) = StartSelection(team);
        using var _ = other;
        other.SendCommand(1, new InputMessageCommand { IsEnabled = true, Type = InputMessageType.Message,
            Content = "hi" });
        // Half a second lets the message arrive. A fixed time is needed because the case of the
        // other team has no event to wait for.
        for (int i = 0; i < 30; i++) run();
        Assert.Equal(isShown, match.Root.FindAll<Widget>("chatMessagesPopup").Exists(static popup =>
            popup is { IsShown: true, Text: "hi" }));
    }

    /// <summary>Opens a match whose only player hasn't chosen a hero, as a spectator sees it.</summary>
    (GameScene Match, RelaySession Player, Action Run) StartWatchedSelection()
    {
        var config = GameData.Content.NewConfig();
        config.MatchModeType = MatchModeType.CreateRoom;
        config.TeamSize = 3;
        config.PlayersCount = 6;
        config.AiPlayerCount = 5;
        config.IsFillAi = true;
        config.LobbyTime = RuntimeConfig.ChoosingTime;
        var relay = new Relay(new MatchRules());
        // The player passes slot 0. The spectator passes no slot at all, which gives a session
        // that watches without controlling anyone.
        RelaySession Client(params int[] slots) =>
            new(new SimulatedLink(relay, config.ToByteArray(), seed: slots.Length), GameData.Content.NewMatch, slots);
        var player = Client(0);
        player.SendRecord(0, new RuntimePlayer { Nickname = "undecided", HeroIndex = -1 });
        var match = new GameScene(Client());
        test.App.Scenes.Load(match);
        return (match, player, () =>
        {
            relay.CloseTick();
            player.Update(1 / 60.0);
            test.App.Update(1 / 60f);
        });
    }

    [Fact]
    public void Countdown_to_the_match_replaces_the_hero_selection_for_spectators()
    {
        var (match, player, run) = StartWatchedSelection();
        using var _ = player;
        // The clock must have been shown once, or its absence at the end would prove nothing.
        TestScene.RunUntil(test.App, () => match.Root.FindOrNull("choiceClock") is { IsShown: true }, run);
        TestScene.RunUntil(test.App, () => match.Root.Find("prepareCD").IsShown, run);
        run();
        Assert.Null(match.Root.FindOrNull("choiceClock"));
    }

    [Fact]
    public void Hero_selection_shows_spectators_the_time_and_lets_them_leave()
    {
        var (match, player, run) = StartWatchedSelection();
        using var _ = player;
        var shownSeconds = new List<int>();
        // Collects the first three different numbers on the clock. A number stays for many steps
        // but is added once, so 30, 30, 29, 28 would give 30, 29, 28.
        TestScene.RunUntil(test.App, () => shownSeconds.Count == 3, () =>
        {
            run();
            if (match.Root.Find("choiceClock") is Widget { IsShown: true, Text: var text }
                && int.TryParse(text, out int seconds) && !shownSeconds.Contains(seconds))
                shownSeconds.Add(seconds);
        });
        // Compares with the first number seen, so the test doesn't depend on how much time was
        // left when the clock appeared.
        Assert.Equal([shownSeconds[0], shownSeconds[0] - 1, shownSeconds[0] - 2], shownSeconds);
        Assert.False(match.Root.Find("follow").Visible);                        // there is no hero to follow yet
        // Tap moves only the app on, not the relay or the player, so leaving must work without a
        // further tick.
        Tap("choiceLeave");
        Assert.IsType<Velmora.Client.Lobby.MainMenu>(Assert.Single(test.App.Scenes.All));
    }
}
