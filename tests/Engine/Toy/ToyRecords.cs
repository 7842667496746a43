namespace Velmora.Engine.Tests.Toy;

/// <summary>A player's input in the toy world.</summary>
[Record, State]
public partial struct ToyInput
{
    /// <summary>Speed that the player adds to that of their critter.</summary>
    public FpVec2 Push;
}

/// <summary>The state of a toy match that belongs to no single critter.</summary>
[Record, State]
public partial struct ToyGlobals
{
    public Array10<ToyInput> Inputs;
    public ListOf<EntityRef> DeadCritters;

    /// <summary>Numbers of births, deaths, contacts between critters, and verified ticks.</summary>
    public int BirthCount, DeathCount, Bumps, VerifiedTicks;
}

/// <summary>A creature that moves, touches others, has offspring and dies.</summary>
[Component(1)]
public partial struct Critter
{
    /// <summary>Slot of the player who controls the critter; -1 for none.</summary>
    public int Slot;

    /// <summary>In seconds.</summary>
    public Fp Age, LifeTime;

    /// <summary>In units per second.</summary>
    public FpVec2 Speed;

    /// <summary>The ticks in which the critter touched others.</summary>
    public ListOf<int> ContactTicks;
}

[Event(0)]
public partial struct EventBorn
{
    public EntityRef Critter;
}

[Event(1, VerifiedOnly = true, NeverSkipped = true)]
public partial struct EventCounted
{
    public int LivingCritters;
}

public sealed class BirthCommand : INetworkMessage
{
    public int Count;

    public void Serialize(BitStream stream) => stream.Serialize(ref Count);
}

public sealed class ToyPlayer : INetworkMessage
{
    public string? Name;
    public int Strength = 1;

    public void Serialize(BitStream stream)
    {
        stream.Serialize(ref Name);
        stream.Serialize(ref Strength);
    }
}
