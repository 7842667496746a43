using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipmentSkillRunner
{
    /// <summary>Damages the enemies around the owner after much physical damage in a short time.</summary>
    [SpawnedObjects(1)]
    void TurnOverThorn()
    {
        if (HitTaken is not { IsEnabled: true, DamageType: DamageType.Physical }
            || -GetDamageTaken(2, true) <= MaxHealth * (Fp)0.1 + 1000) return;
        cooldown.Reset();
        SpawnAll(owner, -(MaxHealth * Fp.FromRaw(5240)));               // 8 %
    }
}
