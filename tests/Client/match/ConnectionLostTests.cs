/*
 * Cuts a client's connection at each stage of a match and checks that the player still gets back
 * to the home screen. Some tests run in this process alone: RejoinableMatch owns the relay,
 * PlayUntil moves the match on with a session of its own, and Enter then joins with a second one
 * that a GameScene shows. No ticks are closed after PlayUntil returns, so the match stands still
 * meanwhile. BreakConnection reaches the link through the static MatchSimulation.Session and needs
 * Enter first. The tests marked as needing a server play on a TestDevice and cut its packets or
 * requests instead.
 */
using Velmora.Client.Match;
using Velmora.Client.Tests.Core;
using Velmora.Client.Tests.Gallery;
using Velmora.Sim;
using Velmora.Engine;
using static Velmora.Client.Tests.Lobby.LobbySteps;

namespace Velmora.Client.Tests.Match;

/// <summary>From the ready check to the results, players without a connection can go home.</summary>
public sealed class ConnectionLostTests
{
    /// <summary>
    /// Maximum seconds until the home screen appears. That is enough to close all panels of a match, and for the client
    /// to offer the way home.
    /// </summary>
    const int MaxSeconds = 20;

    sealed class HomeScene : Scene
    {
        protected override void OnCreate() => Root.Attach(new MenuManager());
    }

    /// <summary>A match for one player, who can leave and join as often as the test needs.</summary>
    sealed class RejoinableMatch
    {
        /// <summary>
        /// Shared by all instances, so Proceed sends copies made with a with expression and leaves
        /// this record as it is.
        /// </summary>
        static readonly RuntimePlayer playerRecord = new()
            { HeroIndex = 0, HeroName = GameData.Heroes[0].HeroName, HeroPrototype = GameData.Heroes[0].Prototype };

        /// <summary>
        /// Outlives the sessions: PlayUntil disposes its own when it returns, and the next Join
        /// finds the match where the relay stands.
        /// </summary>
        readonly Relay relay = new(new MatchRules()) { PlayerRecords = [playerRecord] };
        readonly byte[] settings;

        public RejoinableMatch()
        {
            var config = GameData.Content.NewConfig();
            config.Seed = 3;
            config.MatchModeType = MatchModeType.Matching;
            config.TeamSize = 3;
            config.PlayersCount = 6;
            config.AiPlayerCount = 5;
            config.IsFillAi = true;
            config.LobbyTime = RuntimeConfig.ChoosingTime;
            settings = config.ToByteArray();
        }

        public RelaySession Join() => new(new SimulatedLink(relay, settings, seed: 1), GameData.Content.NewMatch, 0);

        /// <summary>
        /// Plays until the match has this status, and does what the match waits for in each earlier status.
        /// </summary>
        public void PlayUntil(GamePlayStatus status)
        {
            using var player = Join();
            // One below ConfirmStartGame, so that a match still in that status counts as changed
            // and Proceed runs for it. Each call starts afresh and acts again for the status in
            // which it finds the match.
            var lastStatus = GamePlayStatus.ConfirmStartGame - 1;
            while (true)
            {
                var current = player.Verified.Global.Status;
                // Equality ends the loop, so callers have to ask for statuses in the order in
                // which the match reaches them. GameTime must have reached 1 as well.
                if (current == status && player.Verified.Global.GameTime >= 1) return;
                // Acts once per status and not in the wanted one, which could otherwise be over
                // before the test joins.
                if (current != lastStatus && current < status)
                {
                    Proceed(player, current);
                    lastStatus = current;
                }
                // The relay closes the tick first, so that the update after it has something to
                // receive.
                relay.CloseTick();
                player.Update(1 / 60.0);
            }
        }

        /// <summary>Does what the match waits for in this status.</summary>
        static void Proceed(RelaySession player, GamePlayStatus status)
        {
            bool isLocked = status == GamePlayStatus.Lobby;
            if (status < GamePlayStatus.Prepare)
                player.SendRecord(0, playerRecord with { IsConfirmStartGame = true, Lock = isLocked });
            if (status == GamePlayStatus.Game) player.SendCommand(0, new SurrenderCommand { IsSurrender = true });
        }
    }

