namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Heals the owner for a few seconds when little health is left.</summary>
    [SpawnedObjects(1)]
    void Reincarnation()
    {
        if (Health >= MaxHealth * ThirtyPercent) return;
        cooldown.Reset();
        SpawnAll(owner, (15 * Level + 400) / 5);
    }
}
