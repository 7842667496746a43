using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Core;

/// <summary>
/// Detects within three seconds that the client is offline, on every screen. The server sends a heartbeat each second.
/// If none arrives, the client sends a request. Matches have a separate connection, which is monitored, too.
/// </summary>
public sealed class ConnectivityMonitor
{
    /// <summary>
    /// Seconds without a message from the server after which the client sends a probe: a request that only tests the
    /// connection.
    /// </summary>
    const float MaxQuietSeconds = 2.1f;

    const float SecondsBetweenProbes = 1;

    /// <summary>Seconds without a response to probes after which the client counts as offline.</summary>
    const float MaxUnansweredSeconds = .8f;

    /// <summary>Seconds without data from a match after which it counts as stalled.</summary>
    const float MaxStalledSeconds = 1.7f;

    /// <summary>Seconds for which the server can't store anything before the player is told.</summary>
    const float MaxUnsavedSeconds = 2.5f;

    App? watchedApp;
    Task<bool>? probe;
    float secondsUnanswered, secondsAtLastProbe, matchStalledSeconds;

    /// <summary>Whether the client has been offline long enough to tell the player.</summary>
    public bool IsOffline => secondsUnanswered > MaxUnansweredSeconds || IsMatchStalled;

    /// <summary>
    /// Whether the server responds, but can't store what the player does, for example because its disk is full.
    /// </summary>
    public bool IsUnableToSave => Cloud.ConnectionOrNull?.TimeWithoutSaving.TotalSeconds > MaxUnsavedSeconds;

    /// <summary>Whether the server is so busy that the player has to wait for a turn to sign in.</summary>
    public bool IsInLoginQueue { get; set; }

    /// <summary>Whether the running match gets no data, so that its state is out of date.</summary>
    public bool IsMatchStalled => matchStalledSeconds > MaxStalledSeconds;

    /// <summary>
    /// The UDP port of a match that never begins on this device although the server responds. Null if there is no such
    /// match.
    /// </summary>
    public int? BlockedPort =>
        secondsUnanswered == 0 && RunningMatches.Current is RelaySession { Link: NetworkLink { IsBlocked: true } link }
            ? link.Ticket.Port : null;

    /// <summary>Tells the player what they can do about <see cref="BlockedPort"/>; null if there is none.</summary>
    public LocalizedText? BlockedPortAdvice => BlockedPort is { } port
        ? new("UDP端口{0}被挡住了，对局进不来。在防火墙里放行它，换个网络，或请开服务器的人打开它", port) : null;

    /// <summary>Starts monitoring. The state is updated in each rendered frame of the app.</summary>
    public void Watch(App app)
    {
        if (watchedApp == app) return;
        watchedApp?.Scheduler.Cancel(this);
        watchedApp = app;
        app.Scheduler.Every(this, 0, () => Step(app.FrameTime));
    }

    /// <summary>Updates the state for each rendered frame.</summary>
    void Step(float time)
    {
        bool isStalled = RunningMatches.Current is RelaySession
        {
            IsStalled: true,
            Verified.Global.Status: not GamePlayStatus.Finished
        };
        matchStalledSeconds = isStalled ? matchStalledSeconds + time : 0;
        if (Cloud.ConnectionOrNull is not { } connection) return;
        bool isQuiet = connection.TimeSinceLastMessage.TotalSeconds > MaxQuietSeconds
            || connection.TimeWithoutResponse.TotalSeconds > MaxQuietSeconds;
        if (connection.SignedIn == null || !isQuiet || probe is { IsCompleted: true, Result: true })
        {
            probe = null;
            secondsUnanswered = secondsAtLastProbe = 0;
        }
        else if (probe == null || probe.IsCompleted && secondsUnanswered > secondsAtLastProbe + SecondsBetweenProbes)
        {
            probe = SendProbe(connection);
            secondsAtLastProbe = secondsUnanswered;
        }
        else secondsUnanswered += time;
    }

    /// <summary>Sends a small request, which any server can answer at once.</summary>
    static async Task<bool> SendProbe(Connection connection)
    {
        try { return await connection.Request(new AskRegions()).ConfigureAwait(false) != null; }
        catch (Exception exception) when (exception is CloudException or OperationCanceledException) { return false; }
    }
}
