using Velmora.Engine;

namespace Velmora.Sim;

// Curves along which skill objects fly.
public partial struct ItemData
{
    static readonly Fp Third = Fp.FromRaw(21845);

    /// <summary>
    /// Returns the point at <paramref name="t"/> (0 to 1) of the curve from a to c with the control point b.
    /// </summary>
    public static FpVec2 GetBezierCurve(Fp t, FpVec2 a, FpVec2 b, FpVec2 c) =>
        FpVec2.Lerp(FpVec2.Lerp(a, b, t), FpVec2.Lerp(b, c, t), t);

    /// <summary>Returns the control point of an arc from a to b.</summary>
    /// <param name="bendPosition">where the control point lies between a (0) and b (1)</param>
    /// <param name="bulge">
    /// how far the control point lies to the side, in thirds of the distance from a to b; positive: upwards on the map
    /// </param>
    public static FpVec2 GetThirdPointPos(FpVec2 a, FpVec2 b, Fp bendPosition, Fp bulge)
    {
        var n = (a - b).Normalized;
        var aside = n.X > 0 ? new FpVec2(-n.Y, n.X) : new FpVec2(n.Y, -n.X);
        return FpVec2.Lerp(a, b, bendPosition) + aside * (bulge * (FpVec2.Distance(a, b) * Third));
    }

    /// <summary>Turns direction a towards b by about <paramref name="maxDegrees"/> degrees at most.</summary>
    public static FpVec2 ChangeOrientation(Fp maxDegrees, FpVec2 a, FpVec2 b)
    {
        FpVec2 start = a.Normalized, end = b.Normalized;
        if (start == end) return b;
        var angle = Degrees(a, b);
        return angle < maxDegrees ? b : FpVec2.Lerp(start, end, maxDegrees / FpMath.Min(angle, 90));
    }

    /// <summary>Returns the angle between two directions, from 0 to 180 degrees.</summary>
    public static Fp Degrees(FpVec2 a, FpVec2 b) => FpVec2.Angle(a, b) * FpMath.Rad2Deg;
}
