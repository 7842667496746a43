using System.Runtime.InteropServices;

namespace Velmora.Simulation;

/// <summary>
/// What an entity starts with: an image of each of its components with their lists. The data are read into it once;
/// making an entity copies it.
/// </summary>
/// <param name="heap">Where the images' lists lie: one heap for all prototypes.</param>
public sealed unsafe class EntityPrototype(Heap heap) : Asset
{
    readonly List<(ComponentKind Kind, nint Image)> parts = [];

    /// <summary>The image of a component, made of zeros when it is new, to be filled.</summary>
    public byte* Add(ComponentKind kind)
    {
        if (Find(kind) is var there && there != null) return there;
        byte* image = (byte*)NativeMemory.AllocZeroed((nuint)kind.Size);
        parts.Add((kind, (nint)image));
        return image;
    }

    public byte* Find(ComponentKind kind)
    {
        foreach (var part in parts)
            if (part.Kind == kind) return (byte*)part.Image;
        return null;
    }

    public T* Find<T>() where T : unmanaged, IRecord => (T*)Find(ComponentKind.Of<T>());

    public ListView<T> Open<T>(ListOf<T> list) where T : unmanaged => new(heap, list.Handle);

    internal void Materialize(Frame frame, EntityRef entity)
    {
        foreach (var (kind, image) in parts)
        {
            byte* component = frame.Place(kind, entity);
            Buffer.MemoryCopy((byte*)image, component, kind.Size, kind.Size);
            kind.Shape.CopyLists(heap, frame.Heap, component);
        }
        frame.RaiseAdded(entity);
    }
}
