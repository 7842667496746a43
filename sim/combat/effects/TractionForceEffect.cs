using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Pulls a unit to where the skill object started, or pushes it in the direction of flight.</summary>
public unsafe partial struct TractionForceEffect
{
    public void Apply(Frame frame, EntityRef target, EntityRef owner, in ItemData item)
    {
        IsApply = true;
        Target = target;
        ApplyTime = frame.Tick;

        var place = frame.Find<Transform2D>(target);
        var controller = frame.Find<KCC>(target);
        if (IsForceOwner || place == null || controller == null || !frame.Has<Transform2D>(owner)) return;
        var abilities = frame.Find<Abilities>(target);
        if (!NotImmune && abilities != null && abilities->IsMagicExemptionControl(frame)) return;

        var offset = IsFireDirection ? item.FireDirection : item.InitPosition - place->Position;
        // Stop the pull exactly at MinDistance. Units pulled closer would walk out and be pulled back repeatedly.
        Fp remainingDistance = offset.Length - MinDistance;
        if (remainingDistance <= 0) return;
        Fp strength = IsFireDirection ? Intensity : FpMath.Min(Intensity, remainingDistance / frame.DeltaTime);
        controller->Force += offset.Normalized * strength;
    }
}
