using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds magic resistance based on physical attack.</summary>
    void BreakTheDevil()
    {
        Stats.MagicResistance.Modifier += FpMath.Min(-(Stats.PhysicalDamage.ModifiedValue * (Fp)0.6), 300);
    }
}
