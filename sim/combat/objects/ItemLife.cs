using Velmora.Engine;

namespace Velmora.Sim;

// Accessors for the remaining lifetime of a skill object, in seconds.
public partial struct ItemData
{
    public readonly Fp GetLifetime(Frame frame)
    {
        foreach (ref var behavior in frame.Open(BehaviorData))
            if (behavior.Field == Sim.BehaviorData.TIMEDDESTROY) return behavior.TimedDestroy.Timeout;
        return Fp.Max;
    }

    public readonly void SetLifetime(Frame frame, Fp seconds)
    {
        foreach (ref var behavior in frame.Open(BehaviorData))
            if (behavior.Field == Sim.BehaviorData.TIMEDDESTROY) behavior.TimedDestroy.Timeout = seconds;
    }

    /// <summary>Sets the remaining lifetime to the full lifetime of the object.</summary>
    public readonly void RestartLifetime(Frame frame)
    {
        foreach (ref var behavior in frame.Open(BehaviorData))
        {
            if (behavior.Field != Sim.BehaviorData.TIMEDDESTROY) continue;
            behavior.TimedDestroy.Timeout = behavior.TimedDestroy.Time;
            return;
        }
    }
}
