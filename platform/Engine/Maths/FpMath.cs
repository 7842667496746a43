using System.Numerics;

namespace Velmora.Engine;

public static class FpMath
{
    public static readonly Fp Pi = new(205887), Deg2Rad = new(1143), Rad2Deg = new(3754936);

    public static Fp Abs(Fp a) => new(Math.Abs(a.Raw));
    public static Fp Min(Fp a, Fp b) => new(Math.Min(a.Raw, b.Raw));
    public static Fp Max(Fp a, Fp b) => new(Math.Max(a.Raw, b.Raw));
    public static Fp Clamp01(Fp a) => Min(Max(a, Fp.Zero), Fp.One);
    public static Fp Floor(Fp a) => new(a.Raw & -Fp.RawOne);

    public static Fp Sqrt(Fp a)
    {
        if (a.Raw <= 0) return Fp.Zero;
        // Larger numbers would overflow if they were shifted first.
        return a.Raw < 1L << 47 ? new(IntegerSqrt(a.Raw << 16)) : new(IntegerSqrt(a.Raw) << 8);
    }

    /// <summary>Returns the integer square root, rounded down.</summary>
    internal static long IntegerSqrt(long n)
    {
        long root = (long)Math.Sqrt(n);       // may be off by one; the correction below makes it exact on every machine
        if (root * root > n) return root - 1;
        return n - root * root > 2 * root ? root + 1 : root;
    }

    // In this class, angles and ratios have 30 fractional bits. Values between two table entries are interpolated
    // linearly.
    internal const int FineBits = 30;
    internal const int AdditionalBits = FineBits - Fp.Bits;
    const int StepBits = 10, TableSteps = 1 << StepBits;
    const int PartBits = FineBits - StepBits;      // the rest of a position: its place between two entries
    const long RightAngle = 1686629713;            // 90 degrees

    // No entry is so close to a rounding boundary that two machines could round it differently.
    static readonly int[] sines = CreateTable(i => Math.Sin(i * Math.PI / 2 / TableSteps));
    static readonly int[] angles = CreateTable(i => Math.Atan((double)i / TableSteps));

    static int[] CreateTable(Func<int, double> value)
    {
        var table = new int[TableSteps + 2];
        for (int i = 0; i < table.Length; i++) table[i] = (int)Math.Round(value(i) * (1 << FineBits));
        return table;
    }

    // The position is 0 at the start of the table and 1 at its end, with 30 fractional bits.
    static long Interpolate(int[] table, long position)
    {
        long step = position >> PartBits;
        long part = position & ((1 << PartBits) - 1);
        long difference = table[step + 1] - table[step];
        return table[step] + ((difference * part) >> PartBits);
    }

    /// <summary>
    /// Returns part / whole with 30 fractional bits. The ratio must lie between 0 and 1. Both arguments may be products
    /// of two raw numbers.
    /// </summary>
    internal static long Ratio(long part, long whole)
    {
        // Drops the lowest bits, so that at most 33 remain. With more, the next shift would overflow.
        int droppedBits = Math.Max(0, 31 - BitOperations.LeadingZeroCount((ulong)whole));
        return ((part >> droppedBits) << FineBits) / (whole >> droppedBits);
    }

    public static Fp Sin(Fp angle) => ComputeSine(angle.Raw << AdditionalBits);
    public static Fp Cos(Fp angle) => ComputeSine((angle.Raw << AdditionalBits) + RightAngle);

    static Fp ComputeSine(long angle)
    {
        long turn = angle % (4 * RightAngle);
        if (turn < 0) turn += 4 * RightAngle;
        bool isNegative = turn >= 2 * RightAngle;
        if (isNegative) turn -= 2 * RightAngle;
        if (turn > RightAngle) turn = 2 * RightAngle - turn;
        const long half = 1 << (AdditionalBits - 1);        // rounds to the nearest number
        long fineSine = Interpolate(sines, (turn << FineBits) / RightAngle);
        long sine = (fineSine + half) >> AdditionalBits;
        return new(isNegative ? -sine : sine);
    }

    /// <summary>
    /// Returns the angle of a direction in radians, counter-clockwise from the right. The
    /// angle is rounded up, so that a right angle is never less than 90 degrees.
    /// </summary>
    internal static Fp Atan2(long y, long x)
    {
        long width = Math.Abs(x);
        long height = Math.Abs(y);
        long longer = Math.Max(width, height);
        long shorter = Math.Min(width, height);
        if (longer == 0) return Fp.Zero;
        long angle = Interpolate(angles, Ratio(shorter, longer));
        if (height > width) angle = RightAngle - angle;
        if (x < 0) angle = 2 * RightAngle - angle;
        if (y < 0) angle = -angle;
        return new(-(-angle >> AdditionalBits));
    }
}
