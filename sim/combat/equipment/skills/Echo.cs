namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Damages the enemies around a unit hit by a skill.</summary>
    [Spawns(1)]
    void Echo()
    {
        if (!IsSkillHit) return;
        timer.Reset();
        SpawnAll(Hit.Target);
    }
}
