using Velmora.Engine;

namespace Velmora.Sim;

readonly unsafe ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds a share of the target's current health to the damage of basic attacks.</summary>
    [SpawnedObjects(1)]
    void Dilapidated()
    {
        // 5240: 8 %
        if (IsBasicHit && Victim != null)
            SpawnAll(Hit.Target, -(Victim->BaseStats.Health.Value * Fp.FromRaw(5240) * Hit.EquipmentEffectBonus));
    }
}
