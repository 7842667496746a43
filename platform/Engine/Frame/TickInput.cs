namespace Velmora.Engine;

/// <summary>One player's input in a tick, as it is sent over the network.</summary>
public struct SlotTick
{
    /// <summary>Flag of a slot whose player doesn't send any input.</summary>
    public const byte NotPresent = 2;

    public UInt128 Input;
    public byte Flags;
    public INetworkMessage? Command;
    public INetworkMessage? Record;

    public readonly bool IsPresent => Flags == 0;
}

/// <summary>
/// The complete input of a tick, for all slots. When the relay closes a tick, its input is final for all clients.
/// </summary>
public sealed class TickInput
{
    public readonly SlotTick[] Slots = new SlotTick[Frame.MaxPlayers];

    public void CopyFrom(TickInput other) => Array.Copy(other.Slots, Slots, Slots.Length);

    public void Clear() => Array.Clear(Slots);
}
