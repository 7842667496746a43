/*
 * Plays a match over a link that can be broken and checks that the player gets back to the home
 * scene, by Escape or by tapping buttons, once he has no line. The local tests create a Server,
 * bring its relay to a status with PlayUntil, come in through Enter and then call BreakLine. That
 * order is needed because BreakLine finds the link through the session of the match that is
 * running. Leaves then goes back screen by screen. The tests that need a server work through
 * Device instead, and cut it off during a match or on the way into one.
 */
using Velmora.Client.Match;
using Velmora.Client.Tests.Core;
using Velmora.Client.Tests.Gallery;
using Velmora.Sim;
using Velmora.Engine;
using static Velmora.Client.Tests.Lobby.LobbySteps;

namespace Velmora.Client.Tests.Match;

/// <summary>From "match found" to its results: whoever has no line gets home without one.</summary>
public sealed class WayHomeTests
{
    /// <summary>Seconds: he is asked by then, and more than layers that a player ever has before him.</summary>
    const int Deepest = 20;

    /// <summary>
    /// Has a type of its own so that a test can tell from the scenes that are left whether the
    /// player is home.
    /// </summary>
    sealed class Home : Scene
    {
        protected override void OnCreate() => Root.Attach(new MenuManager());
    }

    /// <summary>A match for one, which can be joined again and again.</summary>
    sealed class Server
    {
        /// <summary>
        /// PlayUntil sends copies of this record, so the hero stays the same while the flags for
        /// confirming and locking change.
        /// </summary>
        static readonly RuntimePlayer own = new()
            { HeroIndex = 0, HeroName = GameData.Heroes[0].HeroName, HeroPrototype = GameData.Heroes[0].Prototype };

        /// <summary>
        /// One relay serves the sessions that Join makes, so one session can play ahead and another
        /// can come in where the match then stands.
        /// </summary>
        readonly Relay relay = new(new MatchRules()) { People = [own] };
        readonly byte[] settings;

        public Server()
        {
            var config = GameData.Content.NewConfig();
            (config.Seed, config.MatchModeType, config.TeamSize, config.PlayersCount) = (3, MatchModeType.Matching, 3, 6);
            (config.AiPlayerCount, config.IsFillAi, config.LobbyTime) = (5, true, RuntimeConfig.ChoosingTime);
            // The settings are turned into bytes once, so whoever joins starts from the same seed
            // and the same six players, five of them AI.
            settings = config.ToByteArray();
        }

        public RelaySession Join() => new(new UnsteadyLink(relay, settings, seed: 1), GameData.Content.NewMatch, 0);

        /// <summary>His game does what leads on from each.</summary>
        public void PlayUntil(GamePlayStatus status)
        {
            using var player = Join();
            // One below ConfirmStartGame, so that this status too counts as new and gets its
            // answer.
            var said = GamePlayStatus.ConfirmStartGame - 1;
            // The status must be reached and GameTime must be at least 1. Each round closes one
            // tick and then moves the session on by a sixtieth of a second; without the closing
            // there would be nothing new to play.
            while (player.Verified.Global is var global && (global.Status != status || global.GameTime < 1))
            {
                // Answers once for each new status, and only below the one that is wanted, so the
                // match is not pushed beyond it.
                if (global.Status != said && global.Status < status)
                {
                    if (global.Status < GamePlayStatus.Prepare)
                        player.SendRecord(0, own with { IsConfirmStartGame = true, Lock = global.Status == GamePlayStatus.Lobby });
                    // Happens only if the wanted status comes after Game, because the condition
                    // above lets no other case through.
                    if (global.Status == GamePlayStatus.Game) player.SendCommand(0, new SurrenderCommand { IsSurrender = true });
                    said = global.Status;
                }
                relay.Close();
                player.Update(1 / 60.0);
            }
        }
    }

