using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>How the running match gets its ticks.</summary>
public enum RunMode { Multiplayer, Local, Replay, Spectating }

/// <summary>The match that runs on this machine, as all its views ask for it.</summary>
public static class MatchSimulation
{
    public static Session? Session => RunningMatches.Current;

    public static RunMode Mode => Session switch
    {
        LocalSession => RunMode.Local,
        ReplaySession => RunMode.Replay,
        { LocalSlots.Count: 0 } => RunMode.Spectating,
        _ => RunMode.Multiplayer,
    };

    /// <summary>Replays and matches of others: somebody else's hero is followed.</summary>
    public static bool IsWatching => Mode is RunMode.Replay or RunMode.Spectating;

    /// <summary>For what is drawn. Fetch it each time: the two frames change places.</summary>
    public static Frame? Predicted => Session?.Predicted;

    /// <summary>For what is decided.</summary>
    public static Frame? Verified => Session?.Verified;

    public static MatchModeType ModeType => Verified?.Config.MatchModeType ?? MatchModeType.Matching;

    /// <summary>A command of this device's player. Commands wait in line, one a tick.</summary>
    public static void Send(IWire command)
    {
        if (Session is { LocalSlots: [var slot, ..] } session) session.SendCommand(slot, command);
    }
}
