namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Damages the enemies around a unit hit by a skill.</summary>
    [SpawnedObjects(1)]
    void Echo()
    {
        if (!IsSkillHit) return;
        cooldown.Reset();
        SpawnAll(Hit.Target);
    }
}
