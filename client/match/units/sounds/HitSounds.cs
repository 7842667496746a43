using Velmora.Screen.Sound;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Plays the sounds of hits by and on the local hero, and those of fights nearby.</summary>
public sealed unsafe class HitSounds : Component
{
    const float Heavy = .08f;

    /// <summary>
    /// Pitch of hits on the local hero, in octaves. It tells players whether they are hit or hit somebody else.
    /// </summary>
    const float Taken = -.4f;

    /// <summary>Volume of a tower's shots at other targets. Towers shoot all the time.</summary>
    const float Elsewhere = .5f;

    /// <summary>
    /// If a shield ends within this many ticks of a hit, the hit has broken it. Otherwise its time was over.
    /// </summary>
    const int Broken = 6;
    readonly Pitches pitches = new();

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
        if ((e.Flags & EffectFlags.Continuous) != 0 || (int)e.Amount == 0 || !IsLocal(e.Target) && !IsLocal(e.Owner)
            || !View.Has<CharacterData>()) return;
        if (e.Amount > 0)
        {
            Play("hits/Heal");
            return;
        }
        bool isTaken = IsLocal(e.Target);
        ref readonly var unit = ref View.Get<CharacterData>();
        bool isHeavy = unit.IsCriticalHit || -e.Amount > unit.BaseStats.Health.MaxValue * (Fp)(double)Heavy;
        Play(e.DamageType is DamageType.Magic or DamageType.PercentageMagic
            ? "hits/Magic" : isHeavy ? "hits/PhysicalHeavy" : "hits/PhysicalLight",
            pitch: isTaken ? Taken : 0, kind: isTaken ? SoundKind.Pain : SoundKind.Own);
    }

    void OnCharacterState(bool dead, UnitType type)
    {
        if (isDead.DetectChange(dead) && dead && type is UnitType.Hero or UnitType.Minion)
            Play(type == UnitType.Hero ? "match/HeroDeath" : "match/MinionDeath");
    }

    void OnAbilityTriggered(AbilityType type)
    {
        if (type != AbilityType.Attack || !View.Has<TowerData>()) return;
        bool isAtMe = View.Has<Abilities>() && IsLocal(View.Get<Abilities>().LockTarget);
        Play("match/TowerShot", isAtMe ? 1 : Elsewhere, kind: isAtMe ? SoundKind.Pain : SoundKind.Around);
    }

    /// <summary>Plays sounds for states of the local hero that begin or end.</summary>
    protected override void OnUpdate(float time)
    {
        if (!View.Has<PlayerData>() || !IsLocal(View.Entity) || !View.Has<CharacterData>()) return;
        ref readonly var unit = ref View.Get<CharacterData>();
        bool slow = unit.PlayerState == PlayerState.SlowDown, shield = unit.BaseStats.Shield.Value > 0;
        if (isSlow.DetectChange(slow) && slow && !unit.IsDead) Play("hits/Slow");
        if (!hasShield.DetectChange(shield) || unit.IsDead) return;
        if (shield) Play("hits/Shield");
        else if (View.Frame!.Tick - unit.InjuredFrame <= Broken) Play("hits/ShieldBreaks");
    }

    void Play(string clip, float volume = 1, float pitch = 0, SoundKind? kind = null)
    {
        if (View.LookAlpha > 0 && View.World.IsAudible(View.Ground))
            App.Sound.Play(clip, volume, View.World.ToSoundPosition(View.Ground), pitch + pitches.Next(),
                kind ?? View.SoundKind);
    }
}
