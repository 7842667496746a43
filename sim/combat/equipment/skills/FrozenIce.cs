using Velmora.Simulation;

namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>Skill hits slow.</summary>
    void FrozenIce()
    {
        if (IsSkillHit) SpawnAll(Hit.Target);
    }
}
