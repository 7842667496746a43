using System.Numerics;
using System.Runtime.InteropServices;

namespace Velmora.Engine;

/// <summary>
/// Allocates lists in one continuous part of memory, so a single copy contains all of them. Each list has a 32-bit
/// handle. Elements never move, so rules can add to a list while they hold a reference to an element: a full list gets
/// another block, as large as all its previous blocks. Freed lists are empty, but keep their memory until
/// <see cref="EndTick"/>.
/// </summary>
public readonly unsafe struct Heap
{
    const int SizeClassCount = 96, BlockAlignment = 16, EndOfChain = -1;
    const int LinkSize = BlockAlignment;    // later blocks of a list begin with the offset of the next one

#pragma warning disable CS0649 // the first field is never assigned, because it stays an empty list
    struct Head
    {
        public ListHead EmptyList;              // handle 0 is an empty list
        public int Top, Size;                   // first unused byte, end of the memory
        public int FreedLists;                  // first of the lists freed in this tick, which are linked
        public fixed int Free[SizeClassCount];  // free blocks of each size class, linked inside the blocks themselves
    }
#pragma warning restore CS0649

    internal struct ListHead
    {
        public int Count, Capacity;
        public int FirstCapacity;           // capacity of the first block of elements
        public int ElementSize;
        public int FirstBlock, NextBlock;   // first and second block of elements; each links to the next
        public int NextFreed, Pad;          // next freed list; EndOfChain: the last one; 0: the list isn't freed
    }

    readonly Head* head;

    Heap(Head* head) => this.head = head;

    byte* Base => (byte*)head;

    public bool IsNone => head == null;

    /// <summary>
    /// Number of bytes in use, counted from the start of the memory. Copying the heap copies only these.
    /// </summary>
    public int UsedBytes => head->Top;

    /// <summary>Creates a heap in memory that belongs to the caller.</summary>
    public static Heap Format(byte* memory, int size)
    {
        var head = (Head*)memory;
        *head = default;
        head->Top = (sizeof(Head) + BlockAlignment - 1) / BlockAlignment * BlockAlignment;
        head->Size = size;
        head->FreedLists = EndOfChain;
        return new(head);
    }

    /// <summary>Returns the heap that <see cref="Format"/> has created in this memory.</summary>
    public static Heap At(byte* memory) => new((Head*)memory);

    public int CreateList(int elementSize, int capacity)
    {
        capacity = Math.Max(capacity, 1);
        int handle = AllocateBlock(sizeof(ListHead));
        var list = (ListHead*)(Base + handle);
        *list = default;
        list->ElementSize = elementSize;
        list->Capacity = capacity;
        list->FirstCapacity = capacity;
        list->FirstBlock = AllocateBlock(elementSize * capacity);
        return handle;
    }

    public int Count(int handle) => List(handle)->Count;

    public byte* At(int handle, int index)
    {
        var list = List(handle);
        if ((uint)index >= (uint)list->Count)
            throw new IndexOutOfRangeException($"entry {index} of a list with {list->Count}");
        return Element(list, index);
    }

    /// <summary>Appends a zeroed element and returns it.</summary>
    public byte* Append(int handle)
    {
        if (handle == 0) throw new InvalidOperationException("there is no list to add to");
        var list = List(handle);
        if (list->NextFreed != 0) throw new InvalidOperationException("the list has been freed");
        if (list->Count == list->Capacity) Grow(list);
        byte* element = Element(list, list->Count);
        list->Count++;
        NativeMemory.Clear(element, (nuint)list->ElementSize);
        return element;
    }

    public void Free(int handle)
    {
        if (handle == 0) return;
        var list = List(handle);
        if (list->NextFreed != 0) return;
        list->Count = 0;
        list->NextFreed = head->FreedLists;
        head->FreedLists = handle;
    }

    /// <summary>Releases the lists that were freed during the tick.</summary>
    public void EndTick()
    {
        for (int handle = head->FreedLists; handle != EndOfChain;)
        {
            var list = List(handle);
            int next = list->NextFreed;
            int size = list->ElementSize;
            ReleaseBlock(list->FirstBlock, size * list->FirstCapacity);
            for (int block = list->NextBlock, length = list->FirstCapacity; block != 0; length *= 2)
            {
                int nextBlock = *(int*)(Base + block);
                ReleaseBlock(block, LinkSize + size * length);
                block = nextBlock;
            }
            ReleaseBlock(handle, sizeof(ListHead));
            handle = next;
        }
        head->FreedLists = EndOfChain;
    }

    internal ListHead* List(int handle) => (ListHead*)(Base + handle);

    internal byte* Element(ListHead* list, int index)
    {
        if (index < list->FirstCapacity) return Base + list->FirstBlock + (long)index * list->ElementSize;
        int blockStart = list->FirstCapacity, block = list->NextBlock;
        for (; index >= blockStart * 2; blockStart *= 2) block = *(int*)(Base + block);
        return Base + block + LinkSize + (long)(index - blockStart) * list->ElementSize;
    }

    void Grow(ListHead* list)
    {
        int block = AllocateBlock(LinkSize + list->ElementSize * list->Capacity);
        *(int*)(Base + block) = 0;
        int* link = &list->NextBlock;
        while (*link != 0) link = (int*)(Base + *link);
        *link = block;
        list->Capacity *= 2;
    }

    // Four size classes per power of two. Powers of two alone would waste up to half of the memory.
    static int SizeClass(int bytes, out int size)
    {
        int units = (bytes + BlockAlignment - 1) / BlockAlignment;
        if (units <= 4)
        {
            size = units * BlockAlignment;
            return units;
        }
        int shift = BitOperations.Log2((uint)(units - 1)) - 2;
        int quarter = (units - 1) >> shift;      // 4 to 7
        size = ((quarter + 1) << shift) * BlockAlignment;
        return shift * 4 + quarter + 1;
    }

    int AllocateBlock(int bytes)
    {
        int sizeClass = SizeClass(Math.Max(bytes, 1), out int size);
        int block = head->Free[sizeClass];
        if (block != 0)
        {
            head->Free[sizeClass] = *(int*)(Base + block);
            return block;
        }
        if (size > head->Size - head->Top) throw new InsufficientMemoryException("the frame's heap is full");
        block = head->Top;
        head->Top += size;
        return block;
    }

    void ReleaseBlock(int block, int bytes)
    {
        int sizeClass = SizeClass(Math.Max(bytes, 1), out _);
        *(int*)(Base + block) = head->Free[sizeClass];
        head->Free[sizeClass] = block;
    }
}
