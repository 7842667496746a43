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
        if (way.Length > MinDistance) controller->Force += way.Normalized * Intensity;
    }
}
