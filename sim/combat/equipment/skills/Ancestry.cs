using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>Healing works better, the more so the more health is missing.</summary>
    void Ancestry()
    {
        long steps = (1 - Fp.SafeDiv(Health, MaxHealth)).Raw / 6553;
        Stats.TreatmentEffectBonus.Modifier += (Fp)0.2 + Fp.FromRaw(2620 * steps);
    }
}
