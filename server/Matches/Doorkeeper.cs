using System.Buffers.Binary;
using System.Net;
using System.Runtime.InteropServices;
using LiteNetLib.Layers;

namespace Velmora.Server;

/// <summary>
/// Counts what comes in at a port before anybody looks into it. Whoever is in a match has a share of his own, whatever else comes from
/// his address; all strangers there have one together. What is more is as good as lost on the way. It goes by ticks, so that it costs
/// nobody a look at the clock.
/// </summary>
/// <remarks>The network library puts small messages together, up to two hundred into a packet, and each is as much work as one by itself.</remarks>
/// <param name="knows">whether somebody who was let in sends from there</param>
/// <param name="invites">whether a stranger's packet opens a seat: that one is heard, however many others come from there</param>
sealed class Doorkeeper(Func<IPEndPoint, bool> knows, Func<ReadOnlySpan<byte>, bool> invites) : PacketLayerBase(0)
{
    /// <summary>Messages in a tick.</summary>
    static readonly int ofLine = (int)Limits.Messages.Account, ofHouse = (int)Limits.Messages.House;

    /// <summary>How packets begin that hold several messages, and where the first of these stands, behind its length.</summary>
    const int Kind = 0x1F, Together = 13, TogetherReliably = 2, First = 1, FirstReliable = 4;

    /// <summary>Who has been quiet may send at once what he has saved in so many ticks.</summary>
    public const int Saved = 120;

    /// <summary>Packets of strangers between two looks: the system keeps few, and more of them would push out the others'.</summary>
    const int Few = 100;

    /// <summary>What each has used up. Who is quiet isn't in it.</summary>
    readonly Dictionary<IPEndPoint, int> lines = [];
    readonly Dictionary<ulong, int> houses = [];

    int came, strange;
    bool isPressed;

    public override void ProcessInboundPacket(ref IPEndPoint from, ref byte[] data, ref int length)
    {
        came++;
        var packet = data.AsSpan(0, length);
        if (knows(from))
        {
            ref int used = ref CollectionsMarshal.GetValueRefOrAddDefault(lines, from, out _);
            if (used < ofLine * Saved)
            {
                used += Count(packet);
                return;
            }
        }
        else
        {
            strange++;
            ref int used = ref CollectionsMarshal.GetValueRefOrAddDefault(houses, HouseOf(from.Address), out _);
            if (used < ofHouse * Saved)
            {
                used++;
                return;
            }
            if (invites(packet)) return;
        }
        (length, isPressed) = (0, true);
    }

    static int Count(ReadOnlySpan<byte> packet)
    {
        int at = packet.IsEmpty ? 0 : (packet[0] & Kind) switch { Together => First, TogetherReliably => FirstReliable, _ => 0 }, count = 0;
        for (; at > 0 && at + 2 <= packet.Length; count++) at += 2 + BinaryPrimitives.ReadUInt16LittleEndian(packet[at..]);
        return Math.Max(count, 1);
    }

    public override void ProcessOutBoundPacket(ref IPEndPoint to, ref byte[] data, ref int offset, ref int length) { }

    /// <summary>How many packets have come since the last time, and whether some were too many.</summary>
    public (int Came, bool IsPressed) Count()
    {
        var counted = (came, isPressed || strange > Few);
        (came, strange, isPressed) = (0, 0, false);
        return counted;
    }

    /// <summary>A tick has passed.</summary>
    public void Tick()
    {
        Forgive(lines, ofLine);
        Forgive(houses, ofHouse);
    }

    static void Forgive<T>(Dictionary<T, int> used, int each) where T : notnull
    {
        foreach (var (who, count) in used)
            if (count > each) used[who] = count - each;
            else used.Remove(who);
    }

    /// <summary>In the newer kind of addresses the first seven bytes name a house, and the rest is his to choose.</summary>
    static ulong HouseOf(IPAddress address)
    {
        Span<byte> bytes = stackalloc byte[16];
        address.TryWriteBytes(bytes, out _);
        return BinaryPrimitives.ReadUInt64LittleEndian(bytes) & 0xFF_FFFF_FFFF_FFFF;
    }
}
