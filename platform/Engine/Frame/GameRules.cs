namespace Velmora.Engine;

/// <summary>
/// The parts that a game adds to the engine: its records, its systems, and how player input is stored in the frame.
/// </summary>
public abstract class GameRules
{
    /// <summary>The game's own components in their registration order; the engine's come before them.</summary>
    public abstract IReadOnlyList<ComponentKind> Components { get; }

    /// <summary>The type of the record for values that belong to the whole match, not to an entity.</summary>
    public abstract Type Globals { get; }

    public abstract int GlobalsSize { get; }

    public abstract GameSystem[] CreateSystems();

    /// <summary>Factories for the kinds of command, in the order of their numbers on the wire.</summary>
    public abstract IReadOnlyList<Func<INetworkMessage>> Commands { get; }

    /// <summary>Creates an empty player record.</summary>
    public abstract INetworkMessage NewRecord();

    internal Type[] CommandTypes => field ??= [.. Commands.Select(make => make().GetType())];

    /// <summary>Stores a player's input for the tick. The game decides what the 16 bytes mean.</summary>
    public abstract void SetInput(Frame frame, int slot, UInt128 input);

    /// <summary>Creates temporary lists for the rules. They are not part of the state.</summary>
    public virtual object? CreateTemporaryLists() => null;

    /// <summary>Returns the map of the match.</summary>
    public virtual MapAsset? FindMap(Frame frame) => null;

    /// <summary>Creates the map's entities. Called before any system is initialized.</summary>
    public virtual void Populate(Frame frame) { }
}
