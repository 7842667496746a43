/*
 * Keeps one effect alive per owner: further critical basic hits restart the remembered
 * projectile's lifetime instead of spawning another.
 */
namespace Velmora.Sim;

readonly unsafe ref partial struct EquipmentSkillRunner
{
    /// <summary>Speeds the owner up after a critical basic attack.</summary>
    [SpawnedObjects(1)]
    void Storm()
    {
        if (!IsBasicHit || !Hit.IsCriticalHit) return;
        var item = frame.Find<ItemData>(unit.StormProjectile);
        // An entity that exists without ItemData is neither restarted nor replaced.
        if (item != null) item->RestartLifetime(frame);
        else if (!frame.Exists(unit.StormProjectile))
            for (int i = 0; i < skill.Projectiles.Count; i++) unit.StormProjectile = Spawn(i, owner);
    }
}
