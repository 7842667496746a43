namespace Velmora.Sim;

readonly unsafe ref partial struct EquipmentSkillRunner
{
    /// <summary>
    /// Adds magic damage to basic attacks. Every third one also sends out an arc that jumps between enemies.
    /// </summary>
    [SpawnedObjects(2)]         // 0: arc, 1: damage
    void ElectricArc()
    {
        if (!IsBasicHit) return;
        bool hasEffects = Spawn(1, Hit.Target, Hit.EquipmentEffectBonus * -(3 * Level + 40));
        if (!hasEffects) return;
        if (Victim == null || Victim->Type is UnitType.Tower or UnitType.Base) return;
        inventory.OrdinaryAttackCount++;
        if (inventory.OrdinaryAttackCount < 3) return;
        inventory.OrdinaryAttackCount = 0;
        var arc = Spawn(0, Hit.Target);
        var arcItem = frame.Find<ItemData>(arc);
        if (arcItem == null) return;
        foreach (ref var behavior in frame.Open(arcItem->BehaviorData))
            if (behavior.Field == BehaviorData.EJECTION) behavior.Ejection.Value = -(15 * Level + 135);
    }
}
