using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Heals the owner after much damage in a short time.</summary>
    [SpawnedObjects(1)]
    void WarriorGuard()
    {
        // 40 % or 30 %
        Fp threshold = MaxHealth * (IsWeakVariant ? Fp.FromRaw(26215) : ThirtyPercent);
        if (!HitTaken.IsEnabled || -GetDamageTaken(3, false) <= threshold) return;
        cooldown.Reset();
        // 6 % or 8 %
        Fp healing = IsWeakVariant ? MaxHealth * Fp.FromRaw(3930) + 60 : MaxHealth * Fp.FromRaw(5240) + 320;
        SpawnAll(owner, healing / 4);
    }
}
