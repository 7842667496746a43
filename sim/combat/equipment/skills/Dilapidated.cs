using Velmora.Engine;

namespace Velmora.Sim;

readonly unsafe ref partial struct EquipRun
{
    /// <summary>Basic attacks also take a share of what health the target has left.</summary>
    [Spawns(1)]
    void Dilapidated()
    {
        if (IsBasicHit && Victim != null)
            SpawnAll(Hit.Target, -(Victim->BaseStats.Health.Value * Fp.FromRaw(5240) * Hit.EquipmentEffectBonus));
    }
}
