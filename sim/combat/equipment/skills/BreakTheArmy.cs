using Velmora.Engine;

namespace Velmora.Sim;

readonly unsafe ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds damage to hits on targets that had less than half of their health before the hit.</summary>
    [SpawnedObjects(1)]
    void BreakTheArmy()
    {
        if (!Hit.IsEnabled || Victim == null) return;
        ref var health = ref Victim->BaseStats.Health;
        if (health.Value - Hit.Amount < health.MaxValue * Fp.Half) SpawnAll(Hit.Target, Hit.Amount * ThirtyPercent);
    }
}
