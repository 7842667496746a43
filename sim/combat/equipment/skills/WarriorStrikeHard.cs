namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>After a skill, charges the next basic attack with damage and a slow.</summary>
    [Spawns(2)]
    void WarriorStrikeHard()
    {
        if (!inventory.IsReleaseSkill) return;
        ref var charge = ref Charge(StrikeHardType.Warrior, 0);
        charge.WarriorSpeedPrototype = skill.Projectiles[1];
    }
}
