namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>A skill charges the next basic attack with magic power.</summary>
    [Spawns(1)]
    void MagicStrikeHard()
    {
        if (inventory.IsReleaseSkill) Charge(StrikeHardType.Magic, 0).IsSmallPieces = IsSmall;
    }
}
