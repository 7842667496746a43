namespace Velmora.Simulation;

/// <summary>
/// What an entity starts with: an image of each of its components with their lists. The data are read into it once;
/// making an entity copies it.
/// </summary>
public sealed unsafe class EntityPrototype : Asset
{
    readonly List<Part> parts = [];

    internal sealed class Part(ComponentKind kind, byte* component, ListImage[] lists)
    {
        public readonly ComponentKind Kind = kind;
        public readonly byte* Component = component;
        public readonly ListImage[] Lists = lists;
    }

    internal void Materialize(Frame frame, EntityRef entity)
    {
        foreach (var part in parts)
        {
            byte* component = frame.Place(part.Kind, entity);
            Buffer.MemoryCopy(part.Component, component, part.Kind.Size, part.Kind.Size);
            foreach (var list in part.Lists) list.CopyTo(frame.Heap, component);
        }
        frame.RaiseAdded(entity);
    }
}