    /// <summary>Whatever is added to a match is found here: another part of it, or a panel.</summary>
    [Theory, Trait("Long", "")]
    [InlineData(false), InlineData(true)]
    public void Every_screen_of_a_match_is_left_without_a_line(bool usesKeys)
    {
        using var test = new TestScene();
        var (server, kept, seen) = (new Server(), new List<string>(), 0);
        // GetValues returns the statuses in ascending order, so the one server is only ever played
        // forward.
        foreach (var status in Enum.GetValues<GamePlayStatus>())
        {
            server.PlayUntil(status);
            // The empty name stands for the bare screen without a panel. Panels are tried in the
            // Game status only; each other status gets one round.
            foreach (string table in status == GamePlayStatus.Game ? Panel.Tables.Prepend("") : [""])
            {
                var match = Enter(test, server, status == GamePlayStatus.Finished ? 8 : 2);
                var panel = Panel.In(match, table);
                // A panel that this match doesn't have is left out before it is counted in seen.
                if (panel == null && table != "") continue;
                panel?.Open();
                seen++;
                BreakLine();
                test.Run(1, 1 / 60f);
                if (!Leaves(test, usesKeys)) kept.Add($"{status} {table}");
            }
        }
        // The count keeps the test from passing when hardly any screen was found. The names in
        // kept are collected first, so one failure lists all the screens that hold the player.
        Assert.True(seen > 10 && kept.Count == 0, $"{seen} screens were seen, and there is no way out of: {string.Join(", ", kept)}");
    }

    [Fact]
    public void Who_declines_a_match_without_a_line_is_home()
    {
        using var test = new TestScene();
        var server = new Server();
        server.PlayUntil(GamePlayStatus.ConfirmStartGame);
        Enter(test, server, seconds: 2);
        // No time runs between the break and the tap, so the client has had no frame in which to
        // notice the loss.
        BreakLine();
        test.App.Stage.Tap("refuseBtn");                        // the line has just gone, and he can't know it yet
        test.Run(3, 1 / 60f);
        Assert.IsType<Home>(Assert.Single(test.App.Scenes.All));
    }

    [Fact]
    public void Who_hears_nothing_more_of_his_match_is_asked_though_his_line_stands()
    {
        using var test = new TestScene();
        var server = new Server();
        server.PlayUntil(GamePlayStatus.Game);
        var match = Enter(test, server, seconds: 2);            // from here on nobody closes a tick
        // The link itself counts as present, so the question below can only come from the missing
        // ticks.
        Assert.False(((RelaySession)MatchSimulation.Session!).Link.IsAway);
        test.Run(10, 1 / 60f);
        Assert.True(match.Root.Find("wayHome").IsShown);
    }

    /// <summary>He has closed the settings with the second one, had there been a line.</summary>
    [Fact]
    public void Two_quick_presses_of_a_key_leave_no_match()
    {
        using var test = new TestScene();
        var server = new Server();
        server.PlayUntil(GamePlayStatus.Game);
        Enter(test, server, seconds: 2);
        BreakLine();
        test.Run(3, 1 / 60f);
        // Each press is held for .1 seconds and followed by a pause of .1, so both are over within
        // .4 seconds.
        for (int press = 0; press < 2; press++)
        {
            test.App.Keys.Down(Key.Escape);
            test.Run(.1f, 1 / 60f);
            test.App.Keys.Up(Key.Escape);
            test.Run(.1f, 1 / 60f);
        }
        test.Run(1, 1 / 60f);
        // The match lies over the menu, so it must still be the last scene.
        Assert.IsType<GameScene>(test.App.Scenes.All[^1]);
    }

    [Fact, Trait("Needs", "server")]
    public void Who_has_gone_home_can_play_again_as_soon_as_his_line_is_back() => Device.Play(async device =>
    {
        using var line = device.MatchLine = new();
        await Open(device);
        Menu.AIMatchPlay();
        await device.Until(() => device.IsShown("HeroesContainer"));
        // Kept to prove at the end that the second match is a new one and not the one he left.
        string left = ServerMatch.IdOf(RunningMatches.Current);
        line.IsSilent = device.IsCutOff = true;
        await device.Until(() => device.IsShown("wayHome"));
        await device.Press("cancelLabel");
        Assert.Equal((true, null), (Menu.IsAtHome, RunningMatches.Current));
        line.IsSilent = device.IsCutOff = false;
        await device.Until(static () => Game.Guide.Here == null);
        Menu.AIMatchPlay();
        // The id may still be empty while the match is being set up, so both conditions are
        // needed.
        await device.Until(() => ServerMatch.IdOf(RunningMatches.Current) is var next && next != "" && next != left);
    });

