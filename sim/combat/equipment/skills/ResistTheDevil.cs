namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds magic resistance that grows with the hero's level.</summary>
    void ResistTheDevil()
    {
        Stats.MagicResistance.Modifier += 8 * Level + 8;
    }
}
