using System.Numerics;
using System.Runtime.CompilerServices;
using System.Runtime.InteropServices;

namespace Velmora.Engine;

public sealed unsafe partial class Frame
{
    EntityBits culled;   // entities that this predicted tick skips; not part of the state

    internal int End => head->End;

    internal int VersionOf(int index) => head->Version[index];

    public bool Exists(EntityRef entity) =>
        (uint)entity.Index < MaxEntities && head->Version[entity.Index] == entity.Version
            && head->Alive.Has(entity.Index);

    public EntityRef Create()
    {
        int index = EntityBits.LowestFree(head->Alive, head->FreedEntities);
        if (index < 0)
        {
            Log.Error($"entity not created: there are {MaxEntities} already");
            return default;
        }
        head->Alive.Set(index);
        head->End = Math.Max(head->End, index + 1);
        head->MaxEnd = Math.Max(head->MaxEnd, head->End);
        head->Version[index]++;
        return new(index, head->Version[index]);
    }

    /// <summary>Creates an entity from a prototype. Returns none if the prototype doesn't exist.</summary>
    public EntityRef Create(AssetRef<EntityPrototype> prototype)
    {
        if (Assets.Find(prototype) is not { } prototypeAsset)
        {
            Log.Error($"entity not created: prototype {prototype.Id:X16} doesn't exist");
            return default;
        }
        var entity = Create();
        if (entity.Version != 0) prototypeAsset.Materialize(this, entity);
        return entity;
    }

    /// <summary>
    /// Removes an entity at once. References to its components stay valid until the tick ends.
    /// </summary>
    public void Destroy(EntityRef entity)
    {
        int index = entity.Index;
        if (!Exists(entity) || head->FreedEntities.Has(index)) return;   // a signal handler may call Destroy, too
        head->FreedEntities.Set(index);
        foreach (var kind in layout.Kinds)
            if (Pool(kind)->Owners.Has(index)) kind.RaiseRemoved(this, entity, FindRaw(kind, index));
        foreach (var kind in layout.Kinds)
            if (Pool(kind)->Owners.Has(index)) DropComponent(kind, index);
        head->Alive.Clear(index);
    }

    // ---- components

    public bool Has<T>(EntityRef entity) where T : unmanaged => Exists(entity) && Pool<T>()->Owners.Has(entity.Index);

    /// <summary>Returns the component, even if it was removed in this tick. Throws if there is none.</summary>
    public ref T Get<T>(EntityRef entity) where T : unmanaged
    {
        // place + 1; 0 = none
        int placeNumber = (uint)entity.Index < MaxEntities ? Pool<T>()->Places[entity.Index] : 0;
        if (placeNumber == 0 || head->Version[entity.Index] != entity.Version) ThrowMissing(entity, typeof(T));
        return ref ((T*)(Pool<T>() + 1))[placeNumber - 1];
    }

    /// <summary>Returns the component, or null if the entity or the component doesn't exist.</summary>
    public T* Find<T>(EntityRef entity) where T : unmanaged =>
        Has<T>(entity) ? (T*)(Pool<T>() + 1) + Pool<T>()->Places[entity.Index] - 1 : null;

    public ref T Add<T>(EntityRef entity, in T value = default) where T : unmanaged
    {
        var component = (T*)AddZeroed(TypedComponentKind<T>.Instance, entity);
        *component = value;
        TypedComponentKind<T>.Instance.RaiseAdded(this, entity, component);
        return ref *component;
    }

    public void Remove<T>(EntityRef entity) where T : unmanaged
    {
        if (!Has<T>(entity)) return;
        var kind = TypedComponentKind<T>.Instance;
        kind.RaiseRemoved(this, entity, FindRaw(kind, entity.Index));
        DropComponent(kind, entity.Index);
    }

    /// <summary>
    /// Adds a zeroed component without sending a signal. When the entity has all its components, call
    /// <see cref="RaiseAdded"/> to send the signals. A component that the entity already has keeps its values.
    /// </summary>
    internal byte* AddZeroed(ComponentKind kind, EntityRef entity)
    {
        if (!Exists(entity)) throw new InvalidOperationException($"{entity} doesn't exist and can't get a {kind.Name}");
        var pool = Pool(kind);
        if (pool->Owners.Has(entity.Index)) return Component(kind, pool->Places[entity.Index] - 1);
        int place = EntityBits.LowestFree(pool->UsedPlaces, pool->FreedPlaces);
        pool->UsedPlaces.Set(place);
        pool->End = Math.Max(pool->End, place + 1);
        pool->Owners.Set(entity.Index);
        pool->Places[entity.Index] = (short)(place + 1);
        byte* component = Component(kind, place);
        NativeMemory.Clear(component, (nuint)kind.Size);
        return component;
    }

