using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>Much physical damage in a short time bursts out around the owner.</summary>
    [Spawns(1)]
    void TurnOverThorn()
    {
        if (Taken is not { IsEnabled: true, DamageType: DamageType.Physical }
            || -TakenSince(2, true) <= MaxHealth * (Fp)0.1 + 1000) return;
        timer.Reset();
        SpawnAll(owner, -(MaxHealth * Fp.FromRaw(5240)));
    }
}
