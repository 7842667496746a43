using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>Runs every hero's passive.</summary>
public sealed class PassiveSystem : GameSystem, ISignalOnComponentAdded<PassiveAbility>, ISignalOnComponentRemoved<PassiveAbility>
{
    public override void Update(Frame frame)
    {
        foreach (var hero in frame.With<PassiveAbility>().Visible())
        {
            ref var passive = ref frame.Get<PassiveAbility>(hero);
            if (!passive.Initialized) passive.Init(frame, hero);
            passive.Update(frame, hero);
        }
    }

    public void OnAdded(Frame frame, EntityRef entity, ref PassiveAbility passive)
    {
        passive.CauseDamages = frame.NewList<DamageInfo>();
        passive.InviolabilityTargetInfos = frame.NewList<InviolabilityTargetInfo>();
        passive.MarkEntities = frame.NewMap<EntityRef, EntityRef>();
        if (passive.Passive.Field == PassiveAbilityData.BURNING)
            passive.Passive.Burning.BurningProjectiles = frame.NewMap<EntityRef, EntityRef>();
    }

    public void OnRemoved(Frame frame, EntityRef entity, ref PassiveAbility passive)
    {
        frame.Free(ref passive.CauseDamages);
        frame.Free(ref passive.InviolabilityTargetInfos);
        frame.Free(ref passive.MarkEntities);
        if (passive.Passive.Field == PassiveAbilityData.BURNING) frame.Free(ref passive.Passive.Burning.BurningProjectiles);
    }
}
