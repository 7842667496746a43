using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Marks the first unit that the skill object hits. The mark lasts until it is triggered, or until the object ends. If
/// several objects set the same mark, it ends with the last of them.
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
        bool endsNow = Timer < frame.DeltaTime;
        if (endsNow || unit == null || unit->MarkInfos.IsNone) return;
        var marks = frame.Open(unit->MarkInfos);
        int oldIndex = Find(marks);
        if (oldIndex >= 0) marks.RemoveAt(oldIndex);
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
        int index = Find(marks);
        bool isOwnMark = index >= 0 && marks[index].Item == entity;
        if (isOwnMark && Timer > dt) return;
        if (isOwnMark) marks.RemoveAt(index);
        frame.Destroy(entity);
    }

    readonly int Find(ListView<MarkInfo> marks)
    {
        int i = marks.Count - 1;
        while (i >= 0 && marks[i].MarkType != MarkType) i--;
        return i;
    }
}
