/*
 * Ends the wind-up of a cast and spawns its skill objects. UpdateWarming counts the delay down,
 * lets TakePrototype choose what to spawn and Fire spread it by SpreadType, then moves the ability
 * to its cooldown state. Every spawn goes through TryInstantiateProjectile, which yields no entity
 * if the caster is dead or blocked. Release sets Target, FireDirection and AbilityPosition
 * beforehand, and they must keep their values until Fire has returned.
 */
using Velmora.Engine;

namespace Velmora.Sim;

// Warming state: after the wind-up, the ability fires its skill objects, and the cooldown begins.
public unsafe partial struct Ability
{
    public void UpdateWarming(Frame frame, EntityRef owner, ref Abilities abilities, bool isSkill, bool isRecovery)
    {
        // The check comes after the subtraction, so a delay of three ticks fires on the third
        // call, and a delay of zero on the first.
        DelayInstantiateProjectileTime -= frame.DeltaTime;
        if (DelayInstantiateProjectileTime > 0) return;

        ref var unit = ref frame.Get<CharacterData>(owner);
        var prototype = TakePrototype(frame, owner, ref abilities.Passive, isSkill, isRecovery);
        var item = Fire(frame, owner, prototype, !isSkill && !isRecovery);
        if (!DontWait) CurrentProjectile = item;
        var inventory = frame.Find<Inventory>(owner);
        if (isSkill && inventory != null) inventory->IsReleaseSkill = true;
        // Energy is spent even if the spawn was blocked. The cooldown, the events and the jump
        // below need a spawned object.
        unit.BaseStats.Energy.Value -= EnergyRequired;
        if (!item.IsNone)
        {
            if (UnControlled) unit.IsReleaseControl = true;
            if (CompositeAnimation.IsEnabled) frame.Events.CompositeAnimationDuration(owner, Type, CompositeLength);
            if (HasCompositeCooldown) OwesCooldown = true;
            else RestartCooldown(frame, owner, unit, isSkill);
            if (isRecovery) frame.Events.PlayCommonSfx(owner, CommonSfxType.Recovery);
            // This reads the remaining dash time, so it must run before MoveOnto, which overwrites
            // that time.
            if (IsJump) OnJumpEvent(frame, item);
        }
        if (Type.IsStrengthened) IsApplyStrengtheningAbility = true;
        State = AbilityState.Cooldown;
        Target = EntityRef.None;
        FireDirection = FpVec2.Zero;

        var originalAbility = abilities.GetAbility(frame, OriginalType);
        // StartDrift leaves the timer of such a dash alone, because the dash can only start once
        // there is an object to move to. CurrentProjectile must therefore be set first.
        if (Drift.IsMoveSkillEntityPosition)
            MoveOnto(frame, owner, originalAbility != null ? originalAbility->CurrentProjectile : CurrentProjectile);
        if (originalAbility != null) originalAbility->ReleaseSkill(frame, owner);

        var passive = frame.Find<PassiveAbility>(owner);
        if (passive != null) passive->OnAbilityFired(frame, Type, unit.Level);
    }

    /// <summary>
    /// Returns the prototype of the object to fire. Also charges the next basic attack after a skill, and uses up the
    /// charge: an object on the hero shows it.
    /// </summary>
    AssetRefEntityPrototype TakePrototype(Frame frame, EntityRef owner, ref PassiveData passive, bool isSkill,
        bool isRecovery)
    {
        var prototype = ProjectilePrototype;
        if (SameTeamProjectile is { IsEnabled: true, IsSameTeam: true })
        {
            prototype = SameTeamProjectile.SameTeamProjectilePrototype;
            // The flag holds for one cast only; AimShot hands it to the targeting code again for
            // the next one.
            SameTeamProjectile.IsSameTeam = false;
        }
        // Recovery leaves before the passive is looked at, so it neither charges the next attack
        // nor uses up a charge.
        if (isRecovery) return prototype;
        // While a charge is held, further skills add no second effect object, so one Destroy is
        // enough when an attack uses the charge.
        if (isSkill && !passive.IsEnabled && passive.PassiveEffectPrototype.Id != 0)
        {
            TryInstantiateProjectile(frame, owner, Target, FireDirection, AbilityPosition,
                passive.PassiveEffectPrototype, out passive.PassiveEffectProjectile, false);
            passive.IsEnabled = true;
        }
        else if (!isSkill && passive.IsEnabled && passive.ProjectilePrototype.Id != 0)
        {
            passive.IsEnabled = false;
            prototype = passive.ProjectilePrototype;
            frame.Destroy(passive.PassiveEffectProjectile);
        }
        return prototype;
    }

