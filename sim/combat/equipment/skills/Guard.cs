using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds both resistances based on magic attack.</summary>
    void Guard()
    {
        Fp guard = FpMath.Min(-(Stats.MagicDamage.Value * (Fp)0.4), 250);
        Stats.PhysicalResistance.Modifier += guard;
        Stats.MagicResistance.Modifier += guard;
    }
}
