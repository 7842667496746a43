/*
 * Holds boxes as parallel arrays of edges and marks, with one index for each box in the order of
 * Add, so that a search can load one edge of eight neighbours at once. Overlapping returns a
 * Search that foreach walks directly; it yields indices in rising order, not boxes. The search
 * reads the arrays as it goes, so finish it before calling Clear or Add.
 */
using System.Numerics;
using System.Runtime.Intrinsics;

namespace Velmora.Simulation;

/// <summary>Many upright boxes, of which a search compares eight at a time. Without vectors it finds the same ones.</summary>
sealed class Boxes
{
    const int Width = 8;

    // Raw numbers; more than thirty bits are cut off, far beyond any map.
    const int Far = 1 << 30;

    int[] left = new int[Width], bottom = new int[Width], right = new int[Width], top = new int[Width], marks = new int[Width];

    public int Count { get; private set; }

    public void Clear() => Count = 0;

    /// <param name="mark">Bits that a search must allow, all of them, to find this box.</param>
    public void Add(long left, long bottom, long right, long top, int mark)
    {
        if (Count % Width == 0) Grow();
        this.left[Count] = Cut(left);
        this.bottom[Count] = Cut(bottom);
        this.right[Count] = Cut(right);
        this.top[Count] = Cut(top);
        marks[Count++] = mark;
    }

    // The rest of the last eight lies where no search reaches.
    void Grow()
    {
        if (Count == left.Length)
        {
            Array.Resize(ref left, Count * 2);
            Array.Resize(ref bottom, Count * 2);
            Array.Resize(ref right, Count * 2);
            Array.Resize(ref top, Count * 2);
            Array.Resize(ref marks, Count * 2);
        }
        // Unused places must fail the test left <= right: Cut keeps the edges of a search within 1
        // << 30, so int.MaxValue never passes. This also hides old boxes, since Clear resets only
        // Count.
        left.AsSpan(Count, Width).Fill(int.MaxValue);
    }

    static int Cut(long raw) => (int)Math.Clamp(raw, -Far, Far);

    public Search Overlapping(long left, long bottom, long right, long top, int allowed) =>
        new(this, Cut(left), Cut(bottom), Cut(right), Cut(top), ~allowed);

    public ref struct Search
    {
        readonly Boxes boxes;
        readonly Vector256<int> left, bottom, right, top, refused;
        int at;
        uint found;

        internal Search(Boxes boxes, int left, int bottom, int right, int top, int refused)
        {
            this.boxes = boxes;
            this.left = Vector256.Create(left);
            this.bottom = Vector256.Create(bottom);
            this.right = Vector256.Create(right);
            this.top = Vector256.Create(top);
            this.refused = Vector256.Create(refused);
            at = -Width;
        }

        public readonly Search GetEnumerator() => this;

        public int Current { get; private set; }

        public bool MoveNext()
        {
            while (found == 0)
            {
                at += Width;
                if (at >= boxes.Count) return false;
                // Boxes that only touch are found too. A mark passes if none of its bits is
                // refused: with 4 allowed, marks 4 and 0 pass, while 5 leaves 1 and fails.
                found = (Vector256.LessThanOrEqual(Eight(boxes.left), right)
                    & Vector256.GreaterThanOrEqual(Eight(boxes.right), left)
                    & Vector256.LessThanOrEqual(Eight(boxes.bottom), top)
                    & Vector256.GreaterThanOrEqual(Eight(boxes.top), bottom)
                    & Vector256.Equals(Eight(boxes.marks) & refused, Vector256<int>.Zero)).ExtractMostSignificantBits();
            }
            Current = at + BitOperations.TrailingZeroCount(found);
            // Drops the bit just reported: 0b100100 with at = 8 gives 10, then 13.
            found &= found - 1;
            return true;
        }

        /// <summary>
        /// LoadUnsafe checks no bounds: at is a multiple of eight below Count, and the arrays'
        /// length doubles from eight.
        /// </summary>
        readonly Vector256<int> Eight(int[] of) => Vector256.LoadUnsafe(ref of[at]);
    }
}
