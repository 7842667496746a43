using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Heals the owner with each new level.</summary>
    [Spawns(1)]
    void RewardForBravery()
    {
        int lastLevel = inventory.CurrentLevel;
        inventory.CurrentLevel = Level + 1;
        if (lastLevel != 0 && lastLevel != Level + 1) SpawnAll(owner, MaxHealth * (Fp)0.2 / 6);
    }
}
