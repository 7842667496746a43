namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>A skill charges the next basic attack with physical power.</summary>
    [Spawns(2)]
    void StrikeHard()
    {
        if (!inventory.IsReleaseSkill) return;
        Charge(StrikeHardType.Physics, 1);
        Spawn(0, owner);
    }
}
