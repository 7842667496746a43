using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Adds physical and magic resistance. The more magic attack the owner has, the more is added.</summary>
    void Guard()
    {
        Fp resistance = FpMath.Min(-(Stats.MagicDamage.ModifiedViewValue * (Fp)0.4), 250);
        Stats.PhysicalResistance.Modifier += resistance;
        Stats.MagicResistance.Modifier += resistance;
    }
}
