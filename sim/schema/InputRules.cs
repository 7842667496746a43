using Velmora.Engine;

namespace Velmora.Sim;

public partial struct Input
{
    // Raw fixed-point numbers. A direction is stored as a number of steps, and FullCircle is in degrees.
    const long DegreesPerRadian = 3754936, FullCircle = 360 * Fp.RawOne;
    const long DegreesPerStep = 2 * Fp.RawOne, RadiansPerStep = 2286;

    /// <summary>Direction of the stick, decoded from its byte.</summary>
    public FpVec2 direction
    {
        readonly get => ConvertDirectionGet(Direction);
        set => Direction = ConvertDirectionSet(value);
    }

    /// <summary>Direction in which the player aims, decoded from its byte.</summary>
    public readonly FpVec2 abilityDirection => ConvertDirectionGet(AbilityDirection);

    /// <summary>Clears the input, except the abilities that the player is aiming or has stopped aiming.</summary>
    public void Clear()
    {
        Direction = skillId = AbilityDirection = 0;
        AbilityDistance = 0;
        IsAttackMinion = IsAttackTowerBase = LockHeroId = 0;
    }

    /// <summary>
    /// Encodes a direction in one byte. 0: no direction. Otherwise 1 stands for straight up, and each further step for
    /// two degrees counter-clockwise.
    /// </summary>
    public static byte ConvertDirectionSet(FpVec2 direction)
    {
        if (direction == FpVec2.Zero) return 0;
        long rawDegrees = (FpVec2.SignedAngle(FpVec2.Up, direction).Raw * DegreesPerRadian) >> Fp.Bits;
        return (byte)((rawDegrees + FullCircle) % FullCircle / DegreesPerStep + 1);
    }

    public static FpVec2 ConvertDirectionGet(byte direction) =>
        direction == 0 ? FpVec2.Zero : FpVec2.Up.Rotate(Fp.FromRaw((direction - 1) * RadiansPerStep));
}
