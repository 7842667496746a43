using System.Diagnostics;
using LiteNetLib;
using LiteNetLib.Utils;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>Hundreds of players in matches. They receive ticks and send input, but don't simulate the match.</summary>
sealed class RelayLoad : IDisposable
{
    const int Threads = 4, InputTicksAhead = 3, InputsPerSecond = 12;

    sealed class RelayClient
    {
        readonly LiteNetManager net;
        readonly NetDataWriter packet = new();
        readonly LiteNetPeer relay;
        readonly Random random = new();
        InputSendPacer inputPacer;
        ulong input, challenge;

        public int Ticks { get; private set; }

        /// <summary>When the last tick arrived.</summary>
        public long LastTickTime = Stopwatch.GetTimestamp();
        /// <summary>The longest gap between two ticks since the last measurement.</summary>
        public TimeSpan Gap;
        public int TicksAtLastMeasurement;

        public RelayClient(string host, MatchTicket ticket)
        {
            var listener = new EventBasedLiteNetListener();
            listener.NetworkReceiveEvent += (_, reader, delivery) =>
            {
                if (delivery != DeliveryMethod.Unreliable) inputPacer.SendNow();
                var kind = (FromRelay)reader.GetByte();
                if (kind == FromRelay.AddressChallenge) challenge = reader.GetULong();
                if (kind != FromRelay.Ticks) return;
                int firstTick = reader.GetInt();
                reader.SkipBytes(1);
                reader.SkipBytes(reader.GetByte() * RelayPackets.EarlyInputBytes);
                // Only counts the ticks. Each begins with two bytes that tell which slots have changed. Commands and
                // records begin with their length.
                int before = Ticks;
                if (firstTick <= Ticks)
                {
                    var ticks = reader.GetRemainingBytesSpan()[..^RelayPackets.SignatureBytes];
                    Ticks = Math.Max(Ticks, firstTick + CountTicks(ticks));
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

        /// <summary>Counts ticks without reading them. The format is that of <see cref="TickLog.Read"/>.</summary>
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

        public void Update(float milliseconds)
        {
            net.PollEvents();
            if (random.Next(RelayPackets.TicksPerSecond) < InputsPerSecond) input++;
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
                    packet.Put(input);
                    packet.Put(0UL);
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

    public RelayLoad(string host, IEnumerable<MatchTicket> tickets)
    {
        players = [.. tickets.Select(ticket => new RelayClient(host, ticket))];
        threads = [.. Enumerable.Range(0, Threads)
            .Select(i => new Thread(() => UpdatePlayers(i)) { IsBackground = true })];
        foreach (var thread in threads) thread.Start();
    }

    /// <summary>Whether all players receive ticks.</summary>
    public bool IsComplete => players.All(p => p.Ticks > RelayPackets.TicksPerSecond);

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
