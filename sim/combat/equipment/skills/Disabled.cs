/*
 * Spawns its objects on a hero hit by a skill; other hits leave the cooldown untouched.
 */
namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Slows heroes hit by skills.</summary>
    [SpawnedObjects(1)]
    void Disabled()
    {
        if (!IsSkillHit || !HasHitHero) return;
        cooldown.Reset();
        SpawnAll(Hit.Target);
    }
}
