namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>A shield against magic stands again once the fight is over.</summary>
    void DenseFog()
    {
        if (!Inventory.IsDisengageBattle(frame, owner)) return;
        Stats.MagicShield.MaxValue = Stats.MagicShield.Value = 100 * Level + 200;
    }
}
