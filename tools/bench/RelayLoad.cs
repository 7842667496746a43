using System.Diagnostics;
using LiteNetLib;
using LiteNetLib.Utils;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>Hundreds of players in matches. They receive ticks and send input, but don't simulate the match.</summary>
sealed class RelayLoad : IDisposable
{
    const int Threads = 4, InputTicksAhead = 3, InputsPerSecond = 12;

    static readonly MatchRules rules = new();

    /// <summary>Knows the numbers of the commands, and contains no ticks.</summary>
    static readonly TickLog commandTypes = new(rules);

    sealed class RelayClient
    {
        readonly LiteNetManager net;
        readonly NetDataWriter packet = new();
        readonly LiteNetPeer relay;
        readonly Random random = new();
        InputSendPacer inputPacer;
        ulong challenge;
        UInt128 input;

        public int Ticks { get; private set; }

        /// <summary>When the last tick arrived.</summary>
        public long LastTickTime = Stopwatch.GetTimestamp();
        /// <summary>The longest gap between two ticks since the last measurement.</summary>
        public TimeSpan Gap;
        public int TicksAtLastMeasurement;

        /// <summary>Plays the hero; if it is null, the player has none and presses random keys.</summary>
        public BlindFighter? Fighter { get; init; }

        /// <summary>Receives the ticks; null if they are only counted.</summary>
        public TickLog? Log { get; init; }

        public RelayClient(string host, MatchTicket ticket)
        {
            var listener = new EventBasedLiteNetListener();
            listener.NetworkReceiveEvent += (_, reader, delivery) =>
            {
                if (delivery != DeliveryMethod.Unreliable) inputPacer.SendNow();
                var kind = (FromRelay)reader.GetByte();
                if (kind == FromRelay.AddressChallenge) challenge = reader.GetULong();
                if (kind == FromRelay.Welcome && Fighter != null) Send(ToRelay.Record, 0, Fighter.Choice);
                if (kind != FromRelay.Ticks) return;
                int firstTick = reader.GetInt();
                reader.SkipBytes(1);
                reader.SkipBytes(reader.GetByte() * RelayPackets.EarlyInputBytes);
                int before = Ticks;
                if (firstTick <= Ticks)
                {
                    var ticks = reader.GetRemainingBytesSpan()[..^RelayPackets.SignatureBytes];
                    Ticks = Math.Max(Ticks, firstTick + CountTicks(ticks));
                    // The relay may repeat ticks that the log already contains.
                    if (Log != null && Ticks > Log.Count) Log.Add(ticks[Log.Between(firstTick, Log.Count).Length..]);
                }
                if (Ticks == before) return;
                var pause = Stopwatch.GetElapsedTime(LastTickTime);
                if (pause > Gap) Gap = pause;
                LastTickTime = Stopwatch.GetTimestamp();
            };
            net = new(listener, new PacketEncryption(ticket)) { AutoRecycle = true };
            net.StartInManualMode(0);
            packet.Put(0);
            packet.Put(new byte[RelayPackets.SignatureBytes]);
            relay = net.Connect(host, ticket.Port, packet);
        }

        /// <summary>
        /// Counts ticks without reading them. The format is that of <see cref="TickLog.Read"/>: each tick begins with
        /// two bytes that tell which slots have changed. Commands and records begin with their length.
        /// </summary>
        static int CountTicks(ReadOnlySpan<byte> ticks)
        {
            int count = 0;
            for (int offset = 0; offset < ticks.Length; count++)
            {
                int changedSlots = BitConverter.ToUInt16(ticks[offset..]);
                offset += 2;
                for (; changedSlots != 0; changedSlots &= changedSlots - 1)
                {
                    int flags = ticks[offset];
                    offset++;
                    offset += (flags & 1) * 16 + ((flags >> 1) & 1);
                    for (int longParts = flags >> 2; longParts != 0; longParts &= longParts - 1)
                        offset += 3 + BitConverter.ToUInt16(ticks[(offset + 1)..]);
                }
            }
            return count;
        }

        void Send(ToRelay kind, int type, INetworkMessage message)
        {
            packet.Reset();
            packet.Put((byte)kind);
            packet.Put((byte)type);
            packet.Put(kind == ToRelay.Record ? 0 : Ticks + 1);
            packet.Put(BitStream.Write(message));
            relay.Send(packet, DeliveryMethod.ReliableOrdered);
        }

