/*
 * Records local matches, then checks which of them are saved, how many are kept and whether
 * playback matches the recording. The constructor points the static replay settings at a temporary
 * folder, which SavedReplays lists and Dispose deletes. Most tests play a match with PlayAndLeave
 * or their own scene, leave it, and then examine the folder or play the replay through LocalReplay
 * and ReplaySession. The tick and checksum taken before leaving are the reference for an exact
 * playback.
 */
using System.Text.RegularExpressions;
using Velmora.Client.Match;
using Velmora.Client.History;
using Velmora.Client.Tests.Match;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.History;

public sealed class ReplayTests : IDisposable
{
    const float FrameTime = 1 / 60f;

    readonly TestScene test = new();
    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora");
    readonly List<string> errors = [];

    public ReplayTests()
    {
        // Only the parent of this folder exists so far. SavedReplays therefore treats a missing
        // folder as an empty list.
        ReplayDataManager.folderPath = Path.Combine(folder.FullName, "Replay");
        ReplayDataManager.supportReplay = true;
        UserManager.Instance.ObjectId = "own";
        Log.LineLogged += (kind, text) =>
        {
            if (kind == LogKind.Error) errors.Add(text);
        };
    }

    public void Dispose()
    {
        // The scene goes first, so that no match is still running when its folder is deleted.
        test.Dispose();
        folder.Delete(true);
    }

    string[] SavedReplays => Directory.Exists(ReplayDataManager.folderPath)
        ? Directory.GetDirectories(ReplayDataManager.folderPath) : [];

    /// <summary>
    /// Plays for some seconds and leaves twice, as impatient players do. Returns the last tick and its checksum.
    /// </summary>
    (int Tick, ulong Sum) PlayAndLeave(float seconds)
    {
        test.App.Scenes.Load(LocalMatch.CreateScene(GameData.Heroes[3], MatchModeType.AIMatching, 1, seed: 5));
        test.Run(seconds, FrameTime);
        var match = MatchSimulation.Session!;
        // The match runs one more second after this, so that the record becomes part of the
        // simulation, and of the recording, before the checksum is taken.
        match.SendRecord(0, LocalMatch.CreatePlayer(GameData.Heroes[3], 1, "a+b"));
        test.Run(1, FrameTime);
        // Read before leaving, while the session is still the running match. With 20 seconds
        // requested, this is the state after about 21.
        var lastTick = (match.Verified.Tick, match.Verified.Checksum());
        GameManager.Leave(test.App);
        GameManager.Leave(test.App);
        return lastTick;
    }

    sealed class OtherScene : Scene;

    [Theory]
    [InlineData(false, 0)]                                      // the player can still return to the match
    [InlineData(true, 1)]
    public void Closing_the_window_saves_a_replay_only_if_the_match_is_over(bool isOver, int replayCount)
    {
        test.App.Scenes.Load(LocalMatch.CreateScene(GameData.Heroes[3], MatchModeType.Solo, 0, seed: 5));
        test.Run(10, FrameTime);
        if (isOver) MatchSimulation.Send(new SurrenderCommand { IsSurrender = true });
        test.Run(1, FrameTime);
        Assert.Equal(isOver, MatchSimulation.Verified!.Global.Status == GamePlayStatus.Finished);
        // Replacing the scene ends the match without GameManager.Leave, as closing the window
        // does. One frame is then enough for the replay to be written.
        test.App.Scenes.Load(new OtherScene());
        test.Run(FrameTime, FrameTime);
        Assert.Equal(replayCount, SavedReplays.Length);
    }

    [Fact]
    public void Match_that_the_server_ends_early_is_saved_as_a_replay()
    {
        // The match is ended from the server's side by giving the link a reason to disconnect; the
        // player neither leaves nor surrenders.
        using var match = new TwoClients(otherTeam: 0);
        ((SimulatedLink)((RelaySession)MatchSimulation.Session!).Link).DisconnectReason = "an update";
        match.Run(.1f);
        Assert.Single(SavedReplays);
    }

