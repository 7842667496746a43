using System.Runtime.CompilerServices;
using System.Runtime.InteropServices;

namespace Velmora.Engine;

/// <summary>
/// The complete state of a match at one tick, in one block of memory that is copied as a whole. Components never move,
/// so a rule can hold a reference to one while it creates and destroys entities.
/// </summary>
public sealed unsafe partial class Frame : IDisposable
{
    public const int MaxEntities = 1024, MaxPlayers = 10;

    readonly byte* block;
    readonly FrameHead* head;
    readonly Layout layout;
    readonly SystemList systems;
    readonly INetworkMessage?[] records = new INetworkMessage?[MaxPlayers];
    readonly INetworkMessage?[] previousRecords = new INetworkMessage?[MaxPlayers];
    readonly INetworkMessage?[] commands = new INetworkMessage?[MaxPlayers];
    readonly byte[] flags = new byte[MaxPlayers];
    bool disposed;

    internal Frame(GameRules rules, Layout layout, Assets assets, object config)
    {
        Rules = rules;
        this.layout = layout;
        Assets = assets;
        Settings = config;
        systems = new(rules.CreateSystems());
        TemporaryLists = rules.CreateTemporaryLists();
        block = (byte*)NativeMemory.AlignedAlloc((nuint)layout.Total, 4096);
        head = (FrameHead*)block;
        ClearHeads();
        Heap = Heap.Format(block + layout.Heap, layout.HeapSize);
        Physics = new(this);
        Navigation = new(this);
        RaisedEvents = new();
    }

    /// <summary>
    /// Clears the headers only. Other parts are cleared when they are first used, because untouched pages take no
    /// memory.
    /// </summary>
    void ClearHeads()
    {
        *head = default;
        NativeMemory.Clear(block + layout.Globals, (nuint)Rules.GlobalsSize);
        foreach (var kind in layout.Kinds) *Pool(kind) = default;
    }

    public GameRules Rules { get; }
    public Assets Assets { get; }

    /// <summary>The settings of the match, shared by all its frames.</summary>
    public object Settings { get; }

    /// <summary>Temporary lists of the rules. They are not part of the state.</summary>
    public object? TemporaryLists { get; }

    public Heap Heap { get; }
    public Physics2D Physics { get; }
    public NavMesh Navigation { get; }
    internal EventBuffer RaisedEvents { get; }

    public int Tick => head->Tick;
    public Fp DeltaTime => head->DeltaTime;
    public int PlayerCount => head->PlayerCount;
    public ref FrameRandom Random => ref head->Random;

    /// <summary>Whether the tick is final: it is the same on all clients and is never rolled back.</summary>
    public bool IsVerified { get; private set; }
    public bool IsPredicted => !IsVerified;

    public ref T Globals<T>() where T : unmanaged => ref *(T*)(block + layout.Globals);

    internal byte* GlobalsMemory => block + layout.Globals;
    internal ref ulong ToggledRegions => ref head->ToggledRegions;
    internal ref ListOf<int> Contacts => ref head->Contacts;
    internal IReadOnlyList<ComponentKind> Kinds => layout.Kinds;

    // ---- lists

    public ListOf<T> NewList<T>(int capacity = 8) where T : unmanaged => new(Heap.CreateList(sizeof(T), capacity));
    public ListView<T> Open<T>(ListOf<T> list) where T : unmanaged => new(Heap, list.Handle);

    public void Free<T>(ref ListOf<T> list) where T : unmanaged
    {
        Heap.Free(list.Handle);
        list = default;
    }

    public MapOf<TKey, TValue> NewMap<TKey, TValue>(int capacity = 8)
        where TKey : unmanaged, IEquatable<TKey> where TValue : unmanaged =>
            new(Heap.CreateList(sizeof(Pair<TKey, TValue>), capacity));

    public MapView<TKey, TValue> Open<TKey, TValue>(MapOf<TKey, TValue> map)
        where TKey : unmanaged, IEquatable<TKey> where TValue : unmanaged => new(Heap, map.Handle);

    public void Free<TKey, TValue>(ref MapOf<TKey, TValue> map)
        where TKey : unmanaged, IEquatable<TKey> where TValue : unmanaged
    {
        Heap.Free(map.Handle);
        map = default;
    }

    // ---- players

    /// <summary>
    /// Returns the newest record that a player has sent, with data such as name and hero. Records are part of the
    /// state. Don't change them in place, but set a changed copy.
    /// </summary>
    public INetworkMessage? GetRecord(int slot) => records[slot];

    public void SetRecord(int slot, INetworkMessage? record) => records[slot] = record;

    /// <summary>Returns a player's record as it was before this tick.</summary>
    public INetworkMessage? GetPreviousRecord(int slot) => previousRecords[slot];

    public INetworkMessage? GetPlayerCommand(int slot) => commands[slot];

    /// <summary>Returns flags such as <see cref="SlotTick.NotPresent"/>.</summary>
    public int GetPlayerInputFlags(int slot) => flags[slot];

    /// <summary>
    /// The slots that this client controls. Rules may use them only to choose events for this client. Any other use
    /// would make the clients' frames differ.
    /// </summary>
    public IReadOnlyList<int> LocalSlots { get; internal set; } = [];

