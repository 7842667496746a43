using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Heals after much damage in a short time.</summary>
    [Spawns(1)]
    void WarriorGuard()
    {
        if (!Taken.IsEnabled || -TakenSince(3, false) <= MaxHealth * (IsSmall ? Fp.FromRaw(26215) : Third)) return;
        timer.Reset();
        SpawnAll(owner, (IsSmall ? MaxHealth * Fp.FromRaw(3930) + 60 : MaxHealth * Fp.FromRaw(5240) + 320) / 4);
    }
}
