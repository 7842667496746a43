using System.Globalization;

namespace Velmora.Engine;

/// <summary>
/// A fixed-point number with 16 fractional bits. Calculations with it give the same result on all machines.
/// </summary>
public readonly record struct Fp(long Raw) : IComparable<Fp>
{
    public const int Bits = 16;
    public const long RawOne = 1L << Bits;

    public static readonly Fp Zero = new(0), One = new(RawOne), Half = new(RawOne / 2);

    /// <summary>The largest number that rules may use. It equals the largest 32-bit integer.</summary>
    public static readonly Fp Max = new(int.MaxValue * RawOne);

    public static Fp FromRaw(long raw) => new(raw);

    public static implicit operator Fp(int value) => new(value * RawOne);
    public static explicit operator Fp(double value) => new((long)(value * RawOne));
    public static explicit operator int(Fp value) => (int)(value.Raw / RawOne);

    public static Fp operator +(Fp a, Fp b) => new(a.Raw + b.Raw);
    public static Fp operator -(Fp a, Fp b) => new(a.Raw - b.Raw);
    public static Fp operator -(Fp a) => new(-a.Raw);
    public static Fp operator /(Fp a, Fp b) => new((a.Raw << Bits) / b.Raw);
    public static Fp operator %(Fp a, Fp b) => new(a.Raw % b.Raw);
    public static bool operator <(Fp a, Fp b) => a.Raw < b.Raw;
    public static bool operator >(Fp a, Fp b) => a.Raw > b.Raw;
    public static bool operator <=(Fp a, Fp b) => a.Raw <= b.Raw;
    public static bool operator >=(Fp a, Fp b) => a.Raw >= b.Raw;

    // Multiplies in 128 bits: a tower's health times a damage would overflow 64 bits.
    public static Fp operator *(Fp a, Fp b)
    {
        long high = Math.BigMul(a.Raw, b.Raw, out long low);
        return new(high << (64 - Bits) | low >>> Bits);
    }

    /// <summary>Returns the quotient, or 0 if the divisor is 0.</summary>
    public static Fp SafeDiv(Fp a, Fp b) => b.Raw == 0 ? Zero : a / b;

    public int FloorToInt => (int)(Raw >> Bits);
    public int CeilToInt => (int)((Raw + RawOne - 1) >> Bits);
    public int RoundToInt => (int)((Raw + RawOne / 2) >> Bits);

    public int CompareTo(Fp other) => Raw.CompareTo(other.Raw);

    /// <summary>For drawing and printing only. Rules must not calculate with it.</summary>
    public double ToDouble() => (double)Raw / RawOne;
    public float ToFloat() => (float)ToDouble();

    public static Fp Parse(string text) =>
        new((long)(decimal.Parse(text, NumberStyles.Float, CultureInfo.InvariantCulture) * RawOne));

    /// <summary>Returns the shortest text that <see cref="Parse"/> turns back into this number.</summary>
    public override string ToString()
    {
        decimal exact = Math.Abs((decimal)Raw) / RawOne;
        decimal rounded = exact;
        for (decimal scale = 1; scale <= 100_000; scale *= 10)
        {
            rounded = Math.Ceiling(exact * scale) / scale;          // up, because Parse rounds down
            if (Math.Truncate(rounded * RawOne) == Math.Abs((decimal)Raw)) break;
        }
        return (Raw < 0 ? -rounded : rounded).ToString(CultureInfo.InvariantCulture);
    }
}
