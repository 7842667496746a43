namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>A skill hit adds magic damage.</summary>
    [Spawns(1)]
    void Frostbite()
    {
        if (!IsSkillHit) return;
        timer.Reset();
        SpawnAll(Hit.Target, -(20 * Level + 120));
    }
}
