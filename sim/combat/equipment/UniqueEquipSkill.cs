using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Time in which the same equipment skill can't affect the unit again, no matter which hero has the equipment.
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

public partial struct InviolabilityBuff
{
    public readonly bool IsActive(Frame frame) => Time > frame.Tick - ExistTime;

    public void Start(Frame frame, Fp seconds)
    {
        Time = frame.Tick;
        ExistTime = frame.TicksOf(seconds);
    }
}
