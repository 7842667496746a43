using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Shortens the cooldown of skills that take long to cool down.</summary>
    void CalmBoots()
    {
        Stats.CalmBoots.Modifier += Fp.FromRaw(1965 + (Level - 1) * 655 / 2);
    }
}
