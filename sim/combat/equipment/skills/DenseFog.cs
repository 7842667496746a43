namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Restores a shield against magic once the owner is out of combat.</summary>
    void DenseFog()
    {
        if (!Inventory.IsDisengageBattle(frame, owner)) return;
        Stats.MagicShield.MaxValue = Stats.MagicShield.Value = 100 * Level + 200;
    }
}
