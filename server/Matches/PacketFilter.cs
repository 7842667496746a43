using System.Buffers.Binary;
using System.Net;
using System.Runtime.InteropServices;
using LiteNetLib.Layers;

namespace Velmora.Server;

/// <summary>
/// The filter that limits the packets at a port before anything else processes them. Each player in a match has a limit of their own, whatever else
/// comes from their IP address. All strangers at an address share one. Excess packets are dropped, as if they were lost on the way. Limits are
/// counted in ticks, which is cheaper than reading the clock.
/// </summary>
/// <remarks>The network library combines up to two hundred small messages in a packet, and each is as much work as one by itself.</remarks>
/// <param name="knows">Whether a player in a match sends from there.</param>
/// <param name="invites">Whether a stranger's packet contains a pass for a seat. It always gets through, however many others come from there.</param>
sealed class PacketFilter(Func<IPEndPoint, bool> knows, Func<ReadOnlySpan<byte>, bool> invites) : PacketLayerBase(0)
{
    /// <summary>Messages per tick.</summary>
    static readonly int perPlayer = (int)Limits.Messages.PerAccount, perAddress = (int)Limits.Messages.PerAddress;

    /// <summary>How packets with several messages begin, and where the first message follows after its length.</summary>
    const int TypeMask = 0x1F, Merged = 13, MergedReliably = 2, MergedHeaderBytes = 1, ReliableHeaderBytes = 4;

    /// <summary>Ticks for which a quiet sender saves up unused messages.</summary>
    public const int MaxSavedTicks = 120;

    /// <summary>
    /// Packets of strangers between two checks that put the port under pressure: the system buffers few, and more would push out the players'.
    /// </summary>
    const int PressureThreshold = 100;

    /// <summary>The messages that each sender has used up. Quiet senders aren't listed.</summary>
    readonly Dictionary<IPEndPoint, int> players = [];
    readonly Dictionary<ulong, int> strangers = [];

    int packetCount, strangerPackets;
    bool isUnderPressure;

    public override void ProcessInboundPacket(ref IPEndPoint from, ref byte[] data, ref int length)
    {
        packetCount++;
        var packet = data.AsSpan(0, length);
        if (knows(from))
        {
            ref int used = ref CollectionsMarshal.GetValueRefOrAddDefault(players, from, out _);
            if (used < perPlayer * MaxSavedTicks)
            {
                used += Count(packet);
                return;
            }
        }
        else
        {
            strangerPackets++;
            ref int used = ref CollectionsMarshal.GetValueRefOrAddDefault(strangers, GetAddressKey(from.Address), out _);
            if (used < perAddress * MaxSavedTicks)
            {
                used++;
                return;
            }
            if (invites(packet)) return;
        }
        (length, isUnderPressure) = (0, true);
    }

    static int Count(ReadOnlySpan<byte> packet)
    {
        int at = packet.IsEmpty ? 0 : (packet[0] & TypeMask) switch { Merged => MergedHeaderBytes, MergedReliably => ReliableHeaderBytes, _ => 0 }, count = 0;
        for (; at > 0 && at + 2 <= packet.Length; count++) at += 2 + BinaryPrimitives.ReadUInt16LittleEndian(packet[at..]);
        return Math.Max(count, 1);
    }

    public override void ProcessOutBoundPacket(ref IPEndPoint to, ref byte[] data, ref int offset, ref int length) { }

    /// <summary>Returns how many packets have come since the last call, and whether some were too many.</summary>
    public (int Came, bool IsPressed) Count()
    {
        var counted = (packetCount, isUnderPressure || strangerPackets > PressureThreshold);
        (packetCount, strangerPackets, isUnderPressure) = (0, 0, false);
        return counted;
    }

    /// <summary>Call it after each tick.</summary>
    public void Tick()
    {
        ReduceCounts(players, perPlayer);
        ReduceCounts(strangers, perAddress);
    }

    static void ReduceCounts<T>(Dictionary<T, int> used, int each) where T : notnull
    {
        foreach (var (who, count) in used)
            if (count > each) used[who] = count - each;
            else used.Remove(who);
    }

    /// <summary>
    /// Returns the part of an IP address that identifies a household. In IPv6 these are the first seven bytes; the household chooses the rest.
    /// </summary>
    static ulong GetAddressKey(IPAddress address)
    {
        Span<byte> bytes = stackalloc byte[16];
        address.TryWriteBytes(bytes, out _);
        return BinaryPrimitives.ReadUInt64LittleEndian(bytes) & 0xFF_FFFF_FFFF_FFFF;
    }
}
