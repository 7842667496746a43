using Velmora.Engine;

namespace Velmora.Sim;

readonly unsafe ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds 8 % of the target's current health to the damage of basic attacks.</summary>
    [SpawnedObjects(1)]
    void Dilapidated()
    {
        if (IsBasicHit && Victim != null)
            SpawnAll(Hit.Target, -(Victim->BaseStats.Health.Value * Fp.FromRaw(5240) * Hit.EquipmentEffectBonus));
    }
}
