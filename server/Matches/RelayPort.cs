using System.Collections.Concurrent;
using LiteNetLib;
using LiteNetLib.Utils;

namespace Velmora.Server;

/// <summary>
/// The matches that share a port. One thread closes their ticks, and only this thread may touch them. Other threads
/// pass their work to <see cref="Enqueue"/>.
/// </summary>
sealed class RelayPort : IDisposable, INetLogger
{
    static readonly TimeSpan maxDelay = TimeSpan.FromSeconds(0.25);

    /// <summary>Maximum packets to read before the clock is checked again.</summary>
    const int PacketsPerClockCheck = 50;

    /// <summary>
    /// Maximum fragments of a message, 1 KB each: enough for a player's record. Up to 64 incomplete messages are kept
    /// for each client.
    /// </summary>
    const int MaxFragments = 3;

    static readonly TimeSpan idleSleep = TimeSpan.FromMilliseconds(1);

    readonly TimeSpan tickDuration;
    readonly TimeProvider clock;
    readonly ServerMetrics metrics;
    readonly ILogger log;
    readonly LiteNetManager net;
    readonly PacketFilter packetFilter;
    readonly Thread thread;
    readonly ConcurrentQueue<Action> queuedActions = new();
    readonly AutoResetEvent wakeSignal = new(false);
    readonly Dictionary<string, NetworkMatch> matches = [];

    /// <summary>Raised when a match is over, on a thread of its own, so no tick waits for the handlers.</summary>
    public event Action<NetworkMatch>? Ended;

    /// <summary>Raised when a player becomes a spectator here, on the thread of the ticks.</summary>
    public event Action<string>? SpectatorJoined;

    /// <summary>The last new sender with a valid pass.</summary>
    (NetworkMatch Match, MatchPass Pass, PacketCipher Cipher)? lastNewSender;

    volatile bool isDisposed;

    /// <summary>Whether any player has ever connected to this port.</summary>
    bool isReachable;

    /// <summary>Returns null if another program uses this port.</summary>
    public static RelayPort? Create(int port, TimeProvider clock, double speed, ServerMetrics metrics, ILogger log)
    {
        var relay = new RelayPort(clock, speed, metrics, log);
        if (!relay.net.StartInManualMode(port)) return null;
        relay.thread.Start();
        return relay;
    }

    RelayPort(TimeProvider clock, double speed, ServerMetrics metrics, ILogger log)
    {
        tickDuration = TimeSpan.FromSeconds(1 / (speed * RelayPackets.TicksPerSecond));
        this.clock = clock;
        this.metrics = metrics;
        this.log = log;
        var listener = new EventBasedLiteNetListener();
        listener.ConnectionRequestEvent += HandleConnectionRequest;
        listener.NetworkReceiveEvent += (peer, packet, _) => Receive(peer, packet);
        listener.PeerDisconnectedEvent += (peer, info) =>
        {
            bool isPermanent = info.Reason == DisconnectReason.RemoteConnectionClose;
            if (peer.Tag is MatchClient client) client.Match.Leave(client, isPermanent);
        };
        packetFilter = new(UsePass);
        net = new(listener, packetFilter) { AutoRecycle = true, UseNativeSockets = true, ReuseAddress = false,
            MaxPacketPerManualReceive = PacketsPerClockCheck };
        NetDebug.Logger = this;
        thread = new(Run) { IsBackground = true, Name = "matches" };
    }

    public int Port => net.LocalPort;
    public int MatchCount => matches.Count;

    /// <summary>
    /// Ignores the network library's log. It reports invalid packets, which anybody can send, and ports in use, which
    /// the server reports itself.
    /// </summary>
    void INetLogger.WriteNet(NetLogLevel level, string text, params object[] parts) { }

    public void Enqueue(Action action)
    {
        queuedActions.Enqueue(action);
        wakeSignal.Set();
    }

    /// <summary>
    /// Adds a match. Does nothing if the match already runs here. A match that has moved to another server and back
    /// replaces the old one.
    /// </summary>
    public void AddMatch(NetworkMatch match)
    {
        CloseMovedMatch(match.Id, match.Moves);
        Enqueue(() => matches.TryAdd(match.Id, match));
    }

    /// <summary>Closes a match that has moved to another server. Its clients then ask where it continues.</summary>
    /// <param name="moves">
    /// How often the match has moved. A match here that has moved as often is current and stays open.
    /// </param>
    public void CloseMovedMatch(string match, int moves) => Enqueue(() =>
    {
        if (!matches.TryGetValue(match, out var networkMatch) || networkMatch.Moves >= moves) return;
        matches.Remove(match);
        networkMatch.Close();
    });

    /// <summary>Removes a player who has left the match permanently, even if they are still connected.</summary>
    public void RemovePlayer(string match, int slot) => Enqueue(() =>
    {
        if (matches.TryGetValue(match, out var networkMatch)) networkMatch.RemovePlayer(slot);
    });

    /// <summary>Removes a spectator from all matches here, because they watch a match on another port.</summary>
    public void RemoveSpectator(string player) => Enqueue(() => RemoveSpectatorFromAll(player));

    void RemoveSpectatorFromAll(string player)
    {
        foreach (var match in matches.Values) match.RemoveSpectator(player);
    }

    public Task<string[]> GetRunning()
    {
        var running = new TaskCompletionSource<string[]>(TaskCreationOptions.RunContinuationsAsynchronously);
        Enqueue(() => running.SetResult([.. matches.Keys]));
        return running.Task;
    }

