using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Ignores a share of physical resistance. For ranged heroes, the share is twice as large.</summary>
    void DawnArmorBreaking()
    {
        Fp share = IsWeakVariant ? (Fp)0.1 : (Fp)0.2;
        Stats.PhysicalPierceThroughPercentage.Modifier += Inventory.IsRemoteHero(frame, owner) ? share * 2 : share;
    }
}
