using Velmora.Engine;

namespace Velmora.Sim;

readonly unsafe ref partial struct EquipRun
{
    /// <summary>A skill hit also takes a share of what health the target has left.</summary>
    [Spawns(1)]
    void Torment()
    {
        if (!IsSkillHit || Victim == null) return;
        timer.Reset();
        SpawnAll(Hit.Target, -(Victim->BaseStats.Health.Value * Fp.FromRaw(1965)));
    }
}
