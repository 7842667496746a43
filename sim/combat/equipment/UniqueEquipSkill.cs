using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Time in which an equipment skill can't affect a unit again, whichever hero has the equipment.
/// </summary>
public partial struct UniqueEquipSkill
{
    public readonly bool IsActive(Frame frame) => Time > frame.Tick - ExistTime;

    public void Start(Frame frame, Fp seconds)
    {
        Time = frame.Tick;
        ExistTime = frame.TicksOf(seconds);
    }
}

/// <summary>Time in which the passive INVIOLABILITY can't affect a unit again.</summary>
public partial struct InviolabilityBuff
{
    public readonly bool IsActive(Frame frame) => Time > frame.Tick - ExistTime;

    public void Start(Frame frame, Fp seconds)
    {
        Time = frame.Tick;
        ExistTime = frame.TicksOf(seconds);
    }
}
