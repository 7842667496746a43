using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>Physical power also strengthens magic resistance.</summary>
    void BreakTheDevil()
    {
        Stats.MagicResistance.Modifier += FpMath.Min(-(Stats.PhysicalDamage.ModifiedValue * (Fp)0.6), 300);
    }
}
