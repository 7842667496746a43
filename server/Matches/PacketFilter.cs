using System.Buffers.Binary;
using System.Net;
using LiteNetLib;
using LiteNetLib.Layers;

namespace Velmora.Server;

/// <summary>
/// The filter that decrypts the packets at a port, and drops packets that no player in a match has sent. It also limits
/// how many messages a player can send. Excess packets are dropped, as if they were lost on the way. The limit is
/// counted in ticks, which is cheaper than reading the clock.
/// </summary>
/// <remarks>
/// The limit counts messages, not packets. The network library combines up to two hundred small messages in a packet,
/// and each message is as much work as a separate packet.
/// </remarks>
/// <param name="usePass">Returns the cipher for the pass of a new sender, or null if the pass isn't valid.</param>
sealed class PacketFilter(Func<ReadOnlySpan<byte>, PacketCipher?> usePass) : PacketLayerBase(PacketCipher.ExtraBytes)
{
    /// <summary>A player with a connection to a match, and the messages that they have used up.</summary>
    sealed class Sender(IPEndPoint peer, string accountId, PacketCipher cipher)
    {
        public int UsedMessages;
        public string AccountId => accountId;
        public PacketCipher Cipher => cipher;
        public bool IsDisconnected => peer is LiteNetPeer { ConnectionState: ConnectionState.Disconnected };
    }

    /// <summary>Messages per tick.</summary>
    static readonly int messagesPerTick = (int)Limits.Messages.PerAccount;

    /// <summary>
    /// The header of packets that contain several messages: the type, and the position of the first message's length.
    /// </summary>
    const int TypeMask = 0x1F, Merged = 13, MergedReliably = 2, MergedHeaderBytes = 1, ReliableHeaderBytes = 4;

    /// <summary>Maximum ticks for which a player can save up unused messages.</summary>
    public const int MaxSavedTicks = 120;

    /// <summary>
    /// Number of dropped packets between two checks above which the port counts as flooded. It is then read more often,
    /// because the system buffers few packets, and a flood would push out those of the players.
    /// </summary>
    const int FloodThreshold = 100;

    readonly Dictionary<IPEndPoint, Sender> players = [];

    int packetCount, droppedPackets;

    /// <summary>
    /// The cipher for the new sender whose valid pass is in the current packet, or null if the packet has no valid
    /// pass.
    /// </summary>
    public PacketCipher? NewSenderCipher { get; private set; }

    /// <summary>Adds a player whose connection has been accepted.</summary>
    public void Add(IPEndPoint peer, string accountId, PacketCipher cipher) =>
        players[peer] = new(peer, accountId, cipher);

    public override void ProcessInboundPacket(ref IPEndPoint from, ref byte[] data, ref int length)
    {
        packetCount++;
        NewSenderCipher = null;
        if (TryDecrypt(from, data, ref length)) return;
        droppedPackets++;
        length = 0;                         // the network library drops empty packets
    }

    bool TryDecrypt(IPEndPoint from, byte[] data, ref int length)
    {
        int passBytes = PacketCipher.HasPass(data.AsSpan(0, length)) ? MatchPass.Length : 0;
        if (players.TryGetValue(from, out var player))
        {
            if (player.UsedMessages >= messagesPerTick * MaxSavedTicks) return false;
            if (player.Cipher.TryDecrypt(data, ref length, passBytes))
            {
                player.UsedMessages += CountMessages(data.AsSpan(0, length));
                return true;
            }
        }
        if (passBytes == 0) return false;
        var pass = PacketCipher.GetPass(data.AsSpan(0, length), passBytes);
        if (pass.IsEmpty) return false;
        // A new connection replaces the last one from the same address, but only that of the same account. Otherwise
        // players with a pass could forge the address and disconnect others.
        if (player is { IsDisconnected: false } && player.AccountId != MatchPass.Read(pass).AccountId) return false;
        NewSenderCipher = usePass(pass);
        if (NewSenderCipher?.TryDecrypt(data, ref length, passBytes) != true) return false;
        players.Remove(from);
        return true;
    }

    static int CountMessages(ReadOnlySpan<byte> packet)
    {
        if (packet.IsEmpty) return 1;
        int position = (packet[0] & TypeMask) switch
        {
            Merged => MergedHeaderBytes,
            MergedReliably => ReliableHeaderBytes,
            _ => 0
        };
        int count = 0;
        while (position > 0 && position + 2 <= packet.Length)
        {
            position += 2 + BinaryPrimitives.ReadUInt16LittleEndian(packet[position..]);
            count++;
        }
        return Math.Max(count, 1);
    }

    public override void ProcessOutBoundPacket(ref IPEndPoint to, ref byte[] data, ref int offset, ref int length)
    {
        // The relay responds to a new client before Add is called.
        if ((players.GetValueOrDefault(to)?.Cipher ?? NewSenderCipher) is { } cipher)
            cipher.Encrypt(ref data, offset, ref length);
        else length = 0;
    }

    /// <summary>
    /// Returns how many packets have arrived since the last call, and whether the port is being flooded.
    /// </summary>
    public (int PacketCount, bool IsFlooded) GetAndResetCounters()
    {
        var counters = (packetCount, droppedPackets > FloodThreshold);
        (packetCount, droppedPackets) = (0, 0);
        return counters;
    }

    /// <summary>Call it after each tick.</summary>
    public void Tick()
    {
        foreach (var (address, player) in players)
            if (player.IsDisconnected) players.Remove(address);
            else player.UsedMessages = Math.Max(player.UsedMessages - messagesPerTick, 0);
    }
}
