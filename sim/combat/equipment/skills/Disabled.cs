namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>Skills slow the heroes they hit.</summary>
    [Spawns(1)]
    void Disabled()
    {
        if (!IsSkillHit || !HasHitHero) return;
        timer.Reset();
        SpawnAll(Hit.Target);
    }
}
