namespace Velmora.Online;

/// <summary>
/// What a client and the relay of its match send each other: a byte for the kind, then plain little-endian values.
/// </summary>
public static class RelayPackets
{
    public const int TicksPerSecond = 60, SignatureBytes = 16;

    /// <summary>A client gets so many ticks together.</summary>
    public const int TicksTogether = 2;

    /// <summary>Of an early input: its slot, its tick and itself.</summary>
    public const int EarlyBytes = 1 + 4 + 16;

    /// <summary>So many inputs fit into a packet that is never cut.</summary>
    public const int MostInputs = 48;

    /// <summary>So many commands and records a client sends ahead of their ticks. What else it has to say waits with it, where nothing gets lost.</summary>
    public const int MostSaid = 20;

    /// <summary>What a client says until it is welcome.</summary>
    /// <param name="number">that the relay has told it; at first any</param>
    public static byte[] Here(ulong number) => [(byte)ToRelay.Here, .. BitConverter.GetBytes(number)];
}

/// <summary>From a client.</summary>
public enum ToRelay : byte
{
    /// <summary>How many closed ticks it has, then each input that isn't closed yet with the number of its tick.</summary>
    Inputs,

    /// <summary>The number of its kind and the first tick that may have it, then the command.</summary>
    Command,

    /// <summary>Likewise; any tick will do.</summary>
    Record,

    /// <summary>
    /// Whether more of it follows, then a part of this: the signature of all ticks it has, and those that the relay hasn't. The answer
    /// to <see cref="FromRelay.WhatWas"/>, in packets that are never cut.
    /// </summary>
    History,

    /// <summary>The number that it has got with <see cref="FromRelay.WhoIsThere"/>: whoever can say it is where his packets come from.</summary>
    Here,
}

/// <summary>To a client.</summary>
public enum FromRelay : byte
{
    /// <summary>From which tick on the client gets them, and how many are closed. Below what it has: its own are wrong.</summary>
    Welcome,

    /// <summary>
    /// The number of ticks before, how early the last input came, the number of inputs that are known of the next ticks and those,
    /// then ticks and the signature of all so far.
    /// </summary>
    Ticks,

    /// <summary>The server that ran this match is gone. How many ticks its relay knows; somebody has to say what happened after them.</summary>
    WhatWas,

    /// <summary>A number. Before he has said it nobody is sent more than he sends.</summary>
    WhoIsThere,
}
