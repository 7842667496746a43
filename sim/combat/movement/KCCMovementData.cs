using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A movement that the controller has checked for obstacles.</summary>
public struct KCCMovementData
{
    public KCCMovementType Type;

    /// <summary>Offset that moves the unit out of everything it overlaps.</summary>
    public FpVec2 Correction;

    /// <summary>The direction in which the unit can move: the requested direction, or along an obstacle.</summary>
    public FpVec2 Direction;

    /// <summary>
    /// Overlap with the obstacle ahead. An overlap with another obstacle also counts if it is large. 0: there is
    /// nothing to correct.
    /// </summary>
    public Fp MaxPenetration;

    /// <summary>The requested direction.</summary>
    public FpVec2 OriginDirection;

    /// <summary>Whether an outside force moves the unit, even if an obstacle stops it.</summary>
    public bool IsPushed;

    /// <summary>Normal of the obstacle that deflects the unit.</summary>
    internal FpVec2 Normal;
}
