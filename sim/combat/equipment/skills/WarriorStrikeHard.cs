namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>A skill charges the next basic attack, which then also slows.</summary>
    [Spawns(2)]
    void WarriorStrikeHard()
    {
        if (!inventory.IsReleaseSkill || inventory.StrikeHard.Type != StrikeHardType.No) return;
        Charge(StrikeHardType.Warrior, 0);
        inventory.StrikeHard.WarriorSpeedPrototype = skill.Projectiles[1];
    }
}
