using System.Text.Json;
using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.History;

/// <summary>Plays a saved replay in its own scene. Events of the bus control the speed and the position.</summary>
public sealed class LocalReplay : Component
{
    readonly MatchSetup setup;
    readonly TickLog log;
    readonly Dictionary<int, ulong> checksums;
    ReplaySession session = null!;
    bool hasDiverged, isOver;

    LocalReplay(MatchSetup setup, TickLog log, Dictionary<int, ulong> checksums)
    {
        this.setup = setup;
        this.log = log;
        this.checksums = checksums;
    }

    /// <param name="folder">
    /// the folder of the replay. If it contains no game data, the current data are used. If it contains no checksums,
    /// the replay isn't verified.
    /// </param>
    /// <exception cref="InvalidDataException">The replay can't be played. The message is a single line.</exception>
    public static LocalReplay Read(string folder)
    {
        try
        {
            string? db = Text(ReplayDataManager.Db);
            var content = db == null || db == ReplayDataManager.PackedData
                ? GameData.Content : ReadData(JsonSerializer.Deserialize<Dictionary<string, string>>(db)!);
            using var file = File.OpenRead(FileOf(ReplayDataManager.Replay));
            var log = TickLog.Load(file, new MatchRules(), out byte[] config);
            string checksums = Text(ReplayDataManager.Checksum) ?? "{}";
            return new(content.NewMatch(config), log, JsonSerializer.Deserialize<Dictionary<int, ulong>>(checksums)!);
        }
        catch (Exception error)
            when (error is IOException or UnauthorizedAccessException or JsonException or DataException)
        {
            throw new InvalidDataException(error.Message, error);
        }

        string FileOf(string name) => Path.Combine(folder, name + ReplayDataManager.Extension);
        string? Text(string name) => File.Exists(FileOf(name)) ? File.ReadAllText(FileOf(name)) : null;
    }

    /// <summary>
    /// Reads the data of the version that has saved the replay. If this version can't read them, returns its own data.
    /// </summary>
    static Content ReadData(Dictionary<string, string> textsByPath)
    {
        try
        {
            return Content.Load(textsByPath);
        }
        catch (DataException error)
        {
            Log.Warning("The replay's data are from another version, so it is played with the current data: "
                + error.Message.Split('\n')[0]);
            return GameData.Content;
        }
    }

    /// <summary>Plays the replay from the beginning. The selection of heroes is skipped.</summary>
    public void Play(App app)
    {
        var session = new ReplaySession(setup, log)
        {
            ShouldSkip = static frame => frame.Global.Status < GamePlayStatus.Prepare,
        };
        // When the replay starts again, the old scene destroys this component, so the new one gets a copy.
        var replay = new LocalReplay(setup, log, checksums) { session = session };
        session.TickVerified += replay.Compare;
        var scene = new GameScene(session);
        scene.Root.Attach(replay);
        scene.Root.Attach(new Listener(EventTypeName.REPLAY_SPEED, e =>
        {
            float speed = ((FloatData)e.eventParams!).value;
            scene.World.TimeScale = speed;
            session.Speed = speed;
        }));
        scene.Root.Attach(new Listener(EventTypeName.REPLAY_SLIDER,
            e => session.JumpTo(((FloatData)e.eventParams!).value)));
        app.Scenes.Load(scene);
    }

    /// <summary>Shows a message if the replay ends early, because the player had left the match.</summary>
    protected override void OnUpdate(float time)
    {
        if (isOver || !session.IsOver) return;
        isOver = true;
        if (session.Verified.Global.Status < GamePlayStatus.Finished)
            MessagesUI.AddTo(Scene).AddMessage("录像到这里就结束了", "", MessageLevel.None);
    }

    /// <summary>
    /// Notifies the player of the first difference from the original match. Other versions have other rules for fights.
    /// </summary>
    void Compare(Frame frame)
    {
        if (hasDiverged || !checksums.TryGetValue(frame.Tick, out ulong checksum) || checksum == frame.Checksum())
            return;
        hasDiverged = true;
        Log.Error($"The replay differs from the original match, from tick {frame.Tick} or earlier");
        MessagesUI.AddTo(Scene).AddMessage("录像来自其他版本，从这里开始与原比赛不同", "", MessageLevel.None);
    }
}
