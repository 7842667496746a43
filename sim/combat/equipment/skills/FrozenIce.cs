namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Slows units hit by skills.</summary>
    [SpawnedObjects(1)]
    void FrozenIce()
    {
        if (IsSkillHit) SpawnAll(Hit.Target);
    }
}
