namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>Heals for some seconds when health runs low.</summary>
    [Spawns(1)]
    void Reincarnation()
    {
        if (Health >= MaxHealth * Third) return;
        timer.Reset();
        SpawnAll(owner, (15 * Level + 400) / 5);
    }
}
