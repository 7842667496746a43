using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// How far obstacles allow a unit's movement. The unit's character controller (KCC) then moves it accordingly.
/// </summary>
public struct KCCMovementData
{
    public KCCMovementType Type;

    /// <summary>Offset that moves the unit out of everything it overlaps.</summary>
    public FpVec2 Correction;

    /// <summary>The direction in which the unit can move: the requested direction, or along an obstacle.</summary>
    public FpVec2 Direction;

    /// <summary>
    /// The largest overlap with an obstacle. Small overlaps only count for the obstacle ahead. 0: there is nothing to
    /// correct.
    /// </summary>
    public Fp MaxPenetration;

    /// <summary>The requested direction.</summary>
    public FpVec2 OriginDirection;

    /// <summary>Whether an outside force moves the unit. The unit then doesn't walk by itself.</summary>
    public bool IsPushed;

    /// <summary>Normal of the obstacle that deflects the unit.</summary>
    internal FpVec2 Normal;
}
