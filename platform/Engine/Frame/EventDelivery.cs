using System.Runtime.InteropServices;

namespace Velmora.Engine;

/// <summary>
/// Delivers the events of a match to the client. A tick that is predicted, rolled back and run again mostly raises the
/// same events. Each event is delivered only once. If the verified tick doesn't raise a delivered event, the client is
/// told that the event was cancelled.
/// </summary>
public sealed unsafe class EventDelivery
{
    abstract class Channel
    {
        public abstract void Deliver(byte* data, bool isCancelled);
        public abstract void Unsubscribe(object owner);
        public abstract void RemoveUnsubscribed();
        public abstract IEnumerable<Delegate?> GetMethods();
    }

    delegate void DeliverMethod(byte* data, bool isCancelled);

    sealed class Channel<T> : Channel where T : unmanaged
    {
        public readonly List<(object Owner, Action<T>? Raised, Action<T>? Cancelled)> Handlers = [];

        /// <summary>Calls all handlers, even if one of them fails or unsubscribes.</summary>
        public override void Deliver(byte* data, bool isCancelled)
        {
            for (int i = 0; i < Handlers.Count; i++)
                try
                {
                    var handler = isCancelled ? Handlers[i].Cancelled : Handlers[i].Raised;
                    handler?.Invoke(*(T*)data);
                }
                catch (Exception exception) { Log.Error($"a handler of {typeof(T).Name} failed: {exception}"); }
        }

        // The entries keep their positions, because a handler may unsubscribe while an event is delivered.
        public override void Unsubscribe(object owner)
        {
            for (int i = 0; i < Handlers.Count; i++)
                if (Handlers[i].Owner == owner) Handlers[i] = default;
        }

        public override void RemoveUnsubscribed() => Handlers.RemoveAll(static handler => handler.Owner == null);

        public override IEnumerable<Delegate?> GetMethods() =>
            Handlers.SelectMany(static handler => (Delegate?[])[handler.Raised, handler.Cancelled])
                .Prepend(new DeliverMethod(Deliver));
    }

    /// <summary>The delivered events of one unverified tick.</summary>
    sealed class DeliveredTick
    {
        public readonly List<(int Id, int Hash, int At)> Events = [];   // At: offset in Data
        public readonly List<bool> RaisedAgain = [];                    // raised again by the current run of the tick
        public byte[] Data = new byte[1024];
        public int UsedBytes;

        public void Clear()
        {
            Events.Clear();
            RaisedAgain.Clear();
            UsedBytes = 0;
        }
    }

    readonly Dictionary<int, DeliveredTick> deliveredTicks = [];
    readonly Stack<DeliveredTick> unusedTicks = [];
    Channel?[] channels = new Channel?[64];
    byte[] queue = GC.AllocateArray<byte>(64 << 10, pinned: true);
    int queuedBytes;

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

    /// <summary>
    /// Returns a task that compiles the delivery of all events that have been subscribed to. Otherwise the first event
    /// of each type would delay a rendered frame.
    /// </summary>
    public Task Compile()
    {
        Delegate[] methods = [.. channels.SelectMany(static channel => channel?.GetMethods() ?? []).OfType<Delegate>()];
        return Task.Run(() => Array.ForEach(methods, static method => RulesWarmup.Compile(method.Method)));
    }

    /// <summary>Queues the events that a frame raised in the tick that it has just run.</summary>
    internal void Collect(Frame frame)
    {
        deliveredTicks.TryGetValue(frame.Tick, out var delivered);
        if (delivered != null)
            for (int i = 0; i < delivered.RaisedAgain.Count; i++) delivered.RaisedAgain[i] = false;
        int cursor = 0;
        var bytes = frame.RaisedEvents.Bytes;
        for (int offset = 0; offset < bytes.Length;)
        {
            ref readonly var head = ref MemoryMarshal.AsRef<EventBuffer.Head>(bytes[offset..]);
            var eventBytes = bytes.Slice(offset, head.Size);
            offset += head.Size;
            if (!head.IsVerifiedOnly)
            {
                if (delivered != null && MarkRaisedAgain(delivered, head.Id, head.Hash, ref cursor)) continue;
                if (!frame.IsVerified) AddDelivered(ref delivered, frame.Tick, head.Id, head.Hash, eventBytes);
            }
            Queue(eventBytes, cancelled: false);
        }
        if (!frame.IsVerified || delivered == null) return;
        for (int i = 0; i < delivered.Events.Count; i++)
            if (!delivered.RaisedAgain[i])
            {
                int start = delivered.Events[i].At;
                int size = BitConverter.ToInt32(delivered.Data, start + 4);
                Queue(delivered.Data.AsSpan(start, size), cancelled: true);
            }
        deliveredTicks.Remove(frame.Tick);
        delivered.Clear();
        unusedTicks.Push(delivered);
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

    void AddDelivered(ref DeliveredTick? tick, int tickNumber, int id, int hash, ReadOnlySpan<byte> eventBytes)
    {
        if (tick == null)
        {
            tick = unusedTicks.Count > 0 ? unusedTicks.Pop() : new();
            deliveredTicks[tickNumber] = tick;
        }
        if (tick.UsedBytes + eventBytes.Length > tick.Data.Length)
            Array.Resize(ref tick.Data, (tick.UsedBytes + eventBytes.Length) * 2);
        eventBytes.CopyTo(tick.Data.AsSpan(tick.UsedBytes));
        tick.Events.Add((id, hash, tick.UsedBytes));
        tick.RaisedAgain.Add(true);
        tick.UsedBytes += eventBytes.Length;
    }

    void Queue(ReadOnlySpan<byte> eventBytes, bool cancelled)
    {
        int id = BitConverter.ToInt32(eventBytes);
        if (id >= channels.Length || channels[id] == null) return;
        if (queuedBytes + eventBytes.Length > queue.Length)
        {
            var larger = GC.AllocateArray<byte>(queue.Length * 2, pinned: true);
            queue.AsSpan(0, queuedBytes).CopyTo(larger);
            queue = larger;
        }
        eventBytes.CopyTo(queue.AsSpan(queuedBytes));
        if (cancelled) BitConverter.TryWriteBytes(queue.AsSpan(queuedBytes), ~id);   // a negative ID cancels the event
        queuedBytes += eventBytes.Length;
    }

    /// <summary>
    /// Drops the undelivered events when the client has fast-forwarded past them. Events that players must not miss,
    /// such as the end of the match, are kept.
    /// </summary>
    internal void DropPending()
    {
        int keptBytes = 0;
        for (int offset = 0, size; offset < queuedBytes; offset += size)
        {
            ref readonly var head = ref MemoryMarshal.AsRef<EventBuffer.Head>(queue.AsSpan(offset));
            size = head.Size;
            if (!head.IsNeverSkipped) continue;
            queue.AsSpan(offset, size).CopyTo(queue.AsSpan(keptBytes));
            keptBytes += size;
        }
        queuedBytes = keptBytes;
    }

    /// <summary>Calls the handlers on the caller's thread. Call this when all ticks of an update have run.</summary>
    internal void Deliver()
    {
        for (int offset = 0; offset < queuedBytes;)
        {
            int id = BitConverter.ToInt32(queue, offset);
            int size = BitConverter.ToInt32(queue, offset + 4);
            fixed (byte* data = &queue[offset + sizeof(EventBuffer.Head)])
                channels[Math.Max(id, ~id)]!.Deliver(data, isCancelled: id < 0);
            offset += size;
        }
        queuedBytes = 0;
        foreach (var channel in channels) channel?.RemoveUnsubscribed();
    }
}
