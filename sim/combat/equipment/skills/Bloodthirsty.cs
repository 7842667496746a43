/*
 * Adds 0.2 to the magic lifesteal modifier for the weaker variant, otherwise 0.25.
 */
using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds magic lifesteal.</summary>
    void Bloodthirsty()
    {
        Stats.MagicBloodSucking.Modifier += IsWeakVariant ? (Fp)0.2 : (Fp)0.25;
    }
}
