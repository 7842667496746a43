using System.Globalization;

namespace Velmora.Engine;

/// <summary>A number with sixteen bits behind the point. All machines reckon alike with it.</summary>
public readonly record struct Fp(long Raw) : IComparable<Fp>
{
    public const int Bits = 16;
    public const long RawOne = 1L << Bits;

    public static readonly Fp Zero = new(0), One = new(RawOne), Half = new(RawOne / 2);

    /// <summary>The ends of the range that rules may use: every whole number of 32 bits.</summary>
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

    // In 128 bits: a tower's health times a damage would be too much for 64.
    public static Fp operator *(Fp a, Fp b)
    {
        long high = Math.BigMul(a.Raw, b.Raw, out long low);
        return new(high << 64 - Bits | low >>> Bits);
    }

    /// <summary>The quotient, or 0 when the divisor is 0.</summary>
    public static Fp SafeDiv(Fp a, Fp b) => b.Raw == 0 ? Zero : a / b;

    public int FloorToInt => (int)(Raw >> Bits);
    public int CeilToInt => (int)(Raw + RawOne - 1 >> Bits);
    public int RoundToInt => (int)(Raw + RawOne / 2 >> Bits);

    public int CompareTo(Fp other) => Raw.CompareTo(other.Raw);

    /// <summary>For drawing and printing. No rule may reckon with it.</summary>
    public double ToDouble() => (double)Raw / RawOne;
    public float ToFloat() => (float)ToDouble();

    public static Fp Parse(string text) =>
        new((long)(decimal.Parse(text, NumberStyles.Float, CultureInfo.InvariantCulture) * RawOne));

    /// <summary>The shortest text that <see cref="Parse"/> turns back into this number.</summary>
    public override string ToString()
    {
        decimal exact = Math.Abs((decimal)Raw) / RawOne, shown = exact;
        for (decimal scale = 1; scale <= 100_000; scale *= 10)
        {
            shown = Math.Ceiling(exact * scale) / scale;
            if (Math.Truncate(shown * RawOne) == Math.Abs((decimal)Raw)) break;
        }
        return (Raw < 0 ? -shown : shown).ToString(CultureInfo.InvariantCulture);
    }
}
