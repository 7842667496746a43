namespace Velmora.Sim;

readonly unsafe ref partial struct EquipmentSkillRunner
{
    /// <summary>Damages the enemies around a unit hit by a skill.</summary>
    [SpawnedObjects(1)]
    void MagicWave()
    {
        if (!IsSkillHit || Victim == null) return;
        cooldown.Reset();
        SpawnAll(Hit.Target);
    }
}
