using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>Gives back a quarter of physical damage.</summary>
    [Spawns(1)]
    void ThistlesAndThorns()
    {
        if (Taken is { IsEnabled: true, DamageType: DamageType.Physical }) SpawnAll(Taken.Target, Taken.Amount * (Fp)0.25);
    }
}
