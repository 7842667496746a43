/*
 * Answers a heavy hit on the owner with one damage object at the owner, then a slow object for
 * each enemy found nearby, passing over heroes still locked by an earlier slow.
 */
using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>After a heavy hit on the owner, damages and slows the enemies nearby.</summary>
    [SpawnedObjects(2)]         // 0: damage, 1: slow
    void BingXin()
    {
        // Damage amounts are negative: with 3000 health left, a hit of -400 triggers the skill and
        // one of -200 doesn't.
        if (!HitTaken.IsEnabled || -HitTaken.Amount <= Health * (Fp)0.1) return;
        cooldown.Reset();
        bool hasEffects = Spawn(0, owner, -(10 * Level + 60));
        if (!hasEffects) return;
        foreach (ref readonly var hit in Ability.FindAround(frame, owner, 4))
        {
            if (!IsEnemy(hit.Entity)) continue;
            ref var enemy = ref frame.Get<CharacterData>(hit.Entity);
            if (enemy.Type == UnitType.Hero)
            {
                // The lock lies on the enemy hero, so another owner's skill can't slow that hero
                // within these 2 seconds either.
                if (enemy.BingXin.IsActive(frame)) continue;
                enemy.BingXin.Start(frame, 2);
            }
            Spawn(1, hit.Entity);
        }
    }
}
