using System.Collections.Concurrent;
using LiteNetLib;
using LiteNetLib.Utils;

namespace Velmora.Server;

/// <summary>
/// The relays of matches that share a port. One thread closes their ticks and is the only one that touches them; whoever else
/// wants something hands it over with <see cref="Do"/>.
/// </summary>
sealed class RelayPort : IDisposable, INetLogger
{
    static readonly TimeSpan mostBehind = TimeSpan.FromSeconds(0.25);
    static readonly byte[] refusal = [0];

    /// <summary>That are read before somebody looks at the clock again.</summary>
    const int MostPackets = 50;

    /// <summary>Of 1 KB, as many as a player's record needs. Pieces whose last one never comes are kept, up to 64 such messages of a guest.</summary>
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

    /// <summary>A match is over. Whoever hears it may take his time: no tick waits for him.</summary>
    public event Action<NetworkMatch>? Ended;

    /// <summary>Somebody watches a match here from now on. Comes from the thread of the ticks.</summary>
    public event Action<string>? Watched;

    volatile bool isOver;

    /// <summary>Null: another program has this port.</summary>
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

    /// <summary>It speaks of packets that it doesn't understand, and anybody may send those. That a port is taken the caller hears.</summary>
    void INetLogger.WriteNet(NetLogLevel level, string text, params object[] parts) { }

    public void Do(Action action)
    {
        waiting.Enqueue(action);
        wanted.Set();
    }

    /// <summary>Does nothing when it runs here already, unless it has been elsewhere meanwhile.</summary>
    public void Host(NetworkMatch match)
    {
        Leave(match.Id, match.Moves);
        Do(() => matches.TryAdd(match.Id, match));
    }

    /// <summary>It has gone on elsewhere since it came here: its players ask where.</summary>
    /// <param name="moves">How often it had moved by then.</param>
    public void Leave(string match, int moves) => Do(() =>
    {
        if (matches.TryGetValue(match, out var left) && left.Moves < moves && matches.Remove(match)) left.Close();
    });

    /// <summary>A player has left this match for good, whatever his connection says.</summary>
    public void Dismiss(string match, int slot) => Do(() =>
    {
        if (matches.TryGetValue(match, out var left)) left.Dismiss(slot);
    });

    /// <summary>He watches a match elsewhere now.</summary>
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
        Asker.Leave();                              // of the player whose match has opened this port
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
            if (now - due > mostBehind) due = now;                  // what is long past isn't made up for, but the next one closes in any case
            for (; due <= now; due += tick)
            {
                gauges.Tick(now - due);
                Close();
            }
            net.ManualUpdate((float)clock.GetElapsedTime(updated).TotalMilliseconds);
            updated = clock.GetTimestamp();
            var rest = due - clock.GetElapsedTime(start);
            if (isPressed && rest > shortly) rest = shortly;        // the system keeps few packets: who sends too many would push out the others'
            if (rest > TimeSpan.Zero) Thread.Sleep((int)Math.Ceiling(rest.TotalMilliseconds));        // less than one would be no rest
        }
        net.Stop();
    }

    /// <summary>
    /// Reads what has come, as long as there is time. The rest waits, and what doesn't fit into the system's memory is lost: ticks come
    /// first.
    /// </summary>
    /// <returns>whether somebody sends too much</returns>
    bool Read(Func<bool> hasTime)
    {
        net.MaxFragmentsCount = MostPieces;             // holds for both ways, and what goes out may be long: all ticks, for who comes late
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

    /// <summary>A fault here would end the program, and with it all matches.</summary>
    void Try(Action action)
    {
        try { action(); }
        catch (Exception fault) { log.LogError(ServerLog.ByPlayers, fault, "a match has a fault"); }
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
            catch (Exception fault)                 // the others go on
            {
                log.LogError(fault, "match {Match} ends by a fault", match.Id);
                isOver = true;
            }
            if (!isOver || !matches.Remove(match.Id)) continue;
            match.End();
            Task.Run(() => Ended?.Invoke(match));
        }
    }

    /// <summary>Anybody may knock, as often as he likes: a refusal keeps nothing and writes nothing.</summary>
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
        // Whoever watches does so over one line: a new one takes the place of the last.
        if (pass.Slot < 0)
        {
            Forget(pass.Player);
            Watched?.Invoke(pass.Player);
        }
        match.Enter(request.Accept(), pass, hello);
    }

    /// <summary>Where somebody has a seat who knocks so; null: nowhere, or not any more.</summary>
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
