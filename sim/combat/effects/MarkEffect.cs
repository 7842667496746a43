using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>Marks the first unit it reaches. The object lives until its mark has run out or has been used.</summary>
public unsafe partial struct MarkEffect
{
    public void Init() => Timer = Time;

    public void Apply(Frame frame, EntityRef target, EntityRef owner)
    {
        if (IsApply) return;
        (IsApply, Owner, Target) = (true, owner, target);
        var unit = frame.Find<CharacterData>(target);
        if (Timer < frame.DeltaTime || unit == null || unit->MarkInfos.IsNone) return;
        var marks = frame.Open(unit->MarkInfos);
        if (LastMark(marks, MarkType) < 0)
            marks.Add(new() { MarkType = MarkType, TriggerOnce = TriggerOnce, Owner = owner, Target = target });
    }

    public void Update(Frame frame, EntityRef entity)
    {
        var dt = frame.DeltaTime;
        if (Timer > dt) Timer -= dt;
        var unit = frame.Find<CharacterData>(Target);
        if (!IsApply || unit == null || unit->MarkInfos.IsNone) return;

        var marks = frame.Open(unit->MarkInfos);
        int last = LastMark(marks, MarkType);
        if (last >= 0 && Timer <= dt && Timer > 0)
        {
            marks.RemoveAt(last);
            last = LastMark(marks, MarkType);
        }
        if (last < 0) frame.Destroy(entity);
    }

    static int LastMark(ListView<MarkInfo> marks, MarkType type)
    {
        int i = marks.Count - 1;
        while (i >= 0 && marks[i].MarkType != type) i--;
        return i;
    }
}
