/*
 * Once health is below 30 %, starts the cooldown, frees the owner from control states and spawns
 * the skill's objects on the owner, writing the shield strength into their effects.
 */
using Velmora.Engine;

namespace Velmora.Sim;

readonly unsafe ref partial struct EquipmentSkillRunner
{
    /// <summary>When little health is left, ends the owner's control states and adds a shield.</summary>
    [SpawnedObjects(1)]
    void MagicShield()
    {
        if (Health >= MaxHealth * ThirtyPercent) return;
        cooldown.Reset();
        unit.EndControlStates();
        // Magic attack is negative, so subtracting it strengthens the shield: -200 gives 500 + 300
        // = 800.
        Fp strength = 500 - (Fp)1.5 * Stats.MagicDamage.ModifiedViewValue;
        for (int i = 0; i < skill.Projectiles.Count; i++)
        {
            var spawned = Spawn(i, owner);
            var item = frame.Find<ItemData>(spawned);
            if (item == null) return;
            foreach (ref var effect in frame.Open(item->Active))
                if (effect.Field == EffectData.STATS && effect.Stats.Type == StatsType.Shield)
                    effect.Stats.Value = strength;
        }
    }
}
