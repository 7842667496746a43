namespace Velmora.Engine;

/// <summary>One player's part of a tick, as it crosses the network.</summary>
public struct SlotTick
{
    public const byte NotPresent = 2;

    public UInt128 Input;
    public byte Flags;
    public IWire? Command;
    public IWire? Record;
}

/// <summary>
/// The complete input of a tick, for all slots. The relay that closes the tick decides it for all clients.
/// </summary>
public sealed class TickInput
{
    public readonly SlotTick[] Slots = new SlotTick[Frame.MaxPlayers];

    public void CopyFrom(TickInput other) => Array.Copy(other.Slots, Slots, Slots.Length);

    public void Clear() => Array.Clear(Slots);
}
