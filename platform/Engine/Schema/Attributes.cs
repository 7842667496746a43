namespace Velmora.Engine;

/// <summary>
/// Marks a struct that is stored in frames. The generator writes the code that saves and hashes the fields.
/// </summary>
[AttributeUsage(AttributeTargets.Struct)]
public sealed class RecordAttribute : Attribute;

/// <summary>Marks a record as a component of entities.</summary>
/// <param name="order">the place in the game's list of components</param>
[AttributeUsage(AttributeTargets.Struct)]
public sealed class ComponentAttribute(int order) : Attribute
{
    public int Order => order;
}

/// <summary>
/// Marks a field that data files can't set, because only the rules write it. On a record, the attribute applies to all
/// fields.
/// </summary>
[AttributeUsage(AttributeTargets.Struct | AttributeTargets.Class | AttributeTargets.Field)]
public sealed class StateAttribute : Attribute;

/// <summary>
/// Marks a field that no rule reads, so data can't set it. Don't remove such a field: all clients rely on the order of
/// the fields.
/// </summary>
[AttributeUsage(AttributeTargets.Field)]
public sealed class UnreadAttribute : Attribute;

/// <summary>
/// Marks a struct that holds one of several records in the same bytes. The members are numbered from 1 in their order.
/// </summary>
[AttributeUsage(AttributeTargets.Struct)]
public sealed class UnionAttribute : Attribute;

/// <summary>Marks an event that the rules send to the client.</summary>
[AttributeUsage(AttributeTargets.Struct)]
public sealed class EventAttribute(int id) : Attribute
{
    public int Id => id;

    /// <summary>
    /// Whether the event is raised in verified ticks only. Use it for effects that can't be undone, such as a message.
    /// </summary>
    public bool VerifiedOnly { get; set; }

    /// <summary>
    /// Whether the event is delivered even if the client fast-forwards past its tick. Use it for events that players
    /// must not miss, such as the end of a match.
    /// </summary>
    public bool NeverSkipped { get; set; }
}

/// <summary>
/// Marks a struct that has a method for each value of an enum. Each method has the name of its value. The generator
/// adds a method Run, which gets a value and calls the method for it.
/// </summary>
[AttributeUsage(AttributeTargets.Struct)]
public sealed class DispatchAttribute(Type names) : Attribute
{
    public Type Names => names;
}

/// <summary>
/// Marks a class that is sent over the network, see <see cref="INetworkMessage"/>. Its public fields are written in the
/// order of declaration. All peers rely on that order, so new fields must go to the end.
/// </summary>
[AttributeUsage(AttributeTargets.Class)]
public sealed class WireAttribute : Attribute;

/// <summary>Sends an enum field as one byte instead of four.</summary>
[AttributeUsage(AttributeTargets.Field)]
public sealed class ByteAttribute : Attribute;

/// <summary>Implemented by every record. The generator writes the implementation.</summary>
public interface IRecord
{
    /// <summary>Describes how the record is stored in memory.</summary>
    static abstract Shape Shape { get; }
}

/// <summary>The entry point for raising events. The generator adds an extension method for each event.</summary>
public readonly struct Events(Frame frame)
{
    public Frame Frame => frame;
}
