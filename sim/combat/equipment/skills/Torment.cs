using Velmora.Engine;

namespace Velmora.Sim;

readonly unsafe ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds a share of the target's current health to the damage of skill hits.</summary>
    [SpawnedObjects(1)]
    void Torment()
    {
        if (!IsSkillHit || Victim == null) return;
        cooldown.Reset();
        SpawnAll(Hit.Target, -(Victim->BaseStats.Health.Value * Fp.FromRaw(1965)));     // 3 %
    }
}
