/*
 * Takes 30 % of Value, not of ModifiedViewValue, so other modifiers don't raise the bonus.
 */
using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Increases magic attack.</summary>
    void Ruin()
    {
        Stats.MagicDamage.Modifier += Stats.MagicDamage.Value * (Fp)0.3;
    }
}
