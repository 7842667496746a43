using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Returns a quarter of the physical damage taken.</summary>
    [Spawns(1)]
    void ThistlesAndThorns()
    {
        if (Taken is { IsEnabled: true, DamageType: DamageType.Physical })
            SpawnAll(Taken.Target, Taken.Amount * (Fp)0.25);
    }
}
