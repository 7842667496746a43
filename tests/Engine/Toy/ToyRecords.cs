namespace Velmora.Engine.Tests.Toy;

/// <summary>What a player of the toy world does in a tick.</summary>
[Record, State]
public partial struct ToyInput
{
    public FpVec2 Push;
}

[Record, State]
public partial struct ToyGlobals
{
    public Array10<ToyInput> Inputs;
    public ListOf<EntityRef> Graves;
    public int Born, Died, Bumps, Verified;
}

/// <summary>Something that moves, meets others, gives birth and dies.</summary>
[Component(1)]
public partial struct Critter
{
    /// <summary>Who steers it; -1: nobody.</summary>
    public int Slot;

    /// <summary>Seconds.</summary>
    public Fp Age, LifeTime;

    /// <summary>Units a second.</summary>
    public FpVec2 Speed;

    /// <summary>Ticks in which it met others.</summary>
    public ListOf<int> Met;
}

[Event(0)]
public partial struct EventBorn
{
    public EntityRef Critter;
}

[Event(1, Synced = true, Lasts = true)]
public partial struct EventCounted
{
    public int Alive;
}

public sealed class BirthCommand : IWire
{
    public int Count;

    public void Serialize(BitStream stream) => stream.Serialize(ref Count);
}

public sealed class ToyPlayer : IWire
{
    public string? Name;
    public int Strength = 1;

    public void Serialize(BitStream stream)
    {
        stream.Serialize(ref Name);
        stream.Serialize(ref Strength);
    }
}
