using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>Basic attacks hurt less.</summary>
    void ShadowForbearance()
    {
        Stats.OrdinaryAttackResistance.Modifier += Fp.FromRaw(9828);
    }
}
