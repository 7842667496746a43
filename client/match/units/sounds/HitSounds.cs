using Velmora.Screen.Sound;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Plays the sounds of hits by and on the local hero, and of deaths, towers and states.</summary>
public sealed unsafe class HitSounds : Component
{
    /// <summary>Share of full health from which a hit sounds heavy.</summary>
    const float HeavyHitShare = .08f;

    /// <summary>
    /// Pitch of hits on the local hero, in octaves. Other hits have pitch 0, so that players hear the difference.
    /// </summary>
    const float TakenHitPitch = -.4f;

    /// <summary>Volume of a tower's shots at other targets. It is low, because towers shoot all the time.</summary>
    const float OtherTargetVolume = .5f;

    /// <summary>
    /// If a shield ends within this many ticks after a hit, the hit has broken it. Otherwise the shield has run out.
    /// </summary>
    const int ShieldBreakTicks = 6;
    readonly PitchVariation pitches = new();

    ChangeDetector<bool> isDead, isSlow, hasShield;

    EntityView View => (EntityView)Node;

    internal static void Subscribe(UnitEvents events)
    {
        events.Route<HitSounds, EventChangesHealth>(e => e.Target, (component, e) => component.OnChangesHealth(e));
        events.Route<HitSounds, EventStunned>(e => e.Target, (component, _) => component.Play("hits/Stun"));
        events.Route<HitSounds, EventCharacterState>(e => e.Owner,
            (component, e) => component.OnCharacterState(e.IsDead, e.Type));
        events.Route<HitSounds, EventAbilityTriggered>(e => e.Owner,
            (component, e) => component.OnAbilityTriggered(e.Type));
        events.Route<HitSounds, EventOnRevive>(e => e.Owner, (component, _) => component.Play("match/Respawn"));
    }

    bool IsLocal(EntityRef entity) => GameManager.IsLocalPlayer(entity, true);

    void OnChangesHealth(in EventChangesHealth e)
    {
        if ((e.Flags & EffectFlags.Continuous) != 0 || (int)e.Amount == 0) return;
        if (!IsLocal(e.Target) && !IsLocal(e.Owner) || !View.Has<CharacterData>()) return;
        if (e.Amount > 0)
        {
            Play("hits/Heal");
            return;
        }
        bool isTaken = IsLocal(e.Target);
        ref readonly var unit = ref View.Get<CharacterData>();
        bool isHeavy = unit.IsCriticalHit || -e.Amount > unit.BaseStats.Health.MaxValue * (Fp)(double)HeavyHitShare;
        string clip = isHeavy ? "hits/PhysicalHeavy" : "hits/PhysicalLight";
        if (e.DamageType is DamageType.Magic or DamageType.PercentageMagic) clip = "hits/Magic";
        Play(clip, pitch: isTaken ? TakenHitPitch : 0, kind: isTaken ? SoundKind.Pain : SoundKind.Own);
    }

    void OnCharacterState(bool isUnitDead, UnitType type)
    {
        bool hasChanged = isDead.DetectChange(isUnitDead);
        if (!hasChanged || !isUnitDead) return;
        // The fall of another hero is news: fights don't lower it.
        if (type == UnitType.Hero)
            Play("match/HeroDeath", kind: IsLocal(View.Entity) ? SoundKind.Own : SoundKind.Screen);
        else if (type == UnitType.Minion) Play("match/MinionDeath");
    }

    void OnAbilityTriggered(AbilityType type)
    {
        if (type != AbilityType.Attack || !View.Has<TowerData>()) return;
        bool isAtLocalHero = View.Has<Abilities>() && IsLocal(View.Get<Abilities>().LockTarget);
        Play("match/TowerShot", isAtLocalHero ? 1 : OtherTargetVolume,
            kind: isAtLocalHero ? SoundKind.Pain : SoundKind.Around);
    }

    /// <summary>Plays sounds for states of the local hero that begin or end.</summary>
    protected override void OnUpdate(float time)
    {
        if (!View.Has<PlayerData>() || !IsLocal(View.Entity) || !View.Has<CharacterData>()) return;
        ref readonly var unit = ref View.Get<CharacterData>();
        bool isSlowedDown = unit.PlayerState == PlayerState.SlowDown;
        bool hasSlowChanged = isSlow.DetectChange(isSlowedDown);
        bool isShielded = unit.BaseStats.Shield.Value > 0;
        bool hasShieldChanged = hasShield.DetectChange(isShielded);
        if (unit.IsDead) return;
        if (hasSlowChanged && isSlowedDown) Play("hits/Slow");
        if (!hasShieldChanged) return;
        if (isShielded) Play("hits/Shield");
        else if (View.Frame!.Tick - unit.InjuredFrame <= ShieldBreakTicks) Play("hits/ShieldBreaks");
    }

    void Play(string clip, float volume = 1, float pitch = 0, SoundKind? kind = null)
    {
        if (View.LookAlpha <= 0 || !View.World.IsAudible(View.Ground)) return;
        var place = View.World.ToSoundPosition(View.Ground);
        pitch += pitches.Next();
        App.Sound.Play(clip, volume, place, pitch, kind ?? View.SoundKind);
    }
}