    /// <summary>New phases and panels of a match are covered automatically.</summary>
    [Theory, Trait("Long", "")]
    [InlineData(false), InlineData(true)]
    public void Match_can_be_left_from_every_screen_without_a_connection(bool usesKeys)
    {
        using var test = new TestScene();
        var server = new RejoinableMatch();
        var errors = new List<string>();
        int screenCount = 0;
        // GetValues returns the values in ascending order, which lets one server move forward
        // through them all.
        foreach (var status in Enum.GetValues<GamePlayStatus>())
        {
            server.PlayUntil(status);
            // The empty name stands for the match screen with no panel opened. Panels are tried in
            // the Game status alone.
            foreach (string table in status == GamePlayStatus.Game ? Panel.Tables.Prepend("") : [""])
            {
                var match = Enter(test, server, status == GamePlayStatus.Finished ? 8 : 2);
                var panel = Panel.FindOrNull(match, table);
                if (panel == null && table != "") continue;
                panel?.Open();
                screenCount++;
                BreakConnection();
                test.Run(1, 1 / 60f);
                if (!TryLeave(test, usesKeys)) errors.Add($"{status} {table}");
            }
        }
        // The minimum count keeps the test from passing when panels are no longer found and nearly
        // all rounds are skipped.
        Assert.True(screenCount > 10 && errors.Count == 0,
            $"no way out of these of {screenCount} screens: {string.Join(", ", errors)}");
    }

    [Fact]
    public void Declining_a_match_without_a_connection_returns_home()
    {
        using var test = new TestScene();
        var server = new RejoinableMatch();
        server.PlayUntil(GamePlayStatus.ConfirmStartGame);
        Enter(test, server, seconds: 2);
        BreakConnection();
        test.App.Stage.Tap("refuseBtn");                      // the client doesn't know yet that the connection is lost
        test.Run(3, 1 / 60f);
        Assert.IsType<HomeScene>(Assert.Single(test.App.Scenes.All));
    }

    [Fact]
    public void Match_offers_to_go_home_when_its_ticks_stop_on_a_working_connection()
    {
        using var test = new TestScene();
        var server = new RejoinableMatch();
        server.PlayUntil(GamePlayStatus.Game);
        var match = Enter(test, server, seconds: 2);            // from here on there are no more ticks
        // Rules out a broken link as the reason, so the offer below must come from the missing
        // ticks.
        Assert.False(((RelaySession)MatchSimulation.Session!).Link.IsReconnecting);
        test.Run(10, 1 / 60f);
        Assert.True(match.Root.Find("wayHome").IsShown);
    }

    [Theory]
    [InlineData(.1f), InlineData(1)]
    public void Esc_opens_and_closes_the_question_whether_to_go_home_and_never_leaves_the_match(float pause)
    {
        using var test = new TestScene();
        var server = new RejoinableMatch();
        server.PlayUntil(GamePlayStatus.Game);
        var match = Enter(test, server, seconds: 2);
        BreakConnection();
        test.Run(3, 1 / 60f);
        for (int press = 0; press < 4; press++)
        {
            test.App.Keys.PressKey(Key.Escape);
            test.Run(.1f, 1 / 60f);
            test.App.Keys.ReleaseKey(Key.Escape);
            test.Run(pause, 1 / 60f);
            // Presses 0 and 2 open the question, 1 and 3 close it. This also fails if the question
            // has opened by itself before the first press, since that press would then close it.
            Assert.Equal(press % 2 == 0, match.Root.Find("wayHome").IsShown);
        }
        Assert.Equal(match, test.App.Scenes.All[^1]);
    }

    [Fact, Trait("Needs", "server")]
    public void New_match_can_start_when_the_connection_is_back_after_going_home() => TestDevice.Play(async device =>
    {
        using var proxy = device.RelayProxy = new();
        await OpenHome(device);
        Menu.AIMatchPlay();
        await device.Until(() => device.IsShown("HeroesContainer"));
        string leftMatch = ServerMatch.IdOf(RunningMatches.Current);
        proxy.DropsPackets = device.IsOffline = true;
        await device.Until(() => device.IsShown("wayHome"));
        await device.Press("confirmLabel");
        Assert.Equal((true, null), (Menu.IsAtHome, RunningMatches.Current));
        proxy.DropsPackets = device.IsOffline = false;
        await device.Until(static () => CurrentLobby.Navigator.Membership == null);
        Menu.AIMatchPlay();
        await device.Until(() => ServerMatch.IdOf(RunningMatches.Current) is var id && id != "" && id != leftMatch);
    });

