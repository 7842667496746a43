using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Heals the owner after much damage in a short time.</summary>
    [Spawns(1)]
    void WarriorGuard()
    {
        Fp threshold = MaxHealth * (IsWeakVariant ? Fp.FromRaw(26215) : ThirtyPercent);
        if (!HitTaken.IsEnabled || -GetDamageTaken(3, false) <= threshold) return;
        timer.Reset();
        Fp healing = IsWeakVariant ? MaxHealth * Fp.FromRaw(3930) + 60 : MaxHealth * Fp.FromRaw(5240) + 320;
        SpawnAll(owner, healing / 4);
    }
}
