using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Ignores a share of magic resistance.</summary>
    void VirtualUnableStaff()
    {
        Stats.MagicPierceThroughPercentage.Modifier += (Fp)0.45;
    }
}