    /// <param name="firstName">the name of the first replay, which is the time at which it was saved</param>
    [Theory, InlineData(1_700_000_000_000), InlineData(9_700_000_000_000)]
    public void Newest_fifty_replays_are_kept_although_the_clock_was_ahead(long firstName)
    {
        string GetFolder(int number) => Path.Combine(ReplayDataManager.folderPath, $"{firstName + number}");
        for (int number = 0; number < 60; number++) Directory.CreateDirectory(GetFolder(number));
        string otherFolder = Directory.CreateDirectory(Path.Combine(ReplayDataManager.folderPath, "mine")).FullName;
        PlayAndLeave(20);
        string[] replays = ReplayDataManager.Replays;
        Assert.Equal(50, replays.Length);
        // The 60 folders and the new replay make 61. The new one is first, followed by numbers 59
        // down to 11, which are 49 folders and complete the fifty.
        Assert.Equal((GetFolder(59), GetFolder(11)), (replays[1], replays[^1]));
        // A folder whose name isn't a number is neither counted nor removed.
        Assert.True(Directory.Exists(otherFolder));
    }

    [Fact]
    public void Replay_reproduces_a_match_to_its_last_checksum_despite_pauses_speeds_and_jumps()
    {
        var (tick, sum) = PlayAndLeave(20);
        Assert.Equal(["checksum.json", "db.json", "replay.json"],
            Directory.GetFiles(Assert.Single(SavedReplays)).Select(Path.GetFileName).Order());
        LocalReplay.Read(SavedReplays[0]).Play(test.App);
        test.Run(2, FrameTime);
        var replay = Assert.IsType<ReplaySession>(MatchSimulation.Session);
        Assert.Equal(RunMode.Replay, MatchSimulation.Mode);
        Assert.True(test.App.Scenes.All[^1].KeepsDisplayOn, "the display stays on for players who only watch");
        Assert.True(replay.Verified.Global.Status >= GamePlayStatus.Prepare, "the selection of heroes is skipped");
        // Ticks are counted only once the game proper has begun, so the preparation phase doesn't
        // disturb the measurements.
        TestScene.RunUntil(test.App, () => replay.Verified.Global.Status >= GamePlayStatus.Game,
            () => test.Run(FrameTime, FrameTime));
        test.Run(.1f, FrameTime);
        Assert.Equal("own", replay.Verified.Get<PlayerData>(GameManager.GetLocalPlayer()).UserId.ToString());

        int playedTicks = CountTicks(1);
        // Normal speed is 60 ticks per second. The tolerance of 2 allows for frames that don't
        // line up with ticks.
        Assert.Equal(60, playedTicks, 2.0);
        test.App.Stage.Tap("pause");
        // The speed is changed while paused: it must not resume playback, but must apply
        // afterwards, giving 4 × 60 = 240 ticks in a second.
        for (int tap = 0; tap < 4; tap++) test.App.Stage.Tap("speedDropdown");          // 1.5, 2, 3, 4
        Assert.Equal(0, CountTicks(1));
        test.App.Stage.Tap("pause");
        Assert.Equal(240, CountTicks(1), 4.0);
        // The fifth tap wraps around from 4 to the slowest speed, .5, hence 30 ticks.
        test.App.Stage.Tap("speedDropdown");
        Assert.Equal(30, CountTicks(1), 2.0);

        var view = test.App.Scenes.All[^1].Root.GetComponentInChildren<ReplayControlView>()!;
        double progress = replay.Progress;
        // About 330 of some 1260 ticks have been played by now, so .1 lies behind the current
        // position. Such a jump back must leave the progress unchanged.
        view.OnSliderChanged(.1f);
        test.Run(FrameTime, FrameTime);
        Assert.Equal(progress, replay.Progress, .01);
        view.OnSliderChanged(1);
        test.Run(1, FrameTime);
        // The jump to the end still simulates every tick up to the last, since an equal checksum
        // requires the same state as in the match.
        Assert.Equal((tick, sum), (replay.Verified.Tick, replay.Verified.Checksum()));
        var toast = Assert.Single(MessagesUI.AddTo(test.App.Scenes.All[^1]).Toasts);
        Assert.Equal("录像到这里就结束了", ((Widget)toast).Text);
        Assert.DoesNotContain(errors, error => error.Contains("replay"));

        int CountTicks(float seconds)
        {
            int firstTick = replay.Verified.Tick;
            test.Run(seconds, FrameTime);
            return replay.Verified.Tick - firstTick;
        }
    }

