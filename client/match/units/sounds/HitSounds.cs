using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>What is heard of blows that the local hero gives or takes, and of the fights around him.</summary>
public sealed unsafe class HitSounds : Component
{
    const float PitchSpread = .06f, Heavy = .08f;
    static readonly Random chance = Random.Shared;

    bool isDead;

    EntityView View => (EntityView)Node;

    internal static void Hear(UnitEvents events)
    {
        events.To<HitSounds, EventChangesHealth>(e => e.Target, (me, e) => me.OnChangesHealth(e));
        events.To<HitSounds, EventStunned>(e => e.Target, (me, _) => me.Play("hits/Stun"));
        events.To<HitSounds, EventCharacterState>(e => e.Owner, (me, e) => me.OnCharacterState(e.IsDead, e.Type));
        events.To<HitSounds, EventAbilityTriggered>(e => e.Owner, (me, e) => me.OnAbilityTriggered(e.Type));
        events.To<HitSounds, EventOnRevive>(e => e.Owner, (me, _) => me.Play("match/Respawn"));
    }

    bool IsLocal(EntityRef entity) => GameManager.IsLocalPlayer(entity, true);

    void OnChangesHealth(in EventChangesHealth e)
    {
        if ((e.Flags & EffectFlags.Continuous) != 0 || (int)e.Amount == 0 || !IsLocal(e.Target) && !IsLocal(e.Owner) || !View.Has<CharacterData>()) return;
        if (e.Amount > 0) { Play("hits/Heal"); return; }
        ref readonly var unit = ref View.Get<CharacterData>();
        bool isHeavy = unit.IsCriticalHit || -e.Amount > unit.BaseStats.Health.MaxValue * (Fp)(double)Heavy;
        Play(e.DamageType is DamageType.Magic or DamageType.PercentageMagic ? "hits/Magic" : isHeavy ? "hits/PhysicalHeavy" : "hits/PhysicalLight");
    }

    void OnCharacterState(bool dead, UnitType type)
    {
        if (dead && !isDead && type is UnitType.Hero or UnitType.Minion) Play(type == UnitType.Hero ? "match/HeroDeath" : "match/MinionDeath");
        isDead = dead;
    }

    void OnAbilityTriggered(AbilityType type)
    {
        if (type == AbilityType.Attack && View.Has<TowerData>()) Play("match/TowerShot");
    }

    void Play(string clip)
    {
        if (View.LookAlpha > 0 && View.World.IsHeard(View.Ground)) App.Sound.Play(clip, place: View.World.Heard(View.Ground), pitch: PitchSpread * (chance.NextSingle() * 2 - 1));
    }
}
