using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>
/// All clients of a match in one process. Each client is a player or a spectator. In every tick, its frame must be the
/// same as in a run without a network, which also prints what happens.
/// </summary>
/// <param name="ticks">maximum length of the match in ticks</param>
/// <param name="endStatus">status at which the run ends</param>
sealed class ClientGroup(int size, int ticks, GamePlayStatus endStatus, TextWriter output) : IDisposable
{
    readonly RelaySession?[] sessions = new RelaySession?[size];
    readonly IPlayer?[] players = new IPlayer?[size];
    readonly List<ulong> checksums = [];
    readonly TickInput closedInput = new();
    StraightRun? referenceRun;

    /// <summary>Converts a player's record to the message that the relay expects.</summary>
    public Func<RuntimePlayer, INetworkMessage> CreateMessage { get; init; } = static player => player;

    /// <summary>
    /// The first difference between a client and the run without a network, or null if there is none.
    /// </summary>
    public string? Difference { get; private set; }

    /// <summary>Checksum of the last tick.</summary>
    public ulong FinalChecksum => checksums[^1];

    bool IsReferenceRunOver =>
        referenceRun != null
            && (referenceRun.Verified.Tick >= ticks || referenceRun.Verified.Global.Status >= endStatus);

    /// <summary>Whether all clients have finished the match, or one of them differs.</summary>
    public bool IsOver =>
        Difference != null || IsReferenceRunOver && sessions.All(s => s!.Verified.Tick >= checksums.Count);

    /// <summary>
    /// Starts or restarts a client. The client receives the settings and all ticks of the match over its link.
    /// </summary>
    public void Join(int client, Content content, IRelayLink link, int slot, IPlayer? player)
    {
        sessions[client]?.Dispose();
        players[client] = player;
        var session = new RelaySession(link, content.NewMatch, player != null ? [slot] : [])
        {
            PollInput = _ => player!.NextInput()
        };
        sessions[client] = session;
        int lastTick = 0;
        session.TickVerified += frame =>
        {
            if (frame.Tick <= lastTick) Restart();   // the match has moved to a server that has fewer of its ticks
            lastTick = frame.Tick;
            ContinueReferenceRun(frame.Tick, session.Setup, link.Log);
            if (frame.Tick <= checksums.Count && frame.Checksum() != checksums[frame.Tick - 1])
                Difference ??= $"tick {frame.Tick}: client {client} is out of sync: "
                    + $"{DescribeDifference(frame, link.Log)}";
        };
        if (player != null) session.SendRecord(slot, CreateMessage(player.Record));
    }

    void Restart()
    {
        referenceRun?.Dispose();
        referenceRun = null;
        checksums.Clear();
    }

    /// <summary>Continues the run without a network up to a tick.</summary>
    void ContinueReferenceRun(int tick, MatchSetup setup, TickLog log)
    {
        referenceRun ??= new(setup, output);
        while (checksums.Count < tick && !IsReferenceRunOver)
        {
            log.Read(log[checksums.Count], closedInput);
            referenceRun.Step(closedInput);
            checksums.Add(referenceRun.Verified.Checksum());
        }
    }

    /// <summary>Replays the match up to a frame, and returns the first field that differs.</summary>
    string? DescribeDifference(Frame frame, TickLog log)
    {
        using var replay = referenceRun!.Setup.FirstFrame();
        var input = new TickInput();
        while (replay.Tick < frame.Tick)
        {
            log.Read(log[replay.Tick], input);
            replay.Step(input, verified: true);
        }
        return replay.Difference(frame);
    }

    public void Update(double seconds)
    {
        for (int i = 0; i < size; i++)
        {
            var session = sessions[i]!;
            if (players[i] is { } player && session.LocalSlots is [var slot])
            {
                if (player.NextCommand() is { } command) session.SendCommand(slot, command);
                if (player.NextRecord(session.Verified) is { } newRecord)
                    session.SendRecord(slot, CreateMessage(newRecord));
            }
            session.Update(seconds);
        }
    }

    /// <returns>exit code of the program</returns>
    public int Finish(string? recordingFile, string? dumpFile)
    {
        if (Difference != null) Console.Error.WriteLine(Difference);
        referenceRun!.Finish(recordingFile, dumpFile);
        return Difference != null || Log.ErrorCount > 0 ? 1 : 0;
    }

    public void Dispose()
    {
        foreach (var session in sessions) session?.Dispose();
        referenceRun?.Dispose();
    }
}
