using System.Runtime.InteropServices;

namespace Velmora.Simulation;

/// <summary>Implemented by every event record (the generator does it).</summary>
public interface IFrameEvent
{
    static abstract int Id { get; }

    /// <summary>Raised on verified ticks only: it happens once and for good.</summary>
    static abstract bool IsSynced { get; }
}

/// <summary>What the rules have raised in the running tick, one after the other.</summary>
sealed unsafe class EventBuffer
{
    internal struct Head
    {
        public int Id, Size;
        public int Synced, Hash;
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
        fixed (byte* at = &memory[used])
        {
            T* data = (T*)(at + sizeof(Head));
            *data = e;
            *(Head*)at = new() { Id = T.Id, Size = size, Synced = T.IsSynced ? 1 : 0, Hash = Shape.Of<T>().Hash((byte*)data) };
        }
        used += size;
    }

    public ReadOnlySpan<byte> Bytes => memory.AsSpan(0, used);
}

public sealed partial class Frame
{
    /// <summary>Tells the client something. Nothing in the frame depends on it.</summary>
    public void Raise<T>(in T e) where T : unmanaged, IFrameEvent
    {
        if (IsVerified || !T.IsSynced) Raised.Raise(e);
    }
}
