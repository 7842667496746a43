using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Where the running match gets its ticks from.</summary>
public enum RunMode { Multiplayer, Local, Replay, Spectating }

/// <summary>The match that runs in this client.</summary>
public static class MatchSimulation
{
    public static Session? Session => RunningMatches.Current;

    /// <summary>Where the running match gets its ticks from.</summary>
    public static RunMode Mode => Session switch
    {
        LocalSession => RunMode.Local,
        ReplaySession => RunMode.Replay,
        { LocalSlots.Count: 0 } => RunMode.Spectating,
        _ => RunMode.Multiplayer,
    };

    /// <summary>Whether the player watches a replay or another player's match.</summary>
    public static bool IsWatching => Mode is RunMode.Replay or RunMode.Spectating;

    /// <summary>
    /// The predicted frame, for drawing. Read this property each time instead of keeping the frame: the session may
    /// use another object after each update.
    /// </summary>
    public static Frame? Predicted => Session?.Predicted;

    /// <summary>The verified frame, for decisions. It never contains mispredictions.</summary>
    public static Frame? Verified => Session?.Verified;

    /// <summary>The mode that the players have chosen, such as the tutorial or a ladder match.</summary>
    public static MatchModeType ModeType => Verified?.Config.MatchModeType ?? MatchModeType.Matching;

    /// <summary>Sends a command of the local player. The session queues commands and handles one per tick.</summary>
    public static void Send(INetworkMessage command)
    {
        if (Session is { LocalSlots: [var slot, ..] } session) session.SendCommand(slot, command);
    }
}