    internal void RaiseAdded(EntityRef entity)
    {
        foreach (var kind in layout.Kinds)
            if (Pool(kind)->Owners.Has(entity.Index)) kind.RaiseAdded(this, entity, FindRaw(kind, entity.Index));
    }

    /// <summary>Returns the entity's component of a kind, or null.</summary>
    internal byte* FindRaw(ComponentKind kind, int index) =>
        Pool(kind)->Owners.Has(index) ? Component(kind, Pool(kind)->Places[index] - 1) : null;

    void DropComponent(ComponentKind kind, int index)
    {
        var pool = Pool(kind);
        kind.Shape.FreeLists(Heap, FindRaw(kind, index));
        int place = pool->Places[index] - 1;
        pool->Owners.Clear(index);
        pool->UsedPlaces.Clear(place);
        pool->FreedPlaces.Set(place);
        head->RemovedKinds |= 1UL << kind.Number;
    }

    /// <summary>Releases the places of the entities and components that were removed during the tick.</summary>
    void ReleasePlaces()
    {
        for (ulong kinds = head->RemovedKinds; kinds != 0; kinds &= kinds - 1)
        {
            var pool = Pool(layout.Kinds[BitOperations.TrailingZeroCount(kinds)]);
            for (int i = 0; i < head->End; i++)
                if (!pool->Owners.Has(i)) pool->Places[i] = 0;
            pool->FreedPlaces = default;
            pool->End = pool->UsedPlaces.End;
        }
        head->RemovedKinds = 0;
        head->FreedEntities = default;
        head->End = head->Alive.End;
    }

    PoolHead* Pool(ComponentKind kind) => (PoolHead*)(block + kind.PoolOffset);

    [MethodImpl(MethodImplOptions.AggressiveInlining)]
    PoolHead* Pool<T>() where T : unmanaged => (PoolHead*)(block + TypedComponentKind<T>.Offset);

    byte* Component(ComponentKind kind, int place) =>
        block + kind.PoolOffset + sizeof(PoolHead) + (long)place * kind.Size;

    static void ThrowMissing(EntityRef entity, Type kind) =>
        throw new InvalidOperationException($"{entity} has no {kind.Name}");

    // ---- queries

    public EntityQuery All() => Query(Alive, Alive, Alive, Alive, Alive, Alive);
    public EntityQuery With<A>() where A : unmanaged => Query(GetBits<A>(), Alive, Alive, Alive, Alive, Alive);
    public EntityQuery With<A, B>() where A : unmanaged where B : unmanaged =>
        Query(GetBits<A>(), GetBits<B>(), Alive, Alive, Alive, Alive);
    public EntityQuery With<A, B, C>() where A : unmanaged where B : unmanaged where C : unmanaged =>
        Query(GetBits<A>(), GetBits<B>(), GetBits<C>(), Alive, Alive, Alive);
    public EntityQuery With<A, B, C, D>()
        where A : unmanaged where B : unmanaged where C : unmanaged where D : unmanaged =>
        Query(GetBits<A>(), GetBits<B>(), GetBits<C>(), GetBits<D>(), Alive, Alive);
    public EntityQuery With<A, B, C, D, E>()
        where A : unmanaged where B : unmanaged where C : unmanaged where D : unmanaged where E : unmanaged =>
        Query(GetBits<A>(), GetBits<B>(), GetBits<C>(), GetBits<D>(), GetBits<E>(), Alive);
    public EntityQuery With<A, B, C, D, E, F>()
        where A : unmanaged where B : unmanaged where C : unmanaged where D : unmanaged where E : unmanaged
        where F : unmanaged =>
        Query(GetBits<A>(), GetBits<B>(), GetBits<C>(), GetBits<D>(), GetBits<E>(), GetBits<F>());

    ulong* Alive => head->Alive.Word;
    ulong* GetBits<T>() where T : unmanaged => Pool<T>()->Owners.Word;

    EntityQuery Query(ulong* a, ulong* b, ulong* c, ulong* d, ulong* e, ulong* f) => new(this, a, b, c, d, e, f);

    // ---- culling

    /// <summary>
    /// Whether this predicted tick skips the entity because the player can't see it. Verified ticks skip none.
    /// </summary>
    public bool IsCulled(EntityRef entity) => IsCulled(entity.Index);

    internal bool IsCulled(int index) => IsPredicted && culled.Has(index);

    internal ref EntityBits Culled => ref culled;
}
