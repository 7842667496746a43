using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Heals the owner with each new level.</summary>
    [SpawnedObjects(1)]
    void RewardForBravery()
    {
        int level = Level + 1, lastLevel = inventory.CurrentLevel;
        inventory.CurrentLevel = level;
        bool isNewLevel = lastLevel != 0 && lastLevel != level;         // 0: not known yet
        if (!isNewLevel) return;
        // The object heals six times in three seconds: 20 % of the maximum health in total.
        SpawnAll(owner, MaxHealth * (Fp)0.2 / 6);
    }
}
