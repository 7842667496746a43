namespace Velmora.Engine;

/// <summary>A record of the frame: declared once as a plain struct, everything else is derived.</summary>
[AttributeUsage(AttributeTargets.Struct)]
public sealed class RecordAttribute : Attribute;

/// <summary>A record that entities carry; the number is its place in the game's list.</summary>
[AttributeUsage(AttributeTargets.Struct)]
public sealed class ComponentAttribute(int order) : Attribute
{
    public int Order => order;
}

/// <summary>What the match writes, or the rules when it begins: data can't set it. On a record it counts for all fields.</summary>
[AttributeUsage(AttributeTargets.Struct | AttributeTargets.Class | AttributeTargets.Field)]
public sealed class StateAttribute : Attribute;

/// <summary>No rule reads this field, so data can't set it. It stays because all players' machines have agreed on the order of fields.</summary>
[AttributeUsage(AttributeTargets.Field)]
public sealed class UnreadAttribute : Attribute;

/// <summary>One of several records in the same bytes; the members are numbered from 1 in their order.</summary>
[AttributeUsage(AttributeTargets.Struct)]
public sealed class UnionAttribute : Attribute;

/// <summary>Something that the rules tell the client.</summary>
[AttributeUsage(AttributeTargets.Struct)]
public sealed class EventAttribute(int id) : Attribute
{
    public int Id => id;

    /// <summary>Raised on verified ticks only: for what nobody could take back, as a message.</summary>
    public bool Synced { get; set; }

    /// <summary>Also told to who hurries past it, as the end of a match. Everything else is no news any more by then.</summary>
    public bool Lasts { get; set; }
}

/// <summary>Holds a method for each value of an enum, with its name. The generator makes Run, which calls the one that is asked for.</summary>
[AttributeUsage(AttributeTargets.Struct)]
public sealed class RulesAttribute(Type names) : Attribute
{
    public Type Names => names;
}

/// <summary>
/// Crosses the network, see <see cref="IWire"/>: its public fields, one after the other as they stand there. All machines have agreed on that, so a
/// new one goes to the end.
/// </summary>
[AttributeUsage(AttributeTargets.Class)]
public sealed class WireAttribute : Attribute;

/// <summary>An enumeration that takes one byte on its way, and not four.</summary>
[AttributeUsage(AttributeTargets.Field)]
public sealed class ByteAttribute : Attribute;

public interface IRecord
{
    static abstract Shape Shape { get; }
}

/// <summary>The way to the operations that raise events; the generator makes one for each.</summary>
public readonly struct Events(Frame frame)
{
    public Frame Frame => frame;
}
