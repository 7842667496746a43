using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>
    /// Burns the enemies around the owner at regular intervals. Minions take double damage, except from the weaker
    /// variant.
    /// </summary>
    [SpawnedObjects(1)]
    void FireOfRetribution()
    {
        cooldown.Reset();
        Fp damage = -(MaxHealth * (IsWeakVariant ? (Fp)0.01 : (Fp)0.02));
        foreach (ref readonly var hit in Ability.FindAround(frame, owner, 3))
        {
            if (!IsEnemy(hit.Entity)) continue;
            bool isMinion = frame.Get<CharacterData>(hit.Entity).Type == UnitType.Minion;
            bool hasEffects = Spawn(0, hit.Entity, isMinion && !IsWeakVariant ? damage * 2 : damage);
            if (!hasEffects) return;                // then the objects for the other enemies have none either
        }
    }
}
