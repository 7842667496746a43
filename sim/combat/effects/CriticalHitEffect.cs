using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Changes the chance and damage of the owner's critical hits. A critical hit can also spawn another skill object.
/// </summary>
public unsafe partial struct CriticalHitEffect
{
    public readonly void Init(Frame frame, EntityRef owner)
    {
        ref var stats = ref frame.Get<CharacterData>(owner).BaseStats;
        stats.CriticalHitProbability.Modifier = AddCriticalHitProbability;
        stats.CriticalHitEffectMax.Modifier += AddMaxCriticalHitEffect;
        stats.CriticalHitEffectMin.Modifier += AddMinCriticalHitEffect;
    }

    public readonly void Apply(Frame frame, EntityRef target, EntityRef owner)
    {
        var victim = frame.Find<CharacterData>(target);
        var unit = frame.Find<CharacterData>(owner);
        if (victim == null || unit == null || !victim->IsCriticalHit
            || frame.Exists(unit->BaseStats.CriticalHitProjectile)) return;
        var followUp = new SkillObject { Target = target, Owner = owner }.Spawn(frame, ProjectilePrototype);
        if (!followUp.IsNone) unit->BaseStats.CriticalHitProjectile = followUp;
    }
}
