using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>Skills with a long cooldown come back sooner.</summary>
    void CalmBoots()
    {
        Stats.CalmBoots.Modifier += Fp.FromRaw(1965 + (Level - 1) * 655 / 2);
    }
}
