namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>A skill charges the next basic attack, which then also slows.</summary>
    [Spawns(2)]
    void WarriorStrikeHard()
    {
        if (inventory.IsReleaseSkill) Charge(StrikeHardType.Warrior, 0).WarriorSpeedPrototype = skill.Projectiles[1];
    }
}