    public bool IsLocal(int slot)
    {
        for (int i = 0; i < LocalSlots.Count; i++)
            if (LocalSlots[i] == slot) return true;
        return false;
    }

    // ---- systems

    public bool IsEnabled(GameSystem system) => (head->Systems & system.Mask) == system.Mask;
    public bool IsEnabled<T>() where T : GameSystem => IsEnabled(systems.Find<T>());
    public void Enable<T>() where T : GameSystem => head->Systems |= systems.Find<T>().Bit;
    public void Disable<T>() where T : GameSystem => head->Systems &= ~systems.Find<T>().Bit;

    /// <summary>Returns the enabled systems that receive a signal, in execution order.</summary>
    public ReceiverQuery<T> Receivers<T>() where T : class => new(this, systems.Receivers<T>());

    internal void Run(GameSystem system)
    {
        if (!IsEnabled(system)) return;
        try
        {
            system.Update(this);
        }
        catch (Exception exception)
        {
            LogSystemError(system, exception);
        }
    }

    // The same exception occurs on all clients, so the match can continue.
    internal void LogSystemError(object system, Exception exception) =>
        Log.Error($"{system.GetType().Name} failed in tick {Tick}: {exception}", key: $"{exception}");

    // ---- ticks

    internal void Start(int seed, int playerCount, int tickRate)
    {
        IsVerified = true;
        head->Random = new FrameRandom(seed);
        head->PlayerCount = playerCount;
        head->DeltaTime = Fp.SafeDiv(1, tickRate);
        head->Systems = ulong.MaxValue;
        Rules.Populate(this);
        foreach (var system in systems.All) system.OnInit(this);
        EndTick();
    }

    /// <summary>Runs one tick with the given input of all slots.</summary>
    public void Step(TickInput input, bool verified)
    {
        head->Tick++;
        IsVerified = verified;
        Physics.DropSnapshot();
        RaisedEvents.Clear();
        for (int slot = 0; slot < head->PlayerCount; slot++)
        {
            ref var slotInput = ref input.Slots[slot];
            flags[slot] = slotInput.Flags;
            commands[slot] = slotInput.Command;
            previousRecords[slot] = records[slot];
            Rules.SetInput(this, slot, slotInput.Input);
        }
        // The rules check each record before the next one is set, so a rejected record can't affect the next check.
        for (int slot = 0; slot < head->PlayerCount; slot++)
        {
            if (input.Slots[slot].Record is not { } record) continue;
            records[slot] = record;
            SignalRecordSet(slot);
        }
        foreach (var system in systems.Roots) Run(system);
        EndTick();
    }

    void SignalRecordSet(int slot)
    {
        foreach (var system in Receivers<ISignalOnPlayerDataSet>())
            try
            {
                system.OnPlayerDataSet(this, slot);
            }
            catch (Exception exception)
            {
                LogSystemError(system, exception);
            }
    }

    void EndTick()
    {
        Physics.EndTick();
        ReleasePlaces();
        Heap.EndTick();
    }

    // ---- copies

    /// <summary>Copies the state of another frame of the same match.</summary>
    [MethodImpl(MethodImplOptions.AggressiveOptimization)]       // tiered compilation produces slower code here
    public void CopyFrom(Frame other)
    {
        IsVerified = other.IsVerified;
        // Versions and places are the last fields of their headers, so copying can stop after the last entity. The end
        // is that of the larger frame, so that entries which only this frame had are overwritten. Versions are needed
        // for longer than their entities.
        int entityEnd = Math.Max(head->End, other.head->End);
        int maxEntityEnd = Math.Max(head->MaxEnd, other.head->MaxEnd);
        Copy(other, 0, sizeof(FrameHead) - (MaxEntities - maxEntityEnd) * sizeof(int));
        Copy(other, layout.Globals, Rules.GlobalsSize);
        foreach (var kind in layout.Kinds)
        {
            var otherPool = (PoolHead*)(other.block + kind.PoolOffset);
            Copy(other, kind.PoolOffset, sizeof(PoolHead) - (MaxEntities - entityEnd) * sizeof(short));
            if (kind.Size > 0) Copy(other, kind.PoolOffset + sizeof(PoolHead), otherPool->End * kind.Size);
        }
        Copy(other, layout.Heap, other.Heap.UsedBytes);
        Array.Copy(other.records, records, MaxPlayers);
        Physics.DropSnapshot();
    }

    /// <summary>The number of bytes that <see cref="CopyFrom"/> copies at most.</summary>
    public long UsedBytes
    {
        get
        {
            long bytes = sizeof(FrameHead) + Rules.GlobalsSize + Heap.UsedBytes;
            foreach (var kind in layout.Kinds)
                bytes += sizeof(PoolHead) - (MaxEntities - head->End) * sizeof(short) + Pool(kind)->End * kind.Size;
            return bytes;
        }
    }

    [MethodImpl(MethodImplOptions.AggressiveInlining)]
    void Copy(Frame other, int start, int bytes) => Buffer.MemoryCopy(other.block + start, block + start, bytes, bytes);

    public void Dispose()
    {
        if (disposed) return;
        disposed = true;
        NativeMemory.AlignedFree(block);
        GC.SuppressFinalize(this);
    }

    ~Frame() => Dispose();
}
