namespace Velmora.Engine;

/// <summary>
/// The components that a new entity starts with, lists included. They are read from data once and copied into each
/// entity.
/// </summary>
public sealed unsafe class EntityPrototype(Assets assets) : Asset
{
    // Image: handle of a list on the assets' heap, whose only element is the component with its initial values
    readonly record struct Part(ComponentKind Kind, Shape Shape, int Image);

    readonly List<Part> parts = [];

    readonly Dictionary<string, string> notes = [];

    internal bool IsFilled { get; set; }

    /// <summary>
    /// Returns a text for the client, such as the name of the entity's look, or "" if the data have none.
    /// </summary>
    public string GetNote(string name) => notes.GetValueOrDefault(name, "");

    internal void SetNote(string name, string text) => notes[name] = text;

    /// <summary>Returns the component's initial values, or null. Only data readers may change them.</summary>
    public T* Find<T>() where T : unmanaged => (T*)FindRaw(ComponentKind.Of<T>());

    internal byte* FindRaw(ComponentKind kind)
    {
        foreach (var part in parts)
            if (part.Kind == kind) return ImageOf(part);
        return null;
    }

    public ListView<T> Open<T>(ListOf<T> list) where T : unmanaged => new(assets.Heap, list.Handle);

    /// <summary>
    /// Copies all components of another prototype. Both share their lists, because lists are never changed in place.
    /// </summary>
    public void CopyFrom(EntityPrototype other)
    {
        foreach (var (name, text) in other.notes) notes[name] = text;
        foreach (var part in other.parts)
        {
            var ownPart = GetOrAddPart(part.Kind);
            Buffer.MemoryCopy(other.ImageOf(part), ImageOf(ownPart), part.Kind.Size, part.Kind.Size);
        }
    }

    /// <summary>Reads a component from data. Fields that are missing in the data keep their values.</summary>
    public void Fill(IDataReader reader, ComponentKind kind, DataNode data)
    {
        var part = GetOrAddPart(kind);
        part.Shape.Fill(reader, assets.Heap, ImageOf(part), data);
    }

    /// <summary>Adds the prototype's components to a new entity.</summary>
    internal void Materialize(Frame frame, EntityRef entity)
    {
        foreach (var part in parts)
        {
            byte* component = frame.AddZeroed(part.Kind, entity);
            Buffer.MemoryCopy(ImageOf(part), component, part.Kind.Size, part.Kind.Size);
            part.Shape.CopyLists(assets.Heap, frame.Heap, component);
        }
        var view = (View*)frame.AddZeroed(ComponentKind.Of<View>(), entity);
        view->Prototype = new(Id);
        frame.RaiseAdded(entity);
    }

    Part GetOrAddPart(ComponentKind kind)
    {
        foreach (var existingPart in parts)
            if (existingPart.Kind == kind) return existingPart;
        var part = new Part(kind, Shape.Of(kind.Type), assets.Heap.CreateList(kind.Size, 1));
        assets.Heap.Append(part.Image);
        parts.Add(part);
        return part;
    }

    byte* ImageOf(Part part) => assets.Heap.At(part.Image, 0);
}
