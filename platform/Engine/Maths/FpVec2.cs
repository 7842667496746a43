using System.Numerics;

namespace Velmora.Engine;

public record struct FpVec2
{
    public Fp X, Y;

    public FpVec2(Fp x, Fp y) => (X, Y) = (x, y);

    public static FpVec2 Zero => default;
    public static FpVec2 Up => new(Fp.Zero, Fp.One);
    public static FpVec2 Right => new(Fp.One, Fp.Zero);

    public static FpVec2 operator +(FpVec2 a, FpVec2 b) => new(a.X + b.X, a.Y + b.Y);
    public static FpVec2 operator -(FpVec2 a, FpVec2 b) => new(a.X - b.X, a.Y - b.Y);
    public static FpVec2 operator -(FpVec2 a) => new(-a.X, -a.Y);
    public static FpVec2 operator *(FpVec2 a, Fp b) => new(a.X * b, a.Y * b);
    public static FpVec2 operator *(Fp a, FpVec2 b) => b * a;
    public static FpVec2 operator /(FpVec2 a, Fp b) => new(a.X / b, a.Y / b);

    public readonly Fp SqrLength => Dot(this, this);

    public readonly Fp Length => new(FpMath.IntegerSqrt(FullDot(this, this)));

    /// <summary>The same direction with length 1. The zero vector stays zero.</summary>
    public readonly FpVec2 Normalized
    {
        get
        {
            ulong size = (ulong)(Math.Abs(X.Raw) | Math.Abs(Y.Raw));
            if (size == 0) return default;
            // Scale the vector to 30 bits, so that a short vector keeps its direction and a long one doesn't overflow.
            int shift = BitOperations.LeadingZeroCount(size) - 34;
            long x = shift > 0 ? X.Raw << shift : X.Raw >> -shift;
            long y = shift > 0 ? Y.Raw << shift : Y.Raw >> -shift;
            long length = FpMath.IntegerSqrt(x * x + y * y);
            return new(new((x << Fp.Bits) / length), new((y << Fp.Bits) / length));
        }
    }

    /// <summary>Returns the vector rotated counter-clockwise.</summary>
    public readonly FpVec2 Rotate(Fp radians)
    {
        Fp sin = FpMath.Sin(radians), cos = FpMath.Cos(radians);
        return new(X * cos - Y * sin, X * sin + Y * cos);
    }

    public static Fp Dot(FpVec2 a, FpVec2 b) => new(FullDot(a, b) >> Fp.Bits);

    /// <summary>Positive if b lies counter-clockwise of a.</summary>
    public static Fp Cross(FpVec2 a, FpVec2 b) => new(FullCross(a, b) >> Fp.Bits);

    // The results keep all 32 fractional bits. Rounding could move a point to the other side of a line.
    internal static long FullDot(FpVec2 a, FpVec2 b) => a.X.Raw * b.X.Raw + a.Y.Raw * b.Y.Raw;
    internal static long FullCross(FpVec2 a, FpVec2 b) => a.X.Raw * b.Y.Raw - a.Y.Raw * b.X.Raw;

    public static Fp Distance(FpVec2 a, FpVec2 b) => (a - b).Length;
    public static Fp SqrDistance(FpVec2 a, FpVec2 b) => (a - b).SqrLength;

    /// <summary>Returns the angle from one direction to another in radians. Counter-clockwise is positive.</summary>
    public static Fp SignedAngle(FpVec2 from, FpVec2 to) => FpMath.Atan2(FullCross(from, to), FullDot(from, to));

    /// <summary>Returns the angle between two directions, 0 to pi.</summary>
    public static Fp Angle(FpVec2 a, FpVec2 b) => FpMath.Atan2(Math.Abs(FullCross(a, b)), FullDot(a, b));

    public static FpVec2 Lerp(FpVec2 a, FpVec2 b, Fp t) => a + (b - a) * FpMath.Clamp01(t);

    public override readonly string ToString() => $"({X}, {Y})";
}

public record struct FpVec3
{
    public Fp X, Y, Z;

    public FpVec3(Fp x, Fp y, Fp z)
    {
        X = x;
        Y = y;
        Z = z;
    }

    public override readonly string ToString() => $"({X}, {Y}, {Z})";
}
