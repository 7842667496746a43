namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds physical penetration, which grows with the hero's level except in the weaker variant.</summary>
    void Cut()
    {
        Stats.PhysicalPierceThrough.Modifier += IsWeakVariant ? 60 : 8 * Level + 58;
    }
}
