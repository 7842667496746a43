using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>Magic power also strengthens both resistances.</summary>
    void Guard()
    {
        Fp guard = FpMath.Min(-(Stats.MagicDamage.Value * (Fp)0.4), 250);
        Stats.PhysicalResistance.Modifier += guard;
        Stats.MagicResistance.Modifier += guard;
    }
}
