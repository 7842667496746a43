using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds magic resistance. The more physical attack the owner has, the more is added.</summary>
    void BreakTheDevil()
    {
        Stats.MagicResistance.Modifier += FpMath.Min(-(Stats.PhysicalDamage.ModifiedViewValue * (Fp)0.6), 300);
    }
}
