using System.Runtime.InteropServices;

namespace Velmora.Engine;

/// <summary>
/// Delivers the events of a match to the client. A tick that is predicted, rolled back and run again mostly raises the
/// same events. Each is delivered once; events that the verified tick doesn't raise are reported as cancelled.
/// </summary>
public sealed unsafe class EventDelivery
{
    abstract class Channel
    {
        public abstract void Deliver(byte* data);
        public abstract void Cancel(byte* data);
        public abstract void Unsubscribe(object owner);
    }

    sealed class Channel<T> : Channel where T : unmanaged
    {
        public readonly List<(object Owner, Action<T>? Raised, Action<T>? Cancelled)> Handlers = [];

        public override void Deliver(byte* data)
        {
            for (int i = 0; i < Handlers.Count; i++) Handlers[i].Raised?.Invoke(*(T*)data);
        }

        public override void Cancel(byte* data)
        {
            for (int i = 0; i < Handlers.Count; i++) Handlers[i].Cancelled?.Invoke(*(T*)data);
        }

        public override void Unsubscribe(object owner) => Handlers.RemoveAll(h => h.Owner == owner);
    }

    /// <summary>The delivered events of one unverified tick.</summary>
    sealed class DeliveredTick
    {
        public readonly List<(int Id, int Hash, int At)> Events = [];   // At: offset in Data
        public readonly List<bool> RaisedAgain = [];                    // raised again by the current run of the tick
        public byte[] Data = new byte[1024];
        public int Used;

        public void Clear()
        {
            Events.Clear();
            RaisedAgain.Clear();
            Used = 0;
        }
    }

    readonly Dictionary<int, DeliveredTick> shown = [];
    readonly Stack<DeliveredTick> spare = [];
    Channel?[] channels = new Channel?[64];
    byte[] waiting = GC.AllocateArray<byte>(64 << 10, pinned: true);
    int waitingBytes;

    /// <summary>
    /// Calls a handler for every event of a type, in the order of subscription, until its owner unsubscribes.
    /// </summary>
    public void Subscribe<T>(object owner, Action<T>? raised, Action<T>? cancelled = null)
        where T : unmanaged, IFrameEvent
    {
        if (T.Id >= channels.Length) Array.Resize(ref channels, T.Id * 2);
        channels[T.Id] ??= new Channel<T>();
        var channel = (Channel<T>)channels[T.Id]!;
        channel.Handlers.Add((owner, raised, cancelled));
    }

    public void Unsubscribe(object owner)
    {
        foreach (var channel in channels) channel?.Unsubscribe(owner);
    }

    /// <summary>Queues the events that a frame raised in the tick that it has just run.</summary>
    internal void Collect(Frame frame)
    {
        shown.TryGetValue(frame.Tick, out var before);
        if (before != null)
            for (int i = 0; i < before.RaisedAgain.Count; i++) before.RaisedAgain[i] = false;
        int cursor = 0;
        var bytes = frame.Raised.Bytes;
        for (int at = 0; at < bytes.Length;)
        {
            ref readonly var head = ref MemoryMarshal.AsRef<EventBuffer.Head>(bytes[at..]);
            var whole = bytes.Slice(at, head.Size);
            at += head.Size;
            if (!head.IsSynced)
            {
                if (before != null && MarkRaisedAgain(before, head.Id, head.Hash, ref cursor)) continue;
                if (!frame.IsVerified) Remember(ref before, frame.Tick, head.Id, head.Hash, whole);
            }
            Queue(whole, cancelled: false);
        }
        if (!frame.IsVerified || before == null) return;
        for (int i = 0; i < before.Events.Count; i++)
            if (!before.RaisedAgain[i])
            {
                int start = before.Events[i].At;
                int size = BitConverter.ToInt32(before.Data, start + 4);
                Queue(before.Data.AsSpan(start, size), cancelled: true);
            }
        shown.Remove(frame.Tick);
        before.Clear();
        spare.Push(before);
    }

    // Repeated events mostly come in the same order, so the search starts after the event that was found last.
    static bool MarkRaisedAgain(DeliveredTick tick, int id, int hash, ref int cursor)
    {
        for (int n = 0, count = tick.Events.Count; n < count; n++)
        {
            int i = cursor + n < count ? cursor + n : cursor + n - count;
            if (tick.RaisedAgain[i] || tick.Events[i].Id != id || tick.Events[i].Hash != hash) continue;
            tick.RaisedAgain[i] = true;
            cursor = i + 1;
            return true;
        }
        return false;
    }

    void Remember(ref DeliveredTick? tick, int number, int id, int hash, ReadOnlySpan<byte> whole)
    {
        if (tick == null)
        {
            tick = spare.Count > 0 ? spare.Pop() : new();
            shown[number] = tick;
        }
        if (tick.Used + whole.Length > tick.Data.Length)
            Array.Resize(ref tick.Data, (tick.Used + whole.Length) * 2);
        whole.CopyTo(tick.Data.AsSpan(tick.Used));
        tick.Events.Add((id, hash, tick.Used));
        tick.RaisedAgain.Add(true);
        tick.Used += whole.Length;
    }

    void Queue(ReadOnlySpan<byte> whole, bool cancelled)
    {
        int id = BitConverter.ToInt32(whole);
        if (id >= channels.Length || channels[id] == null) return;
        if (waitingBytes + whole.Length > waiting.Length)
        {
            var larger = GC.AllocateArray<byte>(waiting.Length * 2, pinned: true);
            waiting.AsSpan(0, waitingBytes).CopyTo(larger);
            waiting = larger;
        }
        whole.CopyTo(waiting.AsSpan(waitingBytes));
        if (cancelled) BitConverter.TryWriteBytes(waiting.AsSpan(waitingBytes), ~id);
        waitingBytes += whole.Length;
    }

    /// <summary>
    /// Drops the undelivered events when the client has fast-forwarded past them. Lasting events, such as the end of
    /// the match, are kept.
    /// </summary>
    internal void DropPending()
    {
        int kept = 0;
        for (int at = 0, size; at < waitingBytes; at += size)
        {
            ref readonly var head = ref MemoryMarshal.AsRef<EventBuffer.Head>(waiting.AsSpan(at));
            size = head.Size;
            if (!head.Lasts) continue;
            waiting.AsSpan(at, size).CopyTo(waiting.AsSpan(kept));
            kept += size;
        }
        waitingBytes = kept;
    }

    /// <summary>Calls the handlers on the caller's thread. Call this when all ticks of an update have run.</summary>
    internal void Deliver()
    {
        for (int at = 0; at < waitingBytes;)
        {
            int id = BitConverter.ToInt32(waiting, at);
            int size = BitConverter.ToInt32(waiting, at + 4);
            fixed (byte* data = &waiting[at + sizeof(EventBuffer.Head)])
                try
                {
                    if (id >= 0) channels[id]!.Deliver(data);
                    else channels[~id]!.Cancel(data);
                }
                catch (Exception exception)
                {
                    Log.Error($"a handler of event {Math.Max(id, ~id)} failed: {exception}");
                }
            at += size;
        }
        waitingBytes = 0;
    }
}
