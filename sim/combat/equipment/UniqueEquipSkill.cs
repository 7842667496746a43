using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>The time during which nobody's skill of the same kind may strike the unit again.</summary>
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
