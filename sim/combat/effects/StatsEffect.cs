using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Changes one stat of the unit it reaches; damage and healing are changes of health.</summary>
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
            // Until the next update everybody who is reached in the same tick gets his share.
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
    /// What one target makes of the hit, his shield or a blow turned into healing, must not change the next one's.
    /// So the rules of damage work on a copy, and only what the effect keeps count of comes back.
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