    /// <summary>Fires the skill objects and returns the last one.</summary>
    EntityRef Fire(Frame frame, EntityRef owner, AssetRefEntityPrototype prototype, bool isOrdinaryAttack)
    {
        // Stays None if nothing is spawned, which tells UpdateWarming to skip the cooldown.
        var lastItem = EntityRef.None;
        switch (SpreadType)
        {
            case SpreadType.None:
                TryInstantiateProjectile(frame, owner, Target, FireDirection, AbilityPosition, prototype, out lastItem,
                    isOrdinaryAttack);
                break;
            case SpreadType.Omni:
                // Divides the circle in whole degrees first, then converts to radians: 8 objects
                // fly at 0, 45, 90 and so on up to 315 degrees.
                for (int i = 0; i < ProjectileCount; i++)
                    lastItem = FireRotated(frame, owner, prototype, isOrdinaryAttack,
                        Fp.FromRaw(360 / ProjectileCount * FpMath.Deg2Rad.Raw * i));
                break;
            case SpreadType.Spread:
                // Spread is the angle between neighbours, not the whole fan. With 5 objects and a
                // Spread of 10, they fly at 0, 10, -10, 20 and -20 degrees, and the one at -20 is
                // returned.
                Fp step = Spread * FpMath.Deg2Rad;
                lastItem = FireRotated(frame, owner, prototype, isOrdinaryAttack, 0);
                for (int i = 1; i <= ProjectileCount / 2; i++)
                {
                    FireRotated(frame, owner, prototype, isOrdinaryAttack, step * i);
                    lastItem = FireRotated(frame, owner, prototype, isOrdinaryAttack, step * -i);
                }
                break;
        }
        return lastItem;
    }

    /// <summary>
    /// Takes the angle in radians and returns None if the spawn was blocked. Rotated objects get a
    /// zero skill position, unlike a single shot.
    /// </summary>
    EntityRef FireRotated(Frame frame, EntityRef owner, AssetRefEntityPrototype prototype, bool isOrdinaryAttack,
        Fp angle)
    {
        TryInstantiateProjectile(frame, owner, Target, FireDirection.Rotate(angle), FpVec2.Zero, prototype,
            out var item, isOrdinaryAttack);
        return item;
    }

    /// <summary>Spawns a skill object, unless a control state prevents the caster from doing so.</summary>
    public void TryInstantiateProjectile(Frame frame, EntityRef owner, EntityRef target, in FpVec2 direction,
        in FpVec2 skillPosition, AssetRefEntityPrototype prototype, out EntityRef item, bool isOrdinaryAttack)
    {
        item = EntityRef.None;
        ref var unit = ref frame.Get<CharacterData>(owner);
        bool isSkill = !isOrdinaryAttack && Type != AbilityType.None;   // the recovery ability isn't a skill
        // Death blocks every spawn. A control state blocks it only if neither UnControlled nor
        // IsExemptionControl is set.
        if (unit.IsDead || !UnControlled && IsCastBlocked(unit, isSkill) && !IsExemptionControl) return;

        item = frame.Create(prototype);
        frame.Events.ProjectileDirection(item, direction);
        new SkillObject
        {
            // A SpecialPassiveEffect of 0 means no change, so it becomes a factor of 1. The levels
            // are -1 for types without levels, such as basic attacks.
            Target = target,
            Owner = owner,
            IsOrdinaryAttack = isOrdinaryAttack,
            EquipmentEffectBonus = SpecialPassiveEffect == 0 ? 1 : SpecialPassiveEffect,
            Direction = direction,
            SkillPosition = skillPosition,
            IsFixedPosition = IsFixedPosition,
            IsValidForTower = IsValidForTower,
            ItemLevel = unit.InputInfo.LevelOf(Type),
            AscriptionAbilityLevel = unit.InputInfo.LevelOf(AscriptionAbilityType),
            HasFeedback = true,
        }.SetUp(frame, item);
    }
}
