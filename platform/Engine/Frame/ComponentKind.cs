namespace Velmora.Engine;

/// <summary>A component type: its place in the frame and its signals.</summary>
public abstract unsafe class ComponentKind
{
    public abstract Type Type { get; }
    public abstract int Size { get; }
    public string Name => Type.Name;

    /// <summary>Describes how the component is stored in memory.</summary>
    public Shape Shape => field ??= Shape.Of(Type);

    /// <summary>
    /// Index of the component type. It is the same in every process, because it follows an explicit list and not the
    /// order of first use.
    /// </summary>
    public int Number { get; internal set; } = -1;

    internal int PoolOffset;

    public static ComponentKind Of<T>() where T : unmanaged => TypedComponentKind<T>.Instance;

    internal abstract void RaiseAdded(Frame frame, EntityRef entity, void* component);
    internal abstract void RaiseRemoved(Frame frame, EntityRef entity, void* component);
    internal abstract void SetPlace(int number, int offset);
}

sealed unsafe class TypedComponentKind<T> : ComponentKind where T : unmanaged
{
    public static readonly TypedComponentKind<T> Instance = new();

    // Static, so that accessing a component needs no lookup. A component type must therefore have the same place in all
    // games of a process. That is true for the engine's own components, because they come first in every frame. Two
    // different games in one process can't share any other component.
    public static int Index = -1, Offset;

    public override Type Type => typeof(T);
    public override int Size => sizeof(T);

    internal override void SetPlace(int number, int offset)
    {
        if (Index >= 0 && (Index != number || Offset != offset))
            throw new InvalidOperationException($"{Name} already has another place in the frames of this process");
        Index = number;
        Offset = offset;
        Number = number;
        PoolOffset = offset;
    }

    internal override void RaiseAdded(Frame frame, EntityRef entity, void* component)
    {
        foreach (var system in frame.Receivers<ISignalOnComponentAdded<T>>())
            system.OnAdded(frame, entity, ref *(T*)component);
    }

    internal override void RaiseRemoved(Frame frame, EntityRef entity, void* component)
    {
        foreach (var system in frame.Receivers<ISignalOnComponentRemoved<T>>())
            system.OnRemoved(frame, entity, ref *(T*)component);
    }
}
