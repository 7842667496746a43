/*
 * Checks the deterministic number types against exact raw values, and the vector functions against
 * floating-point results within three decimals.
 */
namespace Velmora.Engine.Tests.Maths;

public class FixedPointTests
{
    [Fact]
    public void Fixed_point_arithmetic_is_exact_and_truncates_toward_zero()
    {
        // One is 65536 in raw form, so 0.2 becomes 13107.2 and is cut to 13107. Likewise -0.1
        // gives -6553, not -6554, and division by zero through SafeDiv yields 0.
        Assert.Equal(13107, ((Fp)0.2).Raw);
        Assert.Equal(21845, Fp.SafeDiv(1, 3).Raw);
        Assert.Equal(-21845, ((Fp)(-1) / 3).Raw);
        Assert.Equal(0, Fp.SafeDiv(5, 0).Raw);
        Assert.Equal(-2, (int)(Fp)(-2.9));
        Assert.Equal(Fp.FromRaw(-6553), Fp.Parse("-0.1"));
        Assert.Equal("0.25", ((Fp)0.25).ToString());
    }

    /// <summary>
    /// The smallest long has no positive counterpart, so code that prints the sign and negates the
    /// rest would overflow there.
    /// </summary>
    [Theory]
    [InlineData(long.MinValue)]
    [InlineData(long.MinValue + 1)]
    [InlineData(long.MaxValue)]
    [InlineData(-1)]
    public void Every_fixed_point_number_can_be_printed_and_parsed_again(long raw) =>
        Assert.Equal(raw, Fp.Parse(Fp.FromRaw(raw).ToString()).Raw);

    [Fact]
    public void Integer_square_roots_are_exact_for_squares_and_the_numbers_below_them()
    {
        // The roots run 1, 4, 13, 40 and so on. Below 3 billion the square stays under 9e18, which
        // still fits in a long.
        for (long root = 1; root < 3_000_000_000; root = root * 3 + 1)
        {
            long square = root * root;
            Assert.Equal(root, FpMath.IntegerSqrt(square));
            Assert.Equal(root - 1, FpMath.IntegerSqrt(square - 1));
        }
    }

    [Fact]
    public void Vector_rotation_and_angles_match_the_floating_point_functions()
    {
        for (int degrees = -179; degrees <= 180; degrees += 7)
        {
            double radians = degrees * Math.PI / 180;
            var rotated = FpVec2.Up.Rotate((Fp)radians);
            Assert.Equal(-Math.Sin(radians), rotated.X.ToDouble(), 3);
            Assert.Equal(Math.Cos(radians), rotated.Y.ToDouble(), 3);
            Assert.Equal(radians, FpVec2.SignedAngle(FpVec2.Up, rotated).ToDouble(), 3);
        }
        Assert.Equal(FpVec2.Zero, FpVec2.Zero.Normalized);
        // The square of the smallest raw value rounds to zero, so a plain length calculation would
        // lose this vector.
        Assert.Equal(1, new FpVec2(Fp.FromRaw(1), 0).Normalized.Length.ToDouble(), 3);
    }

    [Fact]
    public void Random_generator_keeps_its_state_if_the_range_has_at_most_one_value()
    {
        // Equal seeds give equal generators, so comparing the two shows that neither call advanced
        // the state. The upper bound is exclusive, which leaves 4 as the only result.
        FrameRandom random = new(7), unchanged = new(7);
        Assert.Equal(4, random.Next(4, 5));
        Assert.Equal(4, random.Next(4, 4));
        Assert.Equal(unchanged, random);
        var counts = new int[6];
        for (int i = 0; i < 6000; i++) counts[random.Next(0, 6)]++;
        // 6000 draws over six values average 1000 each, and the fixed seed makes the counts
        // repeatable.
        Assert.All(counts, count => Assert.InRange(count, 850, 1150));
    }
}
