using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Reduces the damage taken from basic attacks.</summary>
    void ShadowForbearance()
    {
        Stats.OrdinaryAttackResistance.Modifier += Fp.FromRaw(9828);            // 15 %
    }
}
