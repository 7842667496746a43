namespace Velmora.Engine;

/// <summary>Implemented by every event record. The generator writes the implementation.</summary>
public interface IFrameEvent
{
    static abstract int Id { get; }

    /// <summary>Whether the event is raised in verified ticks only, so it is never cancelled.</summary>
    static abstract bool IsVerifiedOnly { get; }

    /// <summary>Whether the event is delivered even if the client fast-forwards past its tick.</summary>
    static abstract bool IsNeverSkipped { get; }
}

/// <summary>The events that the rules have raised in the current tick, in order.</summary>
sealed unsafe class EventBuffer
{
    internal struct Head
    {
        public int Id, Size;
        public bool IsVerifiedOnly, IsNeverSkipped;
        public int Hash;
    }

    byte[] memory = GC.AllocateArray<byte>(64 << 10, pinned: true);
    int usedBytes;

    public void Clear() => usedBytes = 0;

    public void Raise<T>(in T e) where T : unmanaged, IFrameEvent
    {
        int size = sizeof(Head) + ((sizeof(T) + 7) & ~7);
        if (usedBytes + size > memory.Length)
        {
            var larger = GC.AllocateArray<byte>(memory.Length * 2, pinned: true);
            memory.AsSpan(0, usedBytes).CopyTo(larger);
            memory = larger;
        }
        fixed (byte* target = &memory[usedBytes])
        {
            T* data = (T*)(target + sizeof(Head));
            *data = e;
            int hash = Shape.Of<T>().Hash((byte*)data);
            *(Head*)target = new() { Id = T.Id, Size = size, IsVerifiedOnly = T.IsVerifiedOnly,
                IsNeverSkipped = T.IsNeverSkipped, Hash = hash };
        }
        usedBytes += size;
    }

    public ReadOnlySpan<byte> Bytes => memory.AsSpan(0, usedBytes);

    public bool Has<T>(out T e) where T : unmanaged, IFrameEvent
    {
        fixed (byte* start = memory)
            for (byte* header = start; header < start + usedBytes; header += ((Head*)header)->Size)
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
        if (IsVerified || !T.IsVerifiedOnly) RaisedEvents.Raise(e);
    }

    /// <summary>
    /// Whether the last tick raised an event of this type. For callers without an <see cref="EventDelivery"/>.
    /// </summary>
    public bool HasRaised<T>(out T e) where T : unmanaged, IFrameEvent => RaisedEvents.Has(out e);
}
