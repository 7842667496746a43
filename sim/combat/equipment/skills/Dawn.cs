namespace Velmora.Sim;

readonly unsafe ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds damage to basic attacks, more for ranged heroes.</summary>
    [Spawns(1)]
    void Dawn()
    {
        if (!IsBasicHit || Victim == null) return;
        int damage = IsSmall ? 40 : Inventory.IsRemoteHero(frame, owner) ? 100 : 50;
        SpawnAll(Hit.Target, -damage * Hit.EquipmentEffectBonus);
    }
}
