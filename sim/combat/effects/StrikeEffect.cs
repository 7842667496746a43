using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Shakes the picture.</summary>
public partial struct StrikeEffect
{
    public void Apply(Frame frame, EntityRef target)
    {
        if (IsTriggerOnlyOnce && Applied) return;
        Applied = true;
        frame.Events.Strike(target, Type);
    }
}
