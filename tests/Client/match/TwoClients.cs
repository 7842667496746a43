/*
 * Runs a match in which a full, silent app plays slot 0 and a bare session plays slot 1, both
 * linked to one in-process relay, so that tests can check what the first client shows and plays
 * when the second one acts. The constructor returns once the match has left the lobby and one more
 * second has passed. From then on, time moves only through Run, which SendMessage also uses.
 * Trace.Out is static and points to this instance's writer until Dispose resets it.
 */
using System.Runtime.CompilerServices;
using Velmora.Client.Match;
using Velmora.Screen.Storage;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

/// <summary>
/// A match of two clients over one relay. The first client has all its screens. The second one only sends and receives.
/// </summary>
sealed class TwoClients : IDisposable
{
    readonly Relay relay = new(new MatchRules());
    readonly RelaySession ownSession, otherSession;
    readonly StringWriter trace = new();
    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora");

    /// <param name="ping">round-trip time of both clients, in milliseconds</param>
    public TwoClients(int otherTeam, int ping = 60)
    {
        var config = GameData.Content.NewConfig();
        config.Seed = 3;
        config.MatchModeType = MatchModeType.CreateRoom;
        config.TeamSize = 3;
        config.PlayersCount = 6;
        // Six players minus the two clients leaves four bots.
        config.AiPlayerCount = 4;
        config.IsFillAi = true;
        config.LobbyTime = (Fp)0.5;
        ownSession = Client(0);
        otherSession = Client(1);
        // OtherInput is read at each poll, so a new value takes effect without further calls.
        // BitCast throws if Input is not exactly 16 bytes.
        otherSession.PollInput = _ => Unsafe.BitCast<Input, UInt128>(OtherInput);
        var preferences = new Preferences(Path.Combine(folder.FullName, "preferences.json"));
        App = new(preferences, silent: true) { Texts = { Language = "zh-CN" } };
        App.Preferences.SetText("local_emoticon_ids", "8&");
        UserManager.Instance.matchData.totalField = 9;                           // new players don't see all messages
        App.Sound.GetSound("signals/zh/quick_3")
            .Wait();        // files are read in the background, and time runs fast here
        LocalizationUtil.Use(App.Texts);
        Scene = new GameScene(ownSession);
        App.Scenes.Load(Scene);
        Join(ownSession, 0, team: 0);
        Join(otherSession, 1, otherTeam);
        TestScene.RunUntil(App, () => ownSession.Verified.Global.Status == GamePlayStatus.Game, () => Run(.1f));
        Run(1);
        Trace.Out = trace;
        // Subscribed after the start, so ReceivedMessages holds nothing from the lobby or the
        // first second.
        otherSession.Events.Subscribe<EventMessageBroadcast>(this, e => ReceivedMessages.Add(e.InputMessage));

        // Halves the round trip and converts it to seconds: a ping of 60 gives a delay of 0.03
        // each way.
        RelaySession Client(int slot) => new(new SimulatedLink(relay, config.ToByteArray(), slot, delay: ping / 2000.0),
            GameData.Content.NewMatch, slot);
    }

    public App App { get; }
    public GameScene Scene { get; }
    public List<InputMessageData> ReceivedMessages { get; } = [];

    /// <summary>Input of the second client.</summary>
    public Input OtherInput { get; set; }

    /// <summary>Whether the relay has stopped sending.</summary>
    public bool IsConnectionDown { get; set; }

    static void Join(Session player, int slot, int team)
    {
        var hero = GameData.Heroes[slot];
        player.SendRecord(slot, new RuntimePlayer
        {
            TeamID = team, HeroIndex = hero.Index, HeroName = hero.HeroName, HeroPrototype = hero.Prototype,
            Lock = true, IsConfirmStartGame = true, Nickname = "P" + slot,
        });
    }

    public void Run(float seconds)
    {
        // Whole frames at 60 per second: 0.1 seconds gives 6.
        for (int i = (int)MathF.Round(seconds * 60); i > 0; i--)
        {
            // Without new ticks from the relay, both clients still update, as they would during an
            // outage.
            if (!IsConnectionDown) relay.CloseTick();
            App.Update(1 / 60f);
            otherSession.Update(1 / 60.0);
        }
    }

    /// <summary>Sends a message from the second client, and returns what the first client shows and plays.</summary>
    public string[] SendMessage(InputMessageType type, InputMessageTeamType scope, int index = -1, string content = "")
    {
        trace.GetStringBuilder().Clear();
        otherSession.SendCommand(1, new InputMessageCommand
            { IsEnabled = true, Type = type, TeamType = scope, Index = index, Content = content });
        Run(.2f);
        var banner = Scene.Root.Find("quickMessageBroadcast");
        string[] shownMessages =
        [
            .. banner.Visible ? [banner.Find<Widget>("messageTxt").Text] : Array.Empty<string>(),
            .. Scene.Root.FindAll<Widget>("messageItem").Where(line => line.IsShown).Select(line => line.Text),
            .. Scene.World.Children.Where(child => child.GetComponent<EmoticonCat>() != null).Select(_ => "cat"),
        ];
        // The screen has been read by now; sounds count over the whole 8.2 seconds.
        Run(8);
        var playedSounds = trace.ToString().Split('\n').Where(line => line.Contains("signals/"));
        // A trace line ending in "signals/zh/quick_3" becomes "zh/quick_3". Trim also removes a
        // carriage return left by the split.
        return [.. shownMessages, .. playedSounds.Select(line => line.Split("signals/")[1].Trim())];
    }

    public void Dispose()
    {
        Trace.Out = null;
        App.Dispose();
        otherSession.Dispose();
        // Comes last because the app's preferences file lies in this folder.
        folder.Delete(true);
    }
}
