using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Ignores a share of physical resistance.</summary>
    void ArmorBreaking()
    {
        Stats.PhysicalPierceThroughPercentage.Modifier += (Fp)0.4;
    }
}
