using System.Numerics;
using System.Runtime.CompilerServices;
using System.Runtime.InteropServices;
using System.Runtime.Intrinsics;

namespace Velmora.Engine;

/// <summary>
/// A set of axis-aligned boxes. A search compares eight boxes at a time with vector instructions. Machines without such
/// instructions get the same results.
/// </summary>
/// <param name="capacity">initial capacity</param>
sealed class Boxes(int capacity = 1)
{
    const int Width = 8, Left = 0, Bottom = Width, Right = 2 * Width, Top = 3 * Width, Mark = 4 * Width,
        Row = 5 * Width;

    // Largest raw coordinate, far beyond any map. Larger ones are clamped.
    const int MaxCoordinate = 1 << 30;

    // Each row holds eight boxes: all left sides, then all bottoms, and so on.
    int[] rows = new int[(capacity + Width - 1) / Width * Row];

    public int Count { get; private set; }

    public void Clear() => Count = 0;

    /// <param name="mark">a bit set; only searches that allow all of these bits find the box</param>
    public void Add(long left, long bottom, long right, long top, int mark)
    {
        int row = Count / Width * Row, column = Count % Width;
        if (row == rows.Length) Array.Resize(ref rows, row * 2);
        if (column == 0) rows.AsSpan(row, Width).Fill(int.MaxValue);    // unused columns lie where no search reaches
        var box = rows.AsSpan(row + column, Mark + 1);
        box[Mark] = mark;
        box[Top] = Cut(top);
        box[Right] = Cut(right);
        box[Bottom] = Cut(bottom);
        box[Left] = Cut(left);
        Count++;
    }

    static int Cut(long raw) => (int)Math.Max(-MaxCoordinate, Math.Min(raw, MaxCoordinate));

    public Search Overlapping(long left, long bottom, long right, long top, int allowed) =>
        new(this, Cut(left), Cut(bottom), Cut(right), Cut(top), ~allowed);

    public ref struct Search
    {
        readonly ReadOnlySpan<int> rows;
        readonly int left, bottom, right, top, refused;
        int next, firstIndex;
        ulong foundBits;

        internal Search(Boxes boxes, int left, int bottom, int right, int top, int refused)
        {
            rows = boxes.rows.AsSpan(0, (boxes.Count + Width - 1) / Width * Row);
            this.left = left;
            this.bottom = bottom;
            this.right = right;
            this.top = top;
            this.refused = refused;
        }

        public readonly Search GetEnumerator() => this;

        public int Current { get; private set; }

        [MethodImpl(MethodImplOptions.AggressiveInlining)]
        public bool MoveNext()
        {
            if (foundBits == 0 && !Compare()) return false;
            Current = firstIndex + BitOperations.TrailingZeroCount(foundBits);
            foundBits &= foundBits - 1;
            return true;
        }

        // Compares blocks of 64 boxes until one contains a match.
        bool Compare()
        {
            Vector256<int> left = Vector256.Create(this.left);
            Vector256<int> bottom = Vector256.Create(this.bottom);
            Vector256<int> right = Vector256.Create(this.right);
            Vector256<int> top = Vector256.Create(this.top);
            Vector256<int> refused = Vector256.Create(this.refused);
            while (next < rows.Length)
            {
                firstIndex = next / Row * Width;
                ulong bits = 0;
                for (int i = 0; i < 64 && next < rows.Length; i += Width, next += Row)
                {
                    ref int row = ref Unsafe.Add(ref MemoryMarshal.GetReference(rows), next);
                    var apart = Vector256.GreaterThan(Vector256.LoadUnsafe(ref row, Left), right)
                        | Vector256.GreaterThan(left, Vector256.LoadUnsafe(ref row, Right))
                        | Vector256.GreaterThan(Vector256.LoadUnsafe(ref row, Bottom), top)
                        | Vector256.GreaterThan(bottom, Vector256.LoadUnsafe(ref row, Top));
                    var allowed = Vector256.Equals(Vector256.LoadUnsafe(ref row, Mark) & refused, Vector256<int>.Zero);
                    bits |= (ulong)Vector256.AndNot(allowed, apart).ExtractMostSignificantBits() << i;
                }
                foundBits = bits;
                if (bits != 0) return true;
            }
            return false;
        }
    }
}
