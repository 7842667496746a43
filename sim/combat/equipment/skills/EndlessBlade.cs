using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Increases the damage of critical hits.</summary>
    void EndlessBlade()
    {
        Stats.CriticalHitEffectMax.Modifier += (Fp)0.4;
        Stats.CriticalHitEffectMin.Modifier += (Fp)0.4;
    }
}
