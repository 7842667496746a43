namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>After a skill, charges the next basic attack with damage based on magic attack.</summary>
    [SpawnedObjects(1)]
    void MagicStrikeHard()
    {
        if (!inventory.IsReleaseSkill) return;
        ref var charge = ref Charge(StrikeHardType.Magic, 0);
        charge.IsSmallPieces = IsWeakVariant;
    }
}
