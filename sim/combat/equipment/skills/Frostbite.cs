namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds magic damage to skill hits.</summary>
    [SpawnedObjects(1)]
    void Frostbite()
    {
        if (!IsSkillHit) return;
        cooldown.Reset();
        SpawnAll(Hit.Target, -(20 * Level + 120));
    }
}
