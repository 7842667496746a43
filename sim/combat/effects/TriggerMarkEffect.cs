using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Triggers the marks of one type on a unit. Each mark spawns skill objects, no matter which hero has set the mark.
/// </summary>
public unsafe partial struct TriggerMarkEffect
{
    public readonly void Apply(Frame frame, EntityRef target, EntityRef owner, in ItemData item)
    {
        var unit = frame.Find<CharacterData>(target);
        if (unit == null) return;
        var marks = frame.Open(unit->MarkInfos);
        for (int i = marks.Count - 1; i >= 0; i--)
        {
            if (marks[i].MarkType != MarkType) continue;
            foreach (ref var data in frame.Open(ProjectileDatas))
                TryInstantiateProjectile(frame, target, owner, item, data);
            if (marks[i].TriggerOnce) marks.RemoveAt(i);
        }
    }

    /// <summary>Spawns an object for a mark.</summary>
    static void TryInstantiateProjectile(Frame frame, EntityRef target, EntityRef owner, in ItemData item,
        in ProjectileData data)
    {
        if (data.IsOwnerAsTarget) target = owner;
        var place = frame.Find<Transform2D>(target);
        if (place == null) return;
        new SkillObject
        {
            Target = target,
            Owner = owner,
            Source = owner,
            EquipmentEffectBonus = item.EquipmentEffectBonus,
            ItemLevel = item.ItemLevel,
            Position = place->Position,
        }.Spawn(frame, data.ProjectilePrototype);
    }
}
