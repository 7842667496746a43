namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>Magic resistance that grows by level.</summary>
    void ResistTheDevil()
    {
        Stats.MagicResistance.Modifier += 8 * Level + 8;
    }
}
