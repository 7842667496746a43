namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Heals for a few seconds when health is low.</summary>
    [Spawns(1)]
    void Reincarnation()
    {
        if (Health >= MaxHealth * ThirtyPercent) return;
        timer.Reset();
        SpawnAll(owner, (15 * Level + 400) / 5);
    }
}
