namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>After a skill, charges the next basic attack with damage based on physical attack.</summary>
    [Spawns(2)]
    void StrikeHard()
    {
        if (!inventory.IsReleaseSkill) return;
        Charge(StrikeHardType.Physics, 1);
        Spawn(0, owner);
    }
}
