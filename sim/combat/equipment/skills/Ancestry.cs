using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Increases healing. The less health is left, the larger the increase.</summary>
    void Ancestry()
    {
        // 20 %, and 4 % more for every 10 % of health that is missing
        long steps = (1 - Fp.SafeDiv(Health, MaxHealth)).Raw / 6553;
        Stats.TreatmentEffectBonus.Modifier += (Fp)0.2 + Fp.FromRaw(2620 * steps);
    }
}