    /// <summary>The server lets the player into the match, but a firewall blocks all packets of the match.</summary>
    [Fact, Trait("Needs", "server")]
    public void Player_reads_what_to_do_if_their_network_blocks_matches() => TestDevice.Play(async device =>
    {
        using var proxy = device.RelayProxy = new() { DropsPackets = true };
        await OpenHome(device);
        Menu.AIMatchPlay();
        string advice = "";
        await device.Until(() =>
        {
            // Read again in each poll, because the message must equal the current advice and an
            // empty one does not count.
            advice = $"{Cloud.Connectivity.BlockedPortAdvice}";
            return advice != "" && device.IsShown("wayHome")
                && device.Screen.App.Scenes.All[^1].Root.Find("wayHome").Find<Widget>("message").Text == advice;
        });
        await device.Server.Change<Velmora.Server.RunningMatch>(ServerMatch.IdOf(RunningMatches.Current),
            static match => match with { IsOver = true });
        await device.Until(() => Menu.IsAtHome && device.HasShown(advice));
    });

    [Fact, Trait("Needs", "server")]
    public void Entering_a_match_without_a_connection_is_cancelled_by_the_home_button_but_not_by_Esc() =>
        TestDevice.Play(async device =>
    {
        await OpenHome(device);
        var reconnection = new TaskCompletionSource();
        device.Disruption = new("")
        {
            BeforeRequest = request =>
            {
                // Goes offline with the EnterMatch request and stays so for later requests,
                // because of the |=. They wait on the reconnection task and neither succeed nor
                // fail until the test completes it.
                device.IsOffline |= request.Name == nameof(EnterMatch);
                return device.IsOffline ? reconnection.Task : Task.CompletedTask;
            }
        };
        Menu.AIMatchPlay();
        await device.Until(() => device.IsShown("goHomeBtn"));
        Assert.True(device.IsShown("noLineTxt"));                                       // says what leaving costs
        device.Press(Key.Escape);
        Assert.True(Menu.gameHasStarted);
        device.Tap("goHomeBtn");
        Assert.True(Menu.IsAtHome);
        // Online first, so that the held requests find a connection when SetResult lets them go
        // on.
        device.IsOffline = false;
        reconnection.SetResult();
        await device.Until(static () => CurrentLobby.Navigator.Membership == null);
        // The late answer must not pull the player back into the match.
        Assert.Equal((true, null), (Menu.IsAtHome, RunningMatches.Current));
    });

    /// <summary>Enters a match on top of the menu, as the client does.</summary>
    static GameScene Enter(TestScene test, RejoinableMatch server, float seconds)
    {
        // Leaving the match then creates the type that TryLeave looks for.
        GameScene.CreateNextScene = static () => new HomeScene();
        test.App.Scenes.Load(new HomeScene());
        Cloud.Connectivity.Watch(test.App);
        var match = new GameScene(server.Join());
        test.App.Scenes.Add(match);
        test.Run(seconds, 1 / 60f);
        return match;
    }

    static void BreakConnection() =>
        ((SimulatedLink)((RelaySession)MatchSimulation.Session!).Link).BreakFor(double.MaxValue);

    static bool TryLeave(TestScene test, bool usesKeys)
    {
        // Each round takes one action and then runs one second in steps of .05, so the number of
        // rounds equals the seconds, at most 20.
        for (int i = 0; i < MaxSeconds && test.App.Scenes.All is not [HomeScene]; i++)
        {
            var scene = test.App.Scenes.All[^1].Root;
            // Comes before the keys, since another Esc would close the question again.
            if (scene.FindOrNull("wayHome") is { IsShown: true } question)
                test.App.Stage.Tap(question.Find<Widget>("confirmLabel"));
            else if (usesKeys) test.App.Keys.PressKey(Key.Escape);
            else if (FindExit(test.App.Stage, scene) is { } button) test.App.Stage.Tap(button);
            test.Run(1, .05f);
            test.App.Keys.ReleaseKey(Key.Escape);
        }
        return test.App.Scenes.All is [HomeScene];
    }

    static Widget? FindExit(Stage stage, Node scene)
    {
        // Tests what is hit at the middle of each button, so that one covered by something else
        // does not count as a way out.
        var buttons = Buttons(scene).Where(candidate => Panel.ClosesPanel(candidate)
            && PanelSceneTests.IsInside(stage.Root.HitTest(candidate.Bounds.Middle), candidate)).ToArray();
        // Prefers cancelling. Otherwise the last one wins, and Buttons lists children before their
        // parent and later siblings after earlier ones. Null if no button closes a panel.
        return Array.Find(buttons, static candidate => candidate.Name == "cancelLabel") ?? buttons.LastOrDefault();

        static IEnumerable<Widget> Buttons(Node node)
        {
            if (!node.Visible) return [];
            var descendants = node.Children.SelectMany(Buttons);
            return node is Widget { IsButton: true, IsActive: true } button ? descendants.Append(button) : descendants;
        }
    }
}
