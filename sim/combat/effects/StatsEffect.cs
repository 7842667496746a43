using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Changes one stat of the unit hit. Damage and healing are changes of Health.</summary>
public unsafe partial struct StatsEffect
{
    const EffectFlags Repeats = EffectFlags.Continuous | EffectFlags.MultipleShots | EffectFlags.Second;

    public void Update(Frame frame)
    {
        if ((Flags & EffectFlags.Second) != 0 && Timed > 0) Timed -= frame.DeltaTime;
    }

    public void Apply(Frame frame, EntityRef target, EntityRef owner, in ItemData item)
    {
        if (Applied && (Flags & Repeats) == 0) return;
        if ((Flags & EffectFlags.Second) != 0)
        {
            // Timed equals Time until the next update, so all units hit in the same tick are affected.
            if (Timed > 0 && Timed != Time) return;
            Timed = Time;
        }
        Applied = true;

        var unit = frame.Find<CharacterData>(target);
        if (unit == null) return;
        Change(frame, target, owner, item, false);

        bool isHurt = unit->BaseStats.Health.Value < unit->BaseStats.Health.MaxValue;
        if (isHurt && frame.Global.Status != GamePlayStatus.Finished)
            new SkillObject { Target = target, Owner = owner }.Spawn(frame, RecoveryEffect);
    }

    public void DeApply(Frame frame, EntityRef target)
    {
        if ((Flags & EffectFlags.Restore) != 0 && frame.Has<CharacterData>(target))
            Change(frame, target, EntityRef.None, default, true);
    }

    /// <summary>
    /// Applies a copy of the effect, because the rules can change it for each target, for example from damage into
    /// healing. Only the values that the effect must remember are copied back.
    /// </summary>
    void Change(Frame frame, EntityRef target, EntityRef owner, in ItemData item, bool revert)
    {
        var hit = this;
        frame.Get<CharacterData>(target).ApplyStatsEffect(frame, target, owner, ref hit, item, revert);
        Accumulated = hit.Accumulated;
        HasRefreshAttackSpeed = hit.HasRefreshAttackSpeed;
        if (Type == StatsType.Speed) Value = hit.Value;
    }
}
