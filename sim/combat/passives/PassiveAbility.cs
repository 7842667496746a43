/*
 * Dispatches on Passive.Field to the one passive that the hero has. PassiveSystem calls Init once,
 * and then Update. OnAbilityFired changes counters, flags and objects of some passives between
 * updates, and their Update reacts to the counters and flags. Update lets the passive read the
 * hits in CauseDamages and SufferDamage first, and discards them afterwards. The static methods at
 * the end spawn objects and test targets for the passives.
 */
using Velmora.Engine;

namespace Velmora.Sim;

// Runs a hero's passive. The rules of each type of passive are in a separate file.
public unsafe partial struct PassiveAbility
{
    public void Init(Frame frame, EntityRef owner)
    {
        // Set before the check, so Init isn't repeated for an owner without CharacterData.
        // TidePower starts with a full cooldown to wait for, not with a ready attack.
        Initialized = true;
        if (frame.Has<CharacterData>(owner) && Passive.Field == PassiveAbilityData.TIDEPOWER)
            Passive.TidePower.Time = Passive.TidePower.Cooldown;
    }

    public void Update(Frame frame, EntityRef owner)
    {
        var unit = frame.Find<CharacterData>(owner);
        if (unit == null) return;
        // Burning goes on handling hits after death, and Desolation has to reach the switch to
        // have its marks removed there.
        bool outlastsDeath = Passive.Field is PassiveAbilityData.BURNING or PassiveAbilityData.BODYOFHOLYLIGHT
            or PassiveAbilityData.DESOLATION;
        // This also keeps the recorded hits until the hero respawns.
        if (unit->IsDead && !outlastsDeath) return;
        switch (Passive.Field)
        {
            case PassiveAbilityData.REACTIVEARMOR: Passive.ReactiveArmor.Update(frame, ref *unit); break;
            case PassiveAbilityData.SHOOTERTALENT: Passive.ShooterTalent.Update(ref *unit); break;
            case PassiveAbilityData.MOONBLESS: Passive.MoonBless.Update(frame, owner); break;
            case PassiveAbilityData.FIREPOUREDOUT: Passive.FirePouredOut.Update(frame, owner, ref *unit); break;
            case PassiveAbilityData.GROW: Passive.Grow.Update(frame, owner, ref *unit); break;
            case PassiveAbilityData.TIDEPOWER: Passive.TidePower.Update(frame, owner); break;
            case PassiveAbilityData.DOUBLESTRIKE: Passive.DoubleStrike.Update(frame, owner); break;
            case PassiveAbilityData.BURNING: Passive.Burning.Update(frame, owner, this); break;
            case PassiveAbilityData.SHADOWPOWER: Passive.ShadowPower.Update(frame, owner, ref *unit, this); break;
            case PassiveAbilityData.WINDWARD: Passive.Windward.Update(frame, owner, ref *unit); break;
            case PassiveAbilityData.FANTASYWING: Passive.FantasyWing.Update(ref *unit); break;
            case PassiveAbilityData.INVIOLABILITY: Passive.Inviolability.Update(frame, owner, this); break;
            case PassiveAbilityData.POLARICE: Passive.PolarIce.Update(frame, owner); break;
            case PassiveAbilityData.BODYOFHOLYLIGHT: Passive.BodyOfHolyLight.Update(ref *unit); break;
            // Runs on each update while the hero is dead, but after the first one the map is empty
            // and nothing is left to destroy. The return skips the clean-up below, so recorded
            // hits stay.
            case PassiveAbilityData.DESOLATION when unit->IsDead: DesolationPassive.ClearMarks(frame, this); return;
            case PassiveAbilityData.DESOLATION: Passive.Desolation.Update(frame, owner, *unit, this); break;
        }
        // Has to follow the switch: Burning, ShadowPower and Desolation read CauseDamages, and
        // Inviolability reads SufferDamage. Without the clean-up, the next update would handle the
        // same hits again.
        SufferDamage.IsEnabled = false;
        frame.Open(CauseDamages).Clear();
        var recentTargets = frame.Open(InviolabilityTargetInfos);
        // If 3 seconds are 180 ticks, then at tick 1000 an entry from tick 820 stays and one from
        // tick 819 goes.
        Fp minTick = frame.Tick - frame.TicksOf(3);
        // Runs backwards, because RemoveAt moves the later entries down and a forward loop would
        // skip one.
        for (int i = recentTargets.Count - 1; i >= 0; i--)
            if (recentTargets[i].FrameNumber < minTick) recentTargets.RemoveAt(i);
    }

    /// <summary>Called when an ability of the hero has fired.</summary>
    public void OnAbilityFired(Frame frame, AbilityType type, int level)
    {
        // Pairs that aren't listed do nothing. The attack counters and the Windward request wait
        // for the next Update, while the two strengthened attacks take effect at once.
        switch (type, Passive.Field)
        {
            case (AbilityType.Attack, PassiveAbilityData.FIREPOUREDOUT):
                Passive.FirePouredOut.AttackNumber += 1;
                break;
            case (AbilityType.Attack, PassiveAbilityData.DOUBLESTRIKE):
                Passive.DoubleStrike.AttackNumber += 1;
                break;
            case (AbilityType.Attack_Strengthen, PassiveAbilityData.TIDEPOWER):
                Passive.TidePower.Discharge(frame, level);
                break;
            case (AbilityType.Attack_Strengthen, PassiveAbilityData.DOUBLESTRIKE):
                // DoubleStrikePassive.Update spawned this object after the third attack; it ends
                // when the strengthened attack is used.
                frame.Destroy(Passive.DoubleStrike.Projectile);
                break;
            case (AbilityType.Skill_3, PassiveAbilityData.WINDWARD):
                Passive.Windward.IsRefreshImmediately = true;
                break;
        }
    }

    /// <summary>Spawns an object of the passive at its target.</summary>
    public static EntityRef TryInstantiateProjectile(Frame frame, EntityRef owner, EntityRef target,
        AssetRefEntityPrototype prototype) =>
        new SkillObject { Target = target, Owner = owner, IsPassiveSkill = true }.SpawnAtTarget(frame, prototype);

    /// <summary>Sets the damage of a skill object, if it does any.</summary>
    public static void SetEntityDamage(Frame frame, EntityRef item, Fp damage)
    {
        var data = frame.Find<ItemData>(item);
        if (data != null) data->SetDamage(frame, damage);
    }

    /// <summary>
    /// Whether a unit has another hero of its own team in range. Passives call this method for enemies. The other hero
    /// is then an enemy, too.
    /// </summary>
    public static bool IsExistEnemyHero(Frame frame, EntityRef unit, Fp range)
    {
        // The team is that of the unit passed in, which must have CharacterData. SameTeam
        // therefore finds the enemy's own team mates when DesolationPassive.IsAlone asks about an
        // enemy.
        int team = frame.Get<CharacterData>(unit).TeamID;
        // If the search returned the unit itself and it were counted, no hero would ever be alone.
        foreach (ref readonly var hit in Ability.FindAround(frame, unit, range))
            if (hit.Entity != unit && IsHero(frame, hit.Entity, team, BehaviorConditions.SameTeam)) return true;
        return false;
    }

    /// <summary>Whether a unit is a hero that can be a target.</summary>
    internal static bool IsHero(Frame frame, EntityRef other, int team, BehaviorConditions conditions) =>
        Ability.ValidateTarget(frame, team, conditions, other) && frame.Get<CharacterData>(other).Type == UnitType.Hero;
}
