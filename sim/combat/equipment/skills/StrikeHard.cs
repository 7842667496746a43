namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>After a skill, charges the next basic attack with damage based on physical attack.</summary>
    [SpawnedObjects(2)]         // 0: look, 1: damage
    void StrikeHard()
    {
        if (!inventory.IsReleaseSkill) return;
        Charge(StrikeHardType.Physics, 1);
        Spawn(0, owner);
    }
}
