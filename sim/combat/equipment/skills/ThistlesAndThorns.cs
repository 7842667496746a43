using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Returns a quarter of the physical damage taken.</summary>
    [SpawnedObjects(1)]
    void ThistlesAndThorns()
    {
        if (HitTaken is { IsEnabled: true, DamageType: DamageType.Physical })
            SpawnAll(HitTaken.Target, HitTaken.Amount * (Fp)0.25);
    }
}
