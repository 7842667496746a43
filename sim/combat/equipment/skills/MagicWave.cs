namespace Velmora.Sim;

readonly unsafe ref partial struct EquipRun
{
    /// <summary>A skill hit ripples out around the target.</summary>
    [Spawns(1)]
    void MagicWave()
    {
        if (!IsSkillHit || Victim == null) return;
        timer.Reset();
        SpawnAll(Hit.Target);
    }
}