    void Run()
    {
        CallerContext.ClearCurrent();                    // not charged to the player for whom the port was opened
        long start = clock.GetTimestamp(), lastUpdate = start;
        for (var nextTickTime = tickDuration; !isDisposed;)
        {
            if (matches.Count == 0)
            {
                wakeSignal.WaitOne();
                nextTickTime = clock.GetElapsedTime(start) + tickDuration;
            }
            while (queuedActions.TryDequeue(out var action)) RunSafely(action);
            bool isFlooded = ReadPackets(() => clock.GetElapsedTime(start) < nextTickTime);
            var now = clock.GetElapsedTime(start);
            // Skip ticks that are long past, but always close the next one.
            if (now - nextTickTime > maxDelay) nextTickTime = now;
            for (; nextTickTime <= now; nextTickTime += tickDuration)
            {
                metrics.RecordTick(now - nextTickTime);
                CloseTicks();
            }
            net.ManualUpdate((float)clock.GetElapsedTime(lastUpdate).TotalMilliseconds);
            lastUpdate = clock.GetTimestamp();
            var remainingTime = nextTickTime - clock.GetElapsedTime(start);
            // The system buffers few packets, and a flood would push out those of the players.
            if (isFlooded && remainingTime > idleSleep) remainingTime = idleSleep;
            // Round up, because a sleep of 0 ms returns at once.
            if (remainingTime > TimeSpan.Zero) Thread.Sleep((int)Math.Ceiling(remainingTime.TotalMilliseconds));
        }
        net.Stop();
    }

    /// <summary>
    /// Reads packets until the next tick is due. The remaining packets wait in the system's buffer, or are lost if it
    /// is full, because ticks come first.
    /// </summary>
    /// <returns>Whether the port is being flooded.</returns>
    bool ReadPackets(Func<bool> hasTime)
    {
        net.MaxFragmentsCount = MaxFragments;     // only while reading, because the server may send longer messages
        int packetCount;
        bool isFlooded = false;
        do
        {
            net.PollEvents();
            (packetCount, bool hasNewFlood) = packetFilter.GetAndResetCounters();
            isFlooded |= hasNewFlood;
        }
        while (packetCount >= PacketsPerClockCheck && hasTime());
        net.MaxFragmentsCount = ushort.MaxValue;
        return isFlooded;
    }

    /// <summary>
    /// Runs an action and logs its exceptions. An unhandled one would end the program, and with it all matches.
    /// </summary>
    void RunSafely(Action action)
    {
        try { action(); }
        catch (Exception exception)
        {
            log.LogError(ServerLog.CausedByPlayers, exception, "Unhandled exception in a match");
        }
    }

    void CloseTicks()
    {
        packetFilter.Tick();
        foreach (var match in matches.Values)
        {
            bool isOver;
            try
            {
                match.Tick();
                isOver = match.IsOver;
            }
            catch (Exception exception)                 // the other matches continue
            {
                log.LogError(exception, "Match {Match} aborted by an unhandled exception", match.Id);
                isOver = true;
            }
            if (!isOver || !matches.Remove(match.Id)) continue;
            match.End();
            // After a restart, players often don't return to their old match.
            if (!isReachable && !match.IsAbandoned)
                log.LogWarning("Nobody has reached a match on this server yet. "
                    + "Check that port {Port} is open for UDP, not only for TCP", Port);
            Task.Run(() => Ended?.Invoke(match));
        }
    }

    /// <summary>
    /// Uses up the pass of a new sender. Anybody can send any number of invalid passes, so the server ignores them: it
    /// sends, stores and logs nothing.
    /// </summary>
    /// <returns>The cipher of the connection, or null if the pass is invalid, expired or used already.</returns>
    PacketCipher? UsePass(ReadOnlySpan<byte> bytes)
    {
        var pass = MatchPass.Read(bytes);
        if (pass.ExpiresAt <= clock.GetUtcNow().ToUnixTimeMilliseconds()) return null;
        if (!matches.TryGetValue(pass.Match, out var match)) return null;
        var cipher = match.UsePass(bytes);
        if (cipher == null) return null;
        lastNewSender = (match, pass, cipher);
        return cipher;
    }

    /// <summary>Handles a connection request. It is only accepted in the packet that contained the pass.</summary>
    void HandleConnectionRequest(LiteConnectionRequest request)
    {
        if (lastNewSender is not var (match, pass, cipher) || cipher != packetFilter.NewSenderCipher
            || request.Data.AvailableBytes != RelayPackets.HelloBytes)
        {
            request.RejectForce();
            return;
        }
        // Spectators have a single connection: a new one replaces the last.
        if (pass.Slot < 0)
        {
            RemoveSpectatorFromAll(pass.AccountId);
            SpectatorJoined?.Invoke(pass.AccountId);
        }
        isReachable = true;
        var peer = request.Accept();
        packetFilter.Add(peer, pass.AccountId, cipher);
        match.Accept(peer, pass, request.Data.GetRemainingBytesSpan());
    }

    static void Receive(LiteNetPeer peer, NetDataReader packet)
    {
        if (peer.Tag is MatchClient client) client.Match.Receive(client, packet);
    }

    public void Dispose()
    {
        isDisposed = true;
        wakeSignal.Set();
        thread.Join();
    }
}
