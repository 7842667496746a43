namespace Velmora.Engine;

/// <summary>
/// The memory layout of a frame: header, pools of the engine's components, globals, pools of the game's components,
/// heap. The engine's components come first, so that they have the same offset in every game.
/// </summary>
sealed unsafe class Layout
{
    const int Size = 16 << 20;   // reserved address space: untouched pages take no memory

    /// <summary>
    /// Locked while a layout sets the offsets of the component types, because several matches may start at the same
    /// time.
    /// </summary>
    static readonly Lock offsetsLock = new();

    public readonly ComponentKind[] Kinds;
    public readonly int Globals, Heap;              // offsets in bytes
    public readonly int HeapSize, Total = Size;

    public Layout(GameRules rules)
    {
        using var scope = offsetsLock.EnterScope();
        int offset = Align(sizeof(FrameHead));
        var kinds = new List<ComponentKind>();
        foreach (var kind in EngineComponents.All) Place(kind);
        Globals = offset;
        offset = Align(offset + rules.GlobalsSize);
        foreach (var kind in rules.Components) Place(kind);
        Kinds = [.. kinds];
        if (Kinds.Length > 64) throw new InvalidOperationException("a frame holds 64 kinds of component at most");
        Heap = offset;
        HeapSize = Size - offset;

        void Place(ComponentKind kind)
        {
            kind.SetPlace(kinds.Count, offset);
            kinds.Add(kind);
            offset = Align(offset + sizeof(PoolHead) + kind.Size * Frame.MaxEntities);
        }
    }

    static int Align(int bytes) => (bytes + 63) & ~63;
}

/// <summary>
/// Header of the pool for one kind of component. Components never move. A new component takes the lowest free place.
/// </summary>
unsafe struct PoolHead
{
    public EntityBits Owners;                       // entities that have the component
    public EntityBits UsedPlaces, FreedPlaces;      // places in use, and places freed in this tick
    public int End, Pad;                            // index after the last place in use
    public fixed short Places[Frame.MaxEntities];   // by entity index: place of the component + 1; 0 = none
}

unsafe struct FrameHead
{
    public int Tick, PlayerCount;
    public int End, MaxEnd;         // index after the last entity, and the highest value that it has had
    public Fp DeltaTime;
    public FrameRandom Random;
    public ulong Systems;                   // enabled systems, one bit each
    public ulong RemovedKinds;              // kinds of component that were removed in this tick, one bit each
    public ulong ToggledRegions;            // navigation regions that differ from their initial state, one bit each
    public ListOf<int> Contacts;            // trigger contacts of the last tick
    public EntityBits Alive, FreedEntities; // existing entities, and those removed in this tick
    public fixed int Version[Frame.MaxEntities];
}
