using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>More magic power.</summary>
    void Ruin()
    {
        Stats.MagicDamage.Modifier += Stats.MagicDamage.Value * (Fp)0.3;
    }
}