        public void Update(float milliseconds)
        {
            net.PollEvents();
            if (random.Next(RelayPackets.TicksPerSecond) < InputsPerSecond)
                input = Fighter?.CreateInput(Ticks) ?? input + 1;
            if (Ticks > 0 && Fighter?.LearnSkill(Ticks) is { } command)
                Send(ToRelay.Command, commandTypes.CommandType(command), command);
            inputPacer.AddTime(milliseconds / 1000);
            inputPacer.Add(input);
            if (relay.ConnectionState == ConnectionState.Connected && inputPacer.TakeTurn())
            {
                if (Ticks == 0) relay.Send(RelayPackets.BuildAddressProof(challenge), DeliveryMethod.Unreliable);
                packet.Reset();
                packet.Put((byte)ToRelay.Inputs);
                packet.Put(Ticks);
                for (int tick = Ticks + 1; tick <= Ticks + InputTicksAhead; tick++)
                {
                    packet.Put(tick);
                    packet.Put((ulong)input);
                    packet.Put((ulong)(input >> 64));
                }
                relay.Send(packet, DeliveryMethod.Unreliable);
            }
            net.ManualUpdate(milliseconds);
        }

        public bool IsDisconnected => relay.ConnectionState == ConnectionState.Disconnected;

        public void Stop() => net.Stop();
    }

    readonly RelayClient[] players;
    readonly Thread[] threads;
    volatile bool isOver;

    /// <summary>The ticks of the first player's match. Only read them after <see cref="Dispose"/>.</summary>
    public TickLog FirstMatch { get; } = new(rules);

    /// <param name="heroes">
    /// The numbers of the heroes with which the players fight. Without them, no match that needs confirmation begins.
    /// </param>
    public RelayLoad(string host, IEnumerable<MatchTicket> tickets, int[]? heroes = null)
    {
        players = [.. tickets.Select((ticket, i) => new RelayClient(host, ticket)
        {
            Fighter = heroes == null ? null : new(heroes[ticket.Slot % heroes.Length]),
            Log = i == 0 ? FirstMatch : null
        })];
        threads = [.. Enumerable.Range(0, Threads)
            .Select(i => new Thread(() => UpdatePlayers(i)) { IsBackground = true })];
        foreach (var thread in threads) thread.Start();
    }

    /// <summary>Whether all players receive ticks.</summary>
    public bool IsComplete => HasRunFor(TimeSpan.FromSeconds(1));

    /// <summary>Returns whether all matches have run for this time, including the choice of heroes.</summary>
    public bool HasRunFor(TimeSpan time) =>
        players.All(player => player.Ticks > time.TotalSeconds * RelayPackets.TicksPerSecond);

    /// <summary>Whether a player was disconnected, for example because the match is over.</summary>
    public bool HasEnded => Array.Exists(players, static player => player.IsDisconnected);

    readonly Stopwatch sinceLastMeasurement = Stopwatch.StartNew();

    /// <summary>
    /// Returns the ticks per second of the player who got the fewest, and the longest gap in milliseconds, since the
    /// last call.
    /// </summary>
    public (double Ticks, double Gap) TakeMeasurement()
    {
        double ticks =
            players.Min(static p => p.Ticks - p.TicksAtLastMeasurement) / sinceLastMeasurement.Elapsed.TotalSeconds;
        double gap = players.Max(static p =>
            Math.Max(p.Gap.TotalMilliseconds, Stopwatch.GetElapsedTime(p.LastTickTime).TotalMilliseconds));
        sinceLastMeasurement.Restart();
        foreach (var player in players)
        {
            player.TicksAtLastMeasurement = player.Ticks;
            player.Gap = default;
        }
        return (ticks, gap);
    }

    void UpdatePlayers(int firstPlayer)
    {
        const float FrameMilliseconds = 1000f / RelayPackets.TicksPerSecond;
        while (!isOver)
        {
            long start = Environment.TickCount64;
            for (int i = firstPlayer; i < players.Length; i += Threads) players[i].Update(FrameMilliseconds);
            Thread.Sleep((int)Math.Max(0, FrameMilliseconds - (Environment.TickCount64 - start)));
        }
    }

    public void Dispose()
    {
        isOver = true;
        foreach (var thread in threads) thread.Join();
        foreach (var player in players) player.Stop();
    }
}
