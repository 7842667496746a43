namespace Velmora.Engine;

/// <summary>What crosses the network for one player in one tick.</summary>
public struct SlotTick
{
    public const byte NotPresent = 2;

    public UInt128 Input;
    public byte Flags;
    public IWire? Command;
    public IWire? Record;
}

/// <summary>Everything that a tick gets from outside, for all slots. Who closes the tick decides it, for all clients.</summary>
public sealed class TickInput
{
    public readonly SlotTick[] Slots = new SlotTick[Frame.MaxPlayers];

    public void CopyFrom(TickInput other) => Array.Copy(other.Slots, Slots, Slots.Length);

    public void Clear() => Array.Clear(Slots);
}
