namespace Velmora.Engine;

/// <summary>Implemented by every event record. The generator writes the implementation.</summary>
public interface IFrameEvent
{
    static abstract int Id { get; }

    /// <summary>Whether the event is raised in verified ticks only, so it is never cancelled.</summary>
    static abstract bool IsSynced { get; }

    /// <summary>Whether the event is delivered even if the client fast-forwards past its tick.</summary>
    static abstract bool Lasts { get; }
}

/// <summary>The events that the rules have raised in the current tick, in order.</summary>
sealed unsafe class EventBuffer
{
    internal struct Head
    {
        public int Id, Size;
        public bool IsSynced, Lasts;
        public int Hash;
    }

    byte[] memory = GC.AllocateArray<byte>(64 << 10, pinned: true);
    int used;

    public void Clear() => used = 0;

    public void Raise<T>(in T e) where T : unmanaged, IFrameEvent
    {
        int size = sizeof(Head) + (sizeof(T) + 7 & ~7);
        if (used + size > memory.Length)
        {
            var larger = GC.AllocateArray<byte>(memory.Length * 2, pinned: true);
            memory.AsSpan(0, used).CopyTo(larger);
            memory = larger;
        }
        fixed (byte* target = &memory[used])
        {
            T* data = (T*)(target + sizeof(Head));
            *data = e;
            int hash = Shape.Of<T>().Hash((byte*)data);
            *(Head*)target = new() { Id = T.Id, Size = size, IsSynced = T.IsSynced, Lasts = T.Lasts, Hash = hash };
        }
        used += size;
    }

    public ReadOnlySpan<byte> Bytes => memory.AsSpan(0, used);

    public bool Has<T>(out T e) where T : unmanaged, IFrameEvent
    {
        fixed (byte* start = memory)
            for (byte* header = start; header < start + used; header += ((Head*)header)->Size)
                if (((Head*)header)->Id == T.Id)
                {
                    e = *(T*)(header + sizeof(Head));
                    return true;
                }
        e = default;
        return false;
    }
}

public sealed partial class Frame
{
    /// <summary>Sends an event to the client. Nothing in the frame depends on it.</summary>
    public void Raise<T>(in T e) where T : unmanaged, IFrameEvent
    {
        if (IsVerified || !T.IsSynced) Raised.Raise(e);
    }

    /// <summary>
    /// Whether the last tick raised an event of this type. For callers without an <see cref="EventDelivery"/>.
    /// </summary>
    public bool HasRaised<T>(out T e) where T : unmanaged, IFrameEvent => Raised.Has(out e);
}
