/*
 * Adds a flat 60 to the modifier, whatever the level or variant.
 */
namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds magic penetration.</summary>
    void BreakMagic()
    {
        Stats.MagicPierceThrough.Modifier += 60;
    }
}
