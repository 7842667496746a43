using System.Collections.Concurrent;
using LiteNetLib;
using LiteNetLib.Utils;

namespace Velmora.Server;

/// <summary>
/// The matches that share a port. One thread closes their ticks, and only this thread may touch them. Everybody else passes their work to <see
/// cref="Do"/>.
/// </summary>
sealed class RelayPort : IDisposable, INetLogger
{
    static readonly TimeSpan mostBehind = TimeSpan.FromSeconds(0.25);
    static readonly byte[] refusal = [0];

    /// <summary>Maximum packets to read before the clock is checked again.</summary>
    const int MostPackets = 50;

    /// <summary>
    /// Maximum fragments of a message, 1 KB each: enough for a player's record. Up to 64 incomplete messages are kept for each client.
    /// </summary>
    const int MostPieces = 3;

    static readonly TimeSpan shortly = TimeSpan.FromMilliseconds(1);

    readonly TimeSpan tick;
    readonly TimeProvider clock;
    readonly Gauges gauges;
    readonly ILogger log;
    readonly LiteNetManager net;
    readonly Doorkeeper door;
    readonly Thread thread;
    readonly ConcurrentQueue<Action> waiting = new();
    readonly AutoResetEvent wanted = new(false);
    readonly Dictionary<string, NetworkMatch> matches = [];

    /// <summary>Raised when a match is over, on a thread of its own, so no tick waits for the handlers.</summary>
    public event Action<NetworkMatch>? Ended;

    /// <summary>Raised when a player becomes a spectator here, on the thread of the ticks.</summary>
    public event Action<string>? Watched;

    volatile bool isOver;

    /// <summary>Returns null if another program uses this port.</summary>
    public static RelayPort? Open(int port, TimeProvider clock, double speed, Gauges gauges, ILogger log)
    {
        var relay = new RelayPort(clock, speed, gauges, log);
        if (!relay.net.StartInManualMode(port)) return null;
        relay.thread.Start();
        return relay;
    }

    RelayPort(TimeProvider clock, double speed, Gauges gauges, ILogger log)
    {
        tick = TimeSpan.FromSeconds(1 / (speed * RelayPackets.TicksPerSecond));
        (this.clock, this.gauges, this.log) = (clock, gauges, log);
        var listener = new EventBasedLiteNetListener();
        listener.ConnectionRequestEvent += Open;
        listener.NetworkReceiveEvent += (peer, packet, _) => Receive(peer, packet);
        listener.PeerDisconnectedEvent += (peer, why) =>
        {
            if (peer.Tag is Guest guest) guest.Match.Leave(guest, isForGood: why.Reason == DisconnectReason.RemoteConnectionClose);
        };
        door = new(static from => from is LiteNetPeer,
            packet => packet.Length > NetworkMatch.HelloBytes && MatchFor(packet[^NetworkMatch.HelloBytes..], out _) != null);
        net = new(listener, door) { AutoRecycle = true, UseNativeSockets = true, ReuseAddress = false, MaxPacketPerManualReceive = MostPackets };
        NetDebug.Logger = this;
        thread = new(Run) { IsBackground = true, Name = "matches" };
    }

    public int Port => net.LocalPort;
    public int Matches => matches.Count;

    /// <summary>
    /// Ignores these messages: they complain about invalid packets, which anybody can send. The caller learns that a port is taken.
    /// </summary>
    void INetLogger.WriteNet(NetLogLevel level, string text, params object[] parts) { }

    public void Do(Action action)
    {
        waiting.Enqueue(action);
        wanted.Set();
    }

    /// <summary>Adds a match. Does nothing if the match already runs here, unless it has been elsewhere meanwhile.</summary>
    public void Host(NetworkMatch match)
    {
        Leave(match.Id, match.Moves);
        Do(() => matches.TryAdd(match.Id, match));
    }

    /// <summary>Closes a match that has moved to another server since it came here. Its clients then ask where it is.</summary>
    /// <param name="moves">How often it had moved by then.</param>
    public void Leave(string match, int moves) => Do(() =>
    {
        if (matches.TryGetValue(match, out var left) && left.Moves < moves && matches.Remove(match)) left.Close();
    });

    /// <summary>Removes a player who has left the match for good, whatever their connection does.</summary>
    public void Dismiss(string match, int slot) => Do(() =>
    {
        if (matches.TryGetValue(match, out var left)) left.Dismiss(slot);
    });

    /// <summary>Removes a spectator who watches another match now.</summary>
    public void DismissWatcher(string player) => Do(() => Forget(player));

