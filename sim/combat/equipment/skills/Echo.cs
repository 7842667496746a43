namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>A skill hit tolls around the target.</summary>
    [Spawns(1)]
    void Echo()
    {
        if (!IsSkillHit) return;
        timer.Reset();
        SpawnAll(Hit.Target);
    }
}