    [Theory, Trait("Needs", "server")]
    [InlineData(false), InlineData(true)]
    public void Also_who_has_not_come_into_his_match_yet_can_go_home(bool usesKeys) => Device.Play(async device =>
    {
        await Open(device);
        var silence = new TaskCompletionSource();
        // Requests pass at once until EnterMatch is asked for. That one sets the cut itself, and
        // it and later requests then wait for silence.
        device.Delay = asked =>
        {
            device.IsCutOff |= asked.Name == nameof(EnterMatch);
            return device.IsCutOff ? silence.Task : Task.CompletedTask;
        };
        Menu.AIMatchPlay();
        await device.Until(() => device.IsShown("goHomeBtn"));
        Assert.True(device.IsShown("noLineTxt"));                                       // what it costs him
        if (usesKeys) device.Press(Key.Escape);
        else device.Tap("goHomeBtn");
        Assert.True(Menu.IsAtHome);
        // The cut is lifted first, because SetResult can run the waiting code at once, and that
        // code would otherwise still find the device cut off.
        device.IsCutOff = false;
        silence.SetResult();
        await device.Until(static () => Game.Guide.Here == null);
        // The late answer to EnterMatch must not draw him into the match after he has gone home.
        Assert.Equal((true, null), (Menu.IsAtHome, RunningMatches.Current));
    });

    /// <summary>Over the menu, as always.</summary>
    static GameScene Enter(TestScene test, Server server, float seconds)
    {
        // Set before the match is created, so that leaving it leads to a scene that Leaves
        // recognises.
        GameScene.Next = static () => new Home();
        test.App.Scenes.Load(new Home());
        Cloud.Line.Watch(test.App);
        var match = new GameScene(server.Join());
        test.App.Scenes.Add(match);
        test.Run(seconds, 1 / 60f);
        return match;
    }

    /// <summary>
    /// Needs a running match whose session uses an UnsteadyLink, or the casts fail. The duration is
    /// so long that the line doesn't come back within a test.
    /// </summary>
    static void BreakLine() => ((UnsteadyLink)((RelaySession)MatchSimulation.Session!).Link).BreakFor(double.MaxValue);

    static bool Leaves(TestScene test, bool usesKeys)
    {
        // One step is one press or tap and then a second of play. If no way out is shown yet, the
        // second still passes, so a question that comes late is found by a later step.
        for (int i = 0; i < Deepest && test.App.Scenes.All is not [Home]; i++)
        {
            if (usesKeys) test.App.Keys.Down(Key.Escape);
            else if (WayOut(test.App.Stage, test.App.Scenes.All[^1].Root) is { } way) test.App.Stage.Tap(way);
            test.Run(1, .05f);
            // Released after each step, so that the next Down is a new press.
            test.App.Keys.Up(Key.Escape);
        }
        return test.App.Scenes.All is [Home];
    }

    /// <summary>
    /// Takes only buttons that lead out and that a tap on their middle would really hit, so one
    /// under another panel doesn't count. Prefers cancelLabel, otherwise takes the last one found;
    /// null if there is none.
    /// </summary>
    static Widget? WayOut(Stage stage, Node scene)
    {
        var ways = Buttons(scene).Where(way => Panel.LeadsOut(way) && PanelSceneTests.IsIn(stage.Root.Hit(way.Place.Middle), way)).ToArray();
        return Array.Find(ways, static way => way.Name == "cancelLabel") ?? ways.LastOrDefault();

        // An invisible node hides its whole branch. Buttons inside a node come before the node
        // itself, which decides what the last one is.
        static IEnumerable<Widget> Buttons(Node node) =>
            !node.Visible ? [] : node.Kids.SelectMany(Buttons).Concat(node is Widget { IsButton: true, IsActive: true } button ? [button] : []);
    }
}
