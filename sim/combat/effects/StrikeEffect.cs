using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Makes the unit hit shake or sway on screen.</summary>
public partial struct StrikeEffect
{
    public void Apply(Frame frame, EntityRef target)
    {
        if (IsTriggerOnlyOnce && Applied) return;
        Applied = true;
        frame.Events.Strike(target, Type);
    }
}
