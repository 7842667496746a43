namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Restores a shield against magic once the owner is out of combat.</summary>
    void DenseFog()
    {
        if (!Inventory.IsDisengageBattle(frame, owner)) return;
        int strength = 100 * Level + 200;
        Stats.MagicShield.MaxValue = strength;
        Stats.MagicShield.Value = strength;
    }
}
