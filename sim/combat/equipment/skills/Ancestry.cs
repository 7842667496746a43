using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Increases healing, the more so the less health is left.</summary>
    void Ancestry()
    {
        long steps = (1 - Fp.SafeDiv(Health, MaxHealth)).Raw / 6553;
        Stats.TreatmentEffectBonus.Modifier += (Fp)0.2 + Fp.FromRaw(2620 * steps);
    }
}