    /// <summary>The other version had other rules for fights, and perhaps data that this one can't read.</summary>
    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void Replay_of_another_version_says_where_it_differs_from_the_match(bool isDataReadable)
    {
        PlayAndLeave(20);
        string data = Path.Combine(SavedReplays[0], "db.json"), sums = Path.Combine(SavedReplays[0], "checksum.json");
        // Replaces the recorded game data with a file that has almost none of the expected
        // content.
        if (!isDataReadable) File.WriteAllText(data, """{ "bots/bots.json": "{}" }""");
        // Turns each number after a colon into 1, for example ":48213" into ":1". The file stays
        // readable, but its checksums no longer agree with the simulation.
        File.WriteAllText(sums, Regex.Replace(File.ReadAllText(sums), ":[0-9]+", ":1"));
        LocalReplay.Read(SavedReplays[0]).Play(test.App);
        test.Run(3, FrameTime);
        // Many checksums differ, yet the message must appear only once.
        var toast = Assert.Single(MessagesUI.AddTo(test.App.Scenes.All[^1]).Toasts);
        Assert.Equal("录像来自其他版本，从这里开始与原比赛不同", ((Widget)toast).Text);
    }

    /// <summary>The settings change the match directly, so the recording can't repeat it.</summary>
    [Theory]
    [InlineData(false, 1)]
    [InlineData(true, 0)]
    public void Practice_match_is_only_saved_if_its_minions_were_never_switched(bool isSwitched, int replayCount)
    {
        test.App.Scenes.Load(LocalMatch.CreateScene(GameData.Heroes[3], MatchModeType.Practice, 1, seed: 5));
        test.Run(10, FrameTime);
        // The practice menu is opened first, because the minion switch is inside it. In the other
        // case the list is empty and nothing is tapped.
        foreach (string button in isSwitched ? (string[])["practiceBtn", "showMinion"] : [])
        {
            test.App.Stage.Tap(button);
            test.Run(.1f, FrameTime);
        }
        GameManager.Leave(test.App);
        Assert.Equal(replayCount, SavedReplays.Length);
    }

    /// <summary>Folders that aren't replays, and damaged replays, must do no harm.</summary>
    [Fact]
    public void Replay_list_starts_with_the_newest_and_rejects_damaged_replays()
    {
        // Only the first two names are valid for replays. They are 60,000 milliseconds apart, so
        // their labels differ although these show only minutes.
        foreach (string name in (string[])["1798064757850", "1798064817850", "notes", "99", "1798064757851.new"])
            Directory.CreateDirectory(Path.Combine(ReplayDataManager.folderPath, name));
        foreach (string file in (string[])["replay.json", "db.json"])
            File.WriteAllText(Path.Combine(ReplayDataManager.folderPath, "1798064817850", file), "{ \"x\": \"y\" }");
        var view = Panel.GetOrCreate<ReplayView>(test.Scene);
        view.Open();
        test.Run(.5f, .05f);
        var rows = view.Widgets.Find<ScrollList>("content");
        var names = rows.Children.Where(row => row.Visible).Select(row => row.Find<Widget>("nameTxt").Text);
        Assert.Equal([FormatTime(1798064817), FormatTime(1798064757)], names);
        // Reading must fail with the same exception for each folder, whether its files are absent
        // or hold unexpected JSON.
        foreach (string folder in Directory.GetDirectories(ReplayDataManager.folderPath))
            Assert.Throws<InvalidDataException>(() => LocalReplay.Read(folder));
        test.App.Stage.Tap(rows.Children[0].Find("deleteBtn"));
        test.Run(.1f, .05f);
        // Deleting the top row removes its folder too: one of two rows and four of five folders
        // remain.
        Assert.Equal((1, 4), (rows.Count, SavedReplays.Length));

        // Folder names are in milliseconds and this takes seconds, so 1798064817850 becomes
        // 1798064817. Local time is used as in the list, which keeps the test independent of the
        // time zone.
        static string FormatTime(long seconds) =>
            DateTimeOffset.FromUnixTimeSeconds(seconds).LocalDateTime.ToString("MM-dd HH:mm");
    }
}
