namespace Velmora.Engine;

/// <summary>
/// Where things lie in a frame's memory: head, pools of the engine's components, globals, pools of the game's, heap.
/// The engine's come first, so that they have the same place in the frames of every game.
/// </summary>
sealed unsafe class Layout
{
    const int Size = 16 << 20;   // pages that nobody touches cost nothing

    /// <summary>Components learn their place from the first frame, and several matches may begin at once.</summary>
    static readonly Lock placing = new();

    public readonly ComponentKind[] Kinds;
    public readonly int Globals, Heap, HeapSize, Total = Size;

    public Layout(GameRules rules)
    {
        using var alone = placing.EnterScope();
        int at = Align(sizeof(FrameHead));
        var kinds = new List<ComponentKind>();
        foreach (var kind in EngineComponents.All) Place(kind);
        Globals = at;
        at = Align(at + rules.GlobalsSize);
        foreach (var kind in rules.Components) Place(kind);
        Kinds = [.. kinds];
        if (Kinds.Length > 64) throw new InvalidOperationException("a frame holds 64 kinds of component at most");
        Heap = at;
        HeapSize = Size - at;

        void Place(ComponentKind kind)
        {
            kind.SetPlace(kinds.Count, at);
            kinds.Add(kind);
            at = Align(at + sizeof(PoolHead) + kind.Size * Frame.MaxEntities);
        }
    }

    static int Align(int bytes) => bytes + 63 & ~63;
}

/// <summary>All components of one kind. Each keeps its place for life; the lowest free place is taken first.</summary>
unsafe struct PoolHead
{
    public Bits Has;                                // by entity
    public Bits Taken, Resting;                     // by place
    public int Top, Pad;                            // places in use end here
    public fixed short Places[Frame.MaxEntities];   // by entity: its place + 1, 0 = none
}

unsafe struct FrameHead
{
    public int Tick, PlayerCount;
    public int Top, MostTop;                        // entities in use end here; ever used ones
    public Fp DeltaTime;
    public FrameRandom Random;
    public ulong Systems;                           // enabled ones, by their own bit
    public ulong Dropped;                           // kinds of component that went in this tick
    public ulong Regions;                           // parts of the navigation mesh that were opened or closed
    public ListOf<int> Contacts;                    // who touched whom in the last tick
    public Bits Alive, Resting;
    public fixed int Version[Frame.MaxEntities];
}
