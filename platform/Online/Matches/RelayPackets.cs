namespace Velmora.Online;

/// <summary>
/// The packets between a client and the relay of its match: a byte for the kind, then plain little-endian values.
/// </summary>
public static class RelayPackets
{
    public const int TicksPerSecond = 60, SignatureBytes = 16;

    /// <summary>Ticks that the relay sends together.</summary>
    public const int TicksPerSend = 2;

    /// <summary>Bytes of an early input: its slot, its tick and the input.</summary>
    public const int EarlyInputBytes = 1 + 4 + 16;

    /// <summary>Bytes with which a client connects: the number of ticks that it has, and their signature.</summary>
    public const int HelloBytes = 4 + SignatureBytes;

    /// <summary>Maximum inputs in a packet, so that it is never fragmented.</summary>
    public const int MaxInputsPerPacket = 48;

    /// <summary>
    /// Maximum commands and records that a client sends ahead of their ticks. The others wait in the client, where none
    /// gets lost.
    /// </summary>
    public const int MaxCommandsAhead = 20;

    /// <summary>The packet that a client repeats until the relay welcomes it.</summary>
    /// <param name="number">The number that the relay has sent. Until it arrives, any number.</param>
    public static byte[] BuildAddressProof(ulong number) =>
        [(byte)ToRelay.AddressProof, .. BitConverter.GetBytes(number)];
}

/// <summary>Packets from a client.</summary>
public enum ToRelay : byte
{
    /// <summary>
    /// The number of closed ticks that the client has, then each input that isn't closed yet, with its tick.
    /// </summary>
    Inputs,

    /// <summary>The number of the command's type and the first tick that may contain it, then the command.</summary>
    Command,

    /// <summary>A record, in the same form. Any tick may contain it.</summary>
    Record,

    /// <summary>
    /// Answers <see cref="FromRelay.HistoryRequest"/> in packets that are never fragmented: whether more follow, then a
    /// part of the history. The history is the signature of all ticks that the client has, then the ticks that the
    /// relay lacks.
    /// </summary>
    History,

    /// <summary>
    /// Returns the number from <see cref="FromRelay.AddressChallenge"/>, which proves that the client's address isn't
    /// forged.
    /// </summary>
    AddressProof,
}

/// <summary>Packets to a client.</summary>
public enum FromRelay : byte
{
    /// <summary>
    /// How many of the client's ticks are correct, then how many ticks are closed. A client with more ticks than the
    /// first number starts over.
    /// </summary>
    Welcome,

    /// <summary>
    /// The number of earlier ticks, and how early the client's last input came. Then the number of known inputs for
    /// later ticks, and those inputs. Then ticks, and the signature of all ticks so far.
    /// </summary>
    Ticks,

    /// <summary>
    /// The server that ran the match is gone. Tells how many ticks the new relay knows; a client must send the later
    /// ones.
    /// </summary>
    HistoryRequest,

    /// <summary>
    /// A number that the client must send back. Until then, the relay sends no more than it receives. Otherwise an
    /// attacker with a forged address could make the relay flood somebody else.
    /// </summary>
    AddressChallenge,
}
