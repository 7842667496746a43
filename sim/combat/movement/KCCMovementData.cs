using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>What the controller makes of a wish to move, once it has looked at what stands in the way.</summary>
public struct KCCMovementData
{
    public KCCMovementType Type;

    /// <summary>What pushes the unit out of everything it touches.</summary>
    public FpVec2 Correction;

    /// <summary>The wished direction, or the one along the obstacle.</summary>
    public FpVec2 Direction;

    /// <summary>How deep the unit is in what it runs into, or in anything if that is far too deep; 0 = nothing pushes it out.</summary>
    public Fp MaxPenetration;

    public FpVec2 OriginDirection;

    /// <summary>Somebody pushes the unit, however far it gets.</summary>
    public bool IsPushed;

    /// <summary>Of what has turned the unit aside.</summary>
    internal FpVec2 Normal;
}
