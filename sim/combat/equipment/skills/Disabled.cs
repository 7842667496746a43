namespace Velmora.Sim;

readonly ref partial struct EquipRun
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
