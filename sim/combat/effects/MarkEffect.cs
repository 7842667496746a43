using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Marks the first unit hit. The mark lasts until it is triggered, or until the last object that renewed it ends.
/// </summary>
public unsafe partial struct MarkEffect
{
    public void Init() => Timer = Time;

    public void Apply(Frame frame, EntityRef target, EntityRef owner, EntityRef item)
    {
        if (IsApply) return;
        IsApply = true;
        Owner = owner;
        Target = target;
        var unit = frame.Find<CharacterData>(target);
        if (Timer < frame.DeltaTime || unit == null || unit->MarkInfos.IsNone) return;
        var marks = frame.Open(unit->MarkInfos);
        int old = Find(marks);
        if (old >= 0) marks.RemoveAt(old);
        marks.Add(new()
        {
            MarkType = MarkType, TriggerOnce = TriggerOnce, Owner = owner, Target = target, Item = item
        });
    }

    public void Update(Frame frame, EntityRef entity)
    {
        var dt = frame.DeltaTime;
        if (Timer > dt) Timer -= dt;
        var unit = frame.Find<CharacterData>(Target);
        if (!IsApply || unit == null || unit->MarkInfos.IsNone) return;

        var marks = frame.Open(unit->MarkInfos);
        int own = Find(marks);
        bool isMine = own >= 0 && marks[own].Item == entity;
        if (isMine && Timer > dt) return;
        if (isMine) marks.RemoveAt(own);
        frame.Destroy(entity);
    }

    readonly int Find(ListView<MarkInfo> marks)
    {
        int i = marks.Count - 1;
        while (i >= 0 && marks[i].MarkType != MarkType) i--;
        return i;
    }
}
