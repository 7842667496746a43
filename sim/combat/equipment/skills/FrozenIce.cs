namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>Skill hits slow.</summary>
    [Spawns(1)]
    void FrozenIce()
    {
        if (IsSkillHit) SpawnAll(Hit.Target);
    }
}
