using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Time in which no skill of the same kind affects the unit again, no matter whose it is.</summary>
public partial struct UniqueEquipSkill
{
    public readonly bool IsOpen(Frame frame) => Time > frame.Tick - ExistTime;

    public void Open(Frame frame, Fp seconds)
    {
        Time = frame.Tick;
        ExistTime = frame.TicksOf(seconds);
    }
}

public partial struct InviolabilityBuff
{
    public readonly bool IsOpen(Frame frame) => Time > frame.Tick - ExistTime;

    public void Open(Frame frame, Fp seconds)
    {
        Time = frame.Tick;
        ExistTime = frame.TicksOf(seconds);
    }
}
