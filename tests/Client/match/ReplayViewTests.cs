/*
 * Plays recorded matches between bots in the match scene and checks what a viewer sees and can
 * press. CreateReplay runs a relay without any player's input, and the replay session simulates
 * the match from that log. Each test loads the scene into its own TestScene, lets time pass with
 * Run and then reads widgets. The second test is one long visit, from following the heroes to
 * leaving for the main menu, so its steps depend on the order they stand in.
 */
using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

public sealed class ReplayViewTests
{
    /// <summary>Returns a replay of the first seconds of a match between bots.</summary>
    static GameScene CreateReplay(MatchModeType mode = MatchModeType.CreateRoom)
    {
        var config = GameData.Content.NewConfig();
        // A fixed seed makes the bots play the same match in each run.
        config.Seed = 3;
        config.MatchModeType = mode;
        config.TeamSize = 3;
        config.PlayersCount = 6;
        config.AiPlayerCount = 6;
        config.IsFillAi = true;
        config.LobbyTime = 1;
        var relay = new Relay(new MatchRules());
        // Bots need no input, so empty ticks suffice. At 60 ticks a second, 900 make 15 s; the
        // tests watch about 12 s and 11 s, and a longer one needs more ticks here.
        for (int tick = 0; tick < 900; tick++) relay.CloseTick();
        return new(new ReplaySession(GameData.Content.NewMatch(config), relay.Log));
    }

    [Fact]
    public void Replay_of_the_tutorial_shows_no_lessons()
    {
        using var test = new TestScene();
        var scene = CreateReplay(MatchModeType.NoviceGuidance);
        test.App.Scenes.Load(scene);
        for (int second = 0; second < 12; second++)
        {
            test.Run(1, 1 / 60f);
            // Looked at once a second, as a lesson could appear at any time on the way.
            Assert.DoesNotContain(scene.Root.FindAll<Node>("softMask"), node => node.IsShown);
        }
        test.App.Stage.Tap("pause");
        // The button names what the next tap does, so PLAY means that the replay now stands still.
        Assert.Equal(MenuManager.Localization("PLAY"), scene.Root.Find<Widget>("pauseButtonTxt").Text);
    }

    [Fact]
    public void Replay_lets_the_viewer_switch_between_all_heroes_and_leave()
    {
        using var test = new TestScene();
        var scene = CreateReplay();
        test.App.Scenes.Load(scene);
        var root = scene.Root;
        test.Run(8, 1 / 60f);
        var hiddenHero = GameManager.EnemyHeroes[0];
        for (int i = 0; i < 90; i++)                                       // each tick makes the hero visible again
        {
            // Set again before every tiny step of .001 s, so that the flag holds while the picture
            // fades; set once, it would be lost at the next tick.
            MatchSimulation.Predicted!.Get<CharacterData>(hiddenHero).Invisible.IsInvisible = true;
            test.Run(.001f, .001f);
        }
        // A viewer still sees an invisible enemy, at half strength.
        Assert.Equal(.5f, GameManager.GetEntityTransform(hiddenHero)!.ClipPlayer!.Alpha);
        var followedHeroes = new List<int>();
        // A ref into the frame itself, so the kills written here are what the score shows. They
        // differ, 3 and 5, to tell the sides apart.
        ref var scores = ref MatchSimulation.Verified!.Global.TeamScores;
        scores[0].HeroKills = 3;
        scores[1].HeroKills = 5;
        test.Run(.1f, 1 / 60f);
        // Eight rounds for six heroes: the last two prove that the choice starts over after the
        // last hero.
        for (int i = 0; i < 8; i++)
        {
            // The followed hero's team is on the left in the score, among the portraits and on the minimap.
            int team = GameManager.GetLocalEntityTeamID();
            string ownScore = root.Find<Widget>("ScoreUITeamA").Text;
            string otherScore = root.Find<Widget>("ScoreUITeamB").Text;
            Assert.Equal(team == 0 ? "3:5" : "5:3", $"{ownScore}:{otherScore}");
            Assert.All(GameManager.EnemyHeroes,
                hero => Assert.NotEqual(team, MatchSimulation.Verified!.Get<CharacterData>(hero).TeamID));
            Assert.True(root.Find("miniHero0").Find("SameTeamFrame").Visible
                && root.Find("miniHero3").Find("EmenyTeamFrame").Visible);
            // The drawing's name is the part of the look after the first slash; the followed hero
            // must be among the three places on his own side.
            var portraits = Enumerable.Range(0, 3)
                .Select(place => root.Find("miniHero" + place).Find<Widget>("heroIcon").Look!.Split('/')[1]);
            Assert.Contains(HeroLooks.GetDrawing(GameManager.GetLocalPlayer()), portraits);
            var colours = UISettings.Default;
            // The widget leftPalace stays with team 0 whoever is followed, so its colour has to
            // change from friend to enemy.
            Assert.Equal(team == 0 ? colours.HeroFriendTeamHealthColor : colours.HeroEnemyTeamHealthColor,
                root.Find("minimap").Find<Widget>("leftPalace").Tint);
            followedHeroes.Add(GameManager.Heroes.IndexOf(GameManager.GetLocalPlayer()));
            Assert.Equal(GameManager.NameOf(MatchSimulation.Verified!, GameManager.GetLocalPlayer()),
                root.Find<Widget>("followedTxt").Text);
            test.App.Stage.Tap("changePlayer");
            test.Run(.1f, 1 / 60f);
        }
        Assert.Equal([0, 1, 2, 3, 4, 5, 0, 1], followedHeroes);
        foreach (string look in (string[])["toggle_on", "toggle_off"])
        {
            test.App.Stage.Tap("screenView");
            Assert.Equal(look, root.Find<Widget>("isScreenView").Look);
        }
        foreach (bool isHidden in (bool[])[true, false])
        {
            test.App.Stage.Tap("followed");
            Assert.Equal(!isHidden, root.Find("ReplayControlView").Visible);
        }
        // The statistics are opened twice with a change of hero between, so the marked row must
        // have moved to the new one.
        foreach (string button in (string[])["statisticsBtn", "close", "changePlayer", "statisticsBtn", "close"])
        {
            // Several nodes may bear the same name, and the one on show is the one to tap.
            test.App.Stage.Tap(root.FindAll<Node>(button).Find(node => node.IsShown)!);
            test.Run(.3f, 1 / 60f);
            if (button != "statisticsBtn") continue;
            var followedRow = Assert.Single(root.FindAll<Node>("ownerBg"), row => row.IsShown).Parent!;
            Assert.Equal(GameManager.HeroNameOf(MatchSimulation.Verified!, GameManager.GetLocalPlayer()),
                followedRow.Find<Widget>("heroName").Text);
        }
        Assert.False(root.Find("shopBtn").IsShown || root.Find("attackSignal").IsShown || root.Find("hintTxt").Visible);
        Assert.Equal(0, root.Find("MobileController").Alpha);
        test.App.Stage.Tap("messageButton");
        test.Run(.1f, 1 / 60f);
        // The message panel opens, but without the parts for sending: a viewer can't speak to the
        // players.
        Assert.True(root.Find("toggle3").IsShown);
        Assert.False(root.Find("signalItem").IsShown || root.Find("inputField").IsShown);
        test.App.Stage.Tap("settingBtn");
        Assert.False(root.Find("surrenderBtn").Visible);
        test.App.Stage.Tap("disconnectBtn");
        test.Run(.1f);
        // Exactly one scene may be left, which proves that the match has been closed and not
        // merely covered.
        Assert.Equal("MainMenu", Assert.Single(test.App.Scenes.All).Name);
    }
}
