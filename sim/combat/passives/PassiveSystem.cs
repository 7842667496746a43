/*
 * Gives each added PassiveAbility its collections in OnAdded, then runs Init before the
 * component's first Update, and Update once per frame for heroes that aren't culled.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Updates the passives of all heroes.</summary>
public sealed class PassiveSystem : GameSystem, ISignalOnComponentAdded<PassiveAbility>
{
    public override void Update(Frame frame)
    {
        foreach (var hero in frame.With<PassiveAbility>().SkipCulled())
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
        // Depends on Passive.Field being set before the component is added; a passive that is
        // switched to Burning later gets no map here.
        if (passive.Passive.Field == PassiveAbilityData.BURNING)
            passive.Passive.Burning.BurningProjectiles = frame.NewMap<EntityRef, EntityRef>();
    }
}
