using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A requested movement after the controller has checked it for obstacles.</summary>
public struct KCCMovementData
{
    public KCCMovementType Type;

    /// <summary>Offset that moves the unit out of everything it overlaps.</summary>
    public FpVec2 Correction;

    /// <summary>The requested direction, or the one along the obstacle.</summary>
    public FpVec2 Direction;

    /// <summary>
    /// Depth of the overlap with the obstacle ahead, or with any other contact that is far too deep; 0 if nothing
    /// needs to be corrected.
    /// </summary>
    public Fp MaxPenetration;

    public FpVec2 OriginDirection;

    /// <summary>Whether an outside force moves the unit, even if an obstacle stops it.</summary>
    public bool IsPushed;

    /// <summary>Normal of the obstacle that deflects the unit.</summary>
    internal FpVec2 Normal;
}