    void Forget(string watcher)
    {
        foreach (var match in matches.Values) match.DismissWatcher(watcher);
    }

    public Task<string[]> Running()
    {
        var running = new TaskCompletionSource<string[]>(TaskCreationOptions.RunContinuationsAsynchronously);
        Do(() => running.SetResult([.. matches.Keys]));
        return running.Task;
    }

    void Run()
    {
        Asker.Leave();                              // the player who opened this port doesn't pay for it
        long start = clock.GetTimestamp(), updated = start;
        for (var due = tick; !isOver;)
        {
            if (matches.Count == 0)
            {
                wanted.WaitOne();
                due = clock.GetElapsedTime(start) + tick;
            }
            while (waiting.TryDequeue(out var action)) Try(action);
            bool isPressed = Read(() => clock.GetElapsedTime(start) < due);
            var now = clock.GetElapsedTime(start);
            if (now - due > mostBehind) due = now;                  // skip ticks that are long past, but always close the next one
            for (; due <= now; due += tick)
            {
                gauges.Tick(now - due);
                Close();
            }
            net.ManualUpdate((float)clock.GetElapsedTime(updated).TotalMilliseconds);
            updated = clock.GetTimestamp();
            var rest = due - clock.GetElapsedTime(start);
            if (isPressed && rest > shortly) rest = shortly;        // the system buffers few packets, and a flood would push out the players'
            if (rest > TimeSpan.Zero) Thread.Sleep((int)Math.Ceiling(rest.TotalMilliseconds));        // 0 wouldn't sleep at all
        }
        net.Stop();
    }

    /// <summary>
    /// Reads packets as long as there is time. The others wait, and those that don't fit into the system's buffer are lost, because ticks come first.
    /// </summary>
    /// <returns>Whether somebody sends too much.</returns>
    bool Read(Func<bool> hasTime)
    {
        net.MaxFragmentsCount = MostPieces;             // only while reading: all ticks for a late player may be long
        int came;
        bool isPressed = false;
        do
        {
            net.PollEvents();
            (came, bool isTooMuch) = door.Count();
            isPressed |= isTooMuch;
        }
        while (came >= MostPackets && hasTime());
        net.MaxFragmentsCount = ushort.MaxValue;
        return isPressed;
    }

    /// <summary>Runs an action. An exception outside would end the program, and with it all matches.</summary>
    void Try(Action action)
    {
        try { action(); }
        catch (Exception fault) { log.LogError(ServerLog.ByPlayers, fault, "Unhandled exception in a match"); }
    }

    void Close()
    {
        door.Tick();
        foreach (var match in matches.Values)
        {
            bool isOver;
            try
            {
                match.Tick();
                isOver = match.IsOver;
            }
            catch (Exception fault)                 // the other matches continue
            {
                log.LogError(fault, "Match {Match} aborted by an unhandled exception", match.Id);
                isOver = true;
            }
            if (!isOver || !matches.Remove(match.Id)) continue;
            match.End();
            Task.Run(() => Ended?.Invoke(match));
        }
    }

    /// <summary>Handles a request for a connection. Anybody may send any number, so a refusal stores and logs nothing.</summary>
    void Open(LiteConnectionRequest request)
    {
        if (request.Data.AvailableBytes != NetworkMatch.HelloBytes)
        {
            request.RejectForce();
            return;
        }
        byte[] hello = request.Data.GetRemainingBytes();
        if (MatchFor(hello, out var pass) is not { } match || !match.Admits(hello))
        {
            request.RejectForce(refusal);
            return;
        }
        // Spectators have a single connection: a new one replaces the last.
        if (pass.Slot < 0)
        {
            Forget(pass.Player);
            Watched?.Invoke(pass.Player);
        }
        match.Enter(request.Accept(), pass, hello);
    }

    /// <summary>Returns the match for which the request has a valid pass; null: none, or not any more.</summary>
    NetworkMatch? MatchFor(ReadOnlySpan<byte> hello, out Pass pass)
    {
        pass = Pass.Read(hello);
        return pass.Until > clock.GetUtcNow().ToUnixTimeMilliseconds() && matches.TryGetValue(pass.Match, out var match) && match.HasWritten(hello)
            ? match : null;
    }

    static void Receive(LiteNetPeer peer, NetDataReader packet)
    {
        if (peer.Tag is Guest guest) guest.Match.Receive(guest, packet);
    }

    public void Dispose()
    {
        isOver = true;
        wanted.Set();
        thread.Join();
    }
}
