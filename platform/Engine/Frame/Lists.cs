using System.Runtime.CompilerServices;

namespace Velmora.Engine;

/// <summary>The handle of a list on the frame's heap; 0 = none.</summary>
public readonly record struct ListOf<T>(int Handle) where T : unmanaged
{
    public bool IsNone => Handle == 0;
}

/// <summary>
/// The handle of a dictionary on the frame's heap; 0 = none. The dictionary keeps the order of insertion.
/// </summary>
public readonly record struct MapOf<TKey, TValue>(int Handle)
    where TKey : unmanaged, IEquatable<TKey> where TValue : unmanaged
{
    public bool IsNone => Handle == 0;
}

public struct Pair<TKey, TValue> where TKey : unmanaged where TValue : unmanaged
{
    public TKey Key;
    public TValue Value;
}

/// <summary>Access to a list on the heap. A loop over the list can change the list, or free it.</summary>
public readonly unsafe ref struct ListView<T> where T : unmanaged
{
    readonly Heap heap;
    readonly int handle;

    internal ListView(Heap heap, int handle)
    {
        this.heap = heap;
        this.handle = handle;
    }

    public int Count => heap.List(handle)->Count;

    public ref T this[int index] => ref *(T*)heap.At(handle, index);

    public ref T Add(scoped in T item)
    {
        T copy = item;                       // the item may itself be an element of this list
        ref T element = ref *(T*)heap.Append(handle);
        element = copy;
        return ref element;
    }

    public void RemoveAt(int index)
    {
        int last = Count - 1;
        if ((uint)index > (uint)last) throw new IndexOutOfRangeException($"entry {index} of a list with {last + 1}");
        for (int i = index; i < last; i++) this[i] = this[i + 1];
        heap.List(handle)->Count = last;
    }

    public void Clear()
    {
        if (handle != 0) heap.List(handle)->Count = 0;
    }

    public int IndexOf(in T item)
    {
        for (int i = 0; i < Count; i++)
            if (EqualityComparer<T>.Default.Equals(this[i], item)) return i;
        return -1;
    }

    public bool Contains(in T item) => IndexOf(item) >= 0;

    public Enumerator GetEnumerator() => new(heap, handle);

    public ref struct Enumerator
    {
        readonly Heap heap;
        readonly Heap.ListHead* list;
        int index;
        byte* current;

        internal Enumerator(Heap heap, int handle)
        {
            this.heap = heap;
            list = heap.List(handle);
            index = -1;
            current = null;
        }

        public readonly ref T Current => ref *(T*)current;

        public bool MoveNext()
        {
            index++;
            if (index >= list->Count) return false;
            // The elements of the first block are adjacent, so most steps need no search.
            current = index > 0 && index < list->FirstCapacity ? current + sizeof(T) : heap.Element(list, index);
            return true;
        }
    }
}

/// <summary>Access to a dictionary on the heap. The pairs are in insertion order.</summary>
public readonly unsafe ref struct MapView<TKey, TValue>
    where TKey : unmanaged, IEquatable<TKey> where TValue : unmanaged
{
    readonly ListView<Pair<TKey, TValue>> pairs;

    internal MapView(Heap heap, int handle) => pairs = new(heap, handle);

    public int Count => pairs.Count;

    public ref TValue this[TKey key]
    {
        get
        {
            var value = Find(key);
            if (value == null) throw new KeyNotFoundException($"no entry for {key}");
            return ref *value;
        }
    }

    public TValue* Find(TKey key)
    {
        foreach (ref var pair in pairs)
            if (pair.Key.Equals(key)) return (TValue*)Unsafe.AsPointer(ref pair.Value);
        return null;
    }

    public bool Has(TKey key) => Find(key) != null;

    /// <summary>Sets the value of a key. An existing key keeps its position.</summary>
    public ref TValue Set(TKey key, in TValue value)
    {
        var existingValue = Find(key);
        if (existingValue == null) return ref pairs.Add(new() { Key = key, Value = value }).Value;
        *existingValue = value;
        return ref *existingValue;
    }

    public bool Remove(TKey key)
    {
        for (int i = 0; i < pairs.Count; i++)
            if (pairs[i].Key.Equals(key))
            {
                pairs.RemoveAt(i);
                return true;
            }
        return false;
    }

    public void Clear() => pairs.Clear();

    public ref Pair<TKey, TValue> At(int index) => ref pairs[index];

    public ListView<Pair<TKey, TValue>>.Enumerator GetEnumerator() => pairs.GetEnumerator();
}
