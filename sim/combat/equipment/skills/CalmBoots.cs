using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Shortens skill cooldowns of more than 5 seconds.</summary>
    void CalmBoots()
    {
        Stats.CalmBoots.Modifier += Fp.FromRaw(1965 + (Level - 1) * 655 / 2);           // 2.5 % to 9.5 %
    }
}
