namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds magic damage to skill hits.</summary>
    [Spawns(1)]
    void Frostbite()
    {
        if (!IsSkillHit) return;
        timer.Reset();
        SpawnAll(Hit.Target, -(20 * Level + 120));
    }
}
