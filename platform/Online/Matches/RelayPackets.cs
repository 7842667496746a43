namespace Velmora.Online;

/// <summary>
/// The packets between a client and the relay of its match: a byte for the kind, then plain little-endian values.
/// </summary>
public static class RelayPackets
{
    public const int TicksPerSecond = 60, SignatureBytes = 16;

    /// <summary>Number of ticks that the relay sends in one packet.</summary>
    public const int TicksPerSend = 2;

    /// <summary>Bytes of an input for a tick that isn't closed yet: the slot, the tick and the input.</summary>
    public const int EarlyInputBytes = 1 + 4 + 16;

    /// <summary>
    /// Bytes of a client's first packet: the number of ticks that the client has, and their signature.
    /// </summary>
    public const int HelloBytes = 4 + SignatureBytes;

    /// <summary>Maximum inputs in a packet. Packets with more inputs could be fragmented.</summary>
    public const int MaxInputsPerPacket = 48;

    /// <summary>
    /// Maximum commands and records that a client has sent, but that no closed tick contains yet. The client keeps
    /// further ones until there is room, so that none gets lost.
    /// </summary>
    public const int MaxCommandsAhead = 20;

    /// <summary>The packet that a client repeats until the relay welcomes it.</summary>
    /// <param name="number">
    /// The number from <see cref="FromRelay.AddressChallenge"/>. Before that packet has arrived, any number.
    /// </param>
    public static byte[] BuildAddressProof(ulong number) =>
        [(byte)ToRelay.AddressProof, .. BitConverter.GetBytes(number)];
}

/// <summary>Packets from a client. The relay closes a tick when it decides the tick's final input.</summary>
public enum ToRelay : byte
{
    /// <summary>
    /// The number of closed ticks that the client has. Then the client's inputs for later ticks, each with its tick.
    /// </summary>
    Inputs,

    /// <summary>The number of the command's type and the first tick that may contain it, then the command.</summary>
    Command,

    /// <summary>
    /// The player's record, in the form of a <see cref="Command"/>. Its type and tick are 0, because any tick may
    /// contain it.
    /// </summary>
    Record,

    /// <summary>
    /// The response to <see cref="FromRelay.HistoryRequest"/>. It is split into small packets. Each says whether
    /// another packet follows, and contains a part of the history. The history is the signature of all ticks that the
    /// client has, and the ticks that the relay lacks.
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
    /// Lets the client in. Contains the number of ticks that the client and the relay have in common, and the number of
    /// closed ticks. A client that has more ticks than they have in common must drop all its ticks.
    /// </summary>
    Welcome,

    /// <summary>
    /// Newly closed ticks. Contains the number of ticks before them, and how many ticks early the client's last input
    /// came. Then the number of inputs that players have sent for ticks that aren't closed yet, and these inputs. Then
    /// the new ticks, and the signature of all ticks so far.
    /// </summary>
    Ticks,

    /// <summary>
    /// Sent by a relay that continues the match of another server. Contains the number of ticks that the relay knows.
    /// The client must send the later ticks.
    /// </summary>
    HistoryRequest,

    /// <summary>
    /// A number that the client must send back. Until the client has done that, the relay sends no more data than it
    /// receives. Otherwise an attacker with a forged address could make the relay flood somebody else.
    /// </summary>
    AddressChallenge,
}
