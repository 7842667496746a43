namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>After a skill, charges the next basic attack with damage and a slow.</summary>
    [SpawnedObjects(2)]         // 0: damage, 1: slow
    void WarriorStrikeHard()
    {
        if (!inventory.IsReleaseSkill) return;
        ref var charge = ref Charge(StrikeHardType.Warrior, 0);
        charge.WarriorSpeedPrototype = skill.Projectiles[1];
    }
}
