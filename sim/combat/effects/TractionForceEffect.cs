using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Pulls a unit toward where the object set out, or pushes it along with the shot.</summary>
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

        var way = IsFireDirection ? item.FireDirection : item.InitPosition - place->Position;
        // A pull ends at that distance: who was drawn farther would run out and be drawn back, again and again.
        Fp left = way.Length - MinDistance;
        if (left > 0) controller->Force += way.Normalized * (IsFireDirection ? Intensity : FpMath.Min(Intensity, left / frame.DeltaTime));
    }
}
