namespace Velmora.Engine;

/// <summary>What a game gives the engine: its records, its systems and how a player's input gets into the frame.</summary>
public abstract class GameRules
{
    /// <summary>The game's own components in their registration order; the engine's come before them.</summary>
    public abstract IReadOnlyList<ComponentKind> Components { get; }

    /// <summary>The one record that a frame holds beside its entities.</summary>
    public abstract Type Globals { get; }

    public abstract int GlobalsSize { get; }

    public abstract GameSystem[] CreateSystems();

    /// <summary>Makes an empty command of each kind, in the order of their numbers on the wire.</summary>
    public abstract IReadOnlyList<Func<IWire>> Commands { get; }

    /// <summary>Makes an empty player record.</summary>
    public abstract IWire NewRecord();

    internal Type[] CommandTypes => field ??= [.. Commands.Select(make => make().GetType())];

    /// <summary>Stores a player's input of the tick. An input is sixteen bytes, whatever the game puts into them.</summary>
    public abstract void SetInput(Frame frame, int slot, UInt128 input);

    /// <summary>Lists that the rules work with during a tick: not part of the state.</summary>
    public virtual object? CreateScratch() => null;

    /// <summary>The ground that the match is played on.</summary>
    public virtual MapAsset? FindMap(Frame frame) => null;

    /// <summary>Makes the map's entities, before the first tick and before any system starts.</summary>
    public virtual void Populate(Frame frame) { }
}
