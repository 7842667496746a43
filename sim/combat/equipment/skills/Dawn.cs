namespace Velmora.Sim;

readonly unsafe ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds damage to basic attacks. Ranged heroes get more.</summary>
    [SpawnedObjects(1)]
    void Dawn()
    {
        if (!IsBasicHit || Victim == null) return;
        int damage = Inventory.IsRemoteHero(frame, owner) ? 100 : 50;
        if (IsWeakVariant) damage = 40;
        SpawnAll(Hit.Target, -damage * Hit.EquipmentEffectBonus);
    }
}
