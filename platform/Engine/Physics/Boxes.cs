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
    const int BoxesPerRow = 8, Left = 0, Bottom = BoxesPerRow, Right = 2 * BoxesPerRow, Top = 3 * BoxesPerRow,
        Bits = 4 * BoxesPerRow, RowLength = 5 * BoxesPerRow;

    // Largest raw coordinate, far beyond any map. Larger ones are clamped.
    const int MaxCoordinate = 1 << 30;

    // Each row holds eight boxes: all left sides, then all bottoms, and so on.
    int[] rows = new int[(capacity + BoxesPerRow - 1) / BoxesPerRow * RowLength];

    public int Count { get; private set; }

    public void Clear() => Count = 0;

    /// <param name="bits">a bit set; only searches that allow all of these bits find the box</param>
    public void Add(long left, long bottom, long right, long top, int bits)
    {
        int row = Count / BoxesPerRow * RowLength, column = Count % BoxesPerRow;
        if (row == rows.Length) Array.Resize(ref rows, row * 2);
        if (column == 0)
            rows.AsSpan(row, BoxesPerRow).Fill(int.MaxValue);    // unused columns lie where no search reaches
        var box = rows.AsSpan(row + column, Bits + 1);
        box[Bits] = bits;
        box[Top] = Clamp(top);
        box[Right] = Clamp(right);
        box[Bottom] = Clamp(bottom);
        box[Left] = Clamp(left);
        Count++;
    }

    static int Clamp(long raw) => (int)Math.Max(-MaxCoordinate, Math.Min(raw, MaxCoordinate));

    public Search Overlapping(long left, long bottom, long right, long top, int allowedBits) =>
        new(this, Clamp(left), Clamp(bottom), Clamp(right), Clamp(top), ~allowedBits);

    public ref struct Search
    {
        readonly ReadOnlySpan<int> rows;
        readonly int left, bottom, right, top, refusedBits;
        int next, firstIndex;
        ulong foundBits;

        internal Search(Boxes boxes, int left, int bottom, int right, int top, int refusedBits)
        {
            rows = boxes.rows.AsSpan(0, (boxes.Count + BoxesPerRow - 1) / BoxesPerRow * RowLength);
            this.left = left;
            this.bottom = bottom;
            this.right = right;
            this.top = top;
            this.refusedBits = refusedBits;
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
            Vector256<int> refusedBits = Vector256.Create(this.refusedBits);
            while (next < rows.Length)
            {
                firstIndex = next / RowLength * BoxesPerRow;
                ulong bits = 0;
                for (int i = 0; i < 64 && next < rows.Length; i += BoxesPerRow, next += RowLength)
                {
                    ref int row = ref Unsafe.Add(ref MemoryMarshal.GetReference(rows), next);
                    var separateBoxes = Vector256.GreaterThan(Vector256.LoadUnsafe(ref row, Left), right)
                        | Vector256.GreaterThan(left, Vector256.LoadUnsafe(ref row, Right))
                        | Vector256.GreaterThan(Vector256.LoadUnsafe(ref row, Bottom), top)
                        | Vector256.GreaterThan(bottom, Vector256.LoadUnsafe(ref row, Top));
                    var allowedBoxes = Vector256.Equals(Vector256.LoadUnsafe(ref row, Bits) & refusedBits,
                        Vector256<int>.Zero);
                    bits |= (ulong)Vector256.AndNot(allowedBoxes, separateBoxes).ExtractMostSignificantBits() << i;
                }
                foundBits = bits;
                if (bits != 0) return true;
            }
            return false;
        }
    }
}
