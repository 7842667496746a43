namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Slows heroes hit by skills.</summary>
    [Spawns(1)]
    void Disabled()
    {
        if (!IsSkillHit || !HasHitHero) return;
        timer.Reset();
        SpawnAll(Hit.Target);
    }
}
