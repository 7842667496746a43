using System.Text.Json;
using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.History;

/// <summary>Runs a kept match once more in a scene of its own. The bus tells it how fast, and how far.</summary>
public sealed class LocalReplay : Component
{
    readonly MatchSetup setup;
    readonly TickLog log;
    readonly Dictionary<int, ulong> sums;
    ReplaySession session = null!;
    bool hasStrayed, isOver;

    LocalReplay(MatchSetup setup, TickLog log, Dictionary<int, ulong> sums) => (this.setup, this.log, this.sums) = (setup, log, sums);

    /// <param name="folder">Without data of its own the replay takes today's; without checksums nobody looks whether it is true.</param>
    /// <exception cref="InvalidDataException">It can't be played; one line says why.</exception>
    public static LocalReplay Read(string folder)
    {
        try
        {
            string? db = Text(ReplayDataManager.Db), sums = Text(ReplayDataManager.Checksum);
            var content = db == null || db == ReplayDataManager.Kept
                ? GameData.Content : Content.Load(JsonSerializer.Deserialize<Dictionary<string, string>>(db)!);
            using var file = File.OpenRead(FileOf(ReplayDataManager.Replay));
            var log = TickLog.Load(file, new MatchRules(), out byte[] config);
            return new(content.NewMatch(config), log, sums == null ? [] : JsonSerializer.Deserialize<Dictionary<int, ulong>>(sums)!);
        }
        catch (Exception fault) when (fault is IOException or UnauthorizedAccessException or JsonException or DataException)
        {
            throw new InvalidDataException(fault.Message, fault);
        }

        string FileOf(string name) => Path.Combine(folder, name + ReplayDataManager.Extension);
        string? Text(string name) => File.Exists(FileOf(name)) ? File.ReadAllText(FileOf(name)) : null;
    }

    /// <summary>From the start, or from the start again. How the heroes were chosen is passed over.</summary>
    public void Play(App app)
    {
        var session = new ReplaySession(setup, log) { Skips = static frame => frame.Global.Status < GamePlayStatus.Prepare };
        var again = new LocalReplay(setup, log, sums) { session = session };
        session.TickClosed += again.Compare;
        var scene = new GameScene(session);
        scene.Root.Attach(again);
        scene.Root.Attach(new Listener(EventTypeName.REPLAY_SPEED, e => session.Speed = scene.World.Pace = ((FloatData)e.eventParams!).value));
        scene.Root.Attach(new Listener(EventTypeName.REPLAY_SLIDER, e => session.JumpTo(((FloatData)e.eventParams!).value)));
        app.Scenes.Load(scene);
    }

    /// <summary>Whoever left early never saw who won.</summary>
    protected override void OnUpdate(float time)
    {
        if (isOver || !session.IsOver) return;
        isOver = true;
        if (session.Verified.Global.Status < GamePlayStatus.Finished) MessagesUI.AddTo(Scene).AddMessage("录像到这里就结束了", "", MessageLevel.None);
    }

    /// <summary>Another version of the game may have other rules: then this isn't what was played.</summary>
    void Compare(Frame frame)
    {
        if (hasStrayed || !sums.TryGetValue(frame.Tick, out ulong sum) || sum == frame.Checksum()) return;
        hasStrayed = true;
        Log.Error($"The replay goes another way than the match, from tick {frame.Tick} at the latest");
    }
}
