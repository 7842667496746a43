/*
 * Lists rules that a hero's health, shields, marks and stats must keep in a running match. Each
 * law pairs a name with a function that returns null while the rule holds, or a text that says how
 * it was broken. Most functions compare the hero before and after the tick, and consult the
 * observer's lists of health changes and attached effects. The helpers at the end add up or search
 * those lists. Only the law about effects from allies and neutral creatures keeps notes of its own
 * from one call to the next.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>
/// Laws about the health, the shields and the stats of heroes. The "cape" is the equipment with the skill DarkCurtain,
/// which prevents one death.
/// </summary>
static unsafe class HealthLaws
{
    /// <summary>
    /// Many laws first require that the hero stays alive and keeps its maximum health, because
    /// death, return or a new maximum moves health for other reasons. The conditions run from left
    /// to right, so the law about lethal hits replays the tick without the cape only once all else
    /// fits; a hero who survives that replay shows that the cape was wasted. The comparison with a
    /// fresh hero runs once in TickRate ticks, shifted by slot so that heroes take turns: at a rate
    /// of 30, slot 2 would be due in ticks 28 and 58.
    /// </summary>
    public static readonly Law[] All =
    [
        new("invincible heroes don't lose health", static tracked =>
            tracked.StaysAlive && tracked.KeepsMaxHealth && tracked.LostHealth > 0
            && (tracked.PreviousData.IsInvincible && tracked.Data.IsInvincible
                || tracked.PreviousData.PlayerState == PlayerState.Invincible
                    && tracked.Data.PlayerState == PlayerState.Invincible)
                ? $"lost {tracked.LostHealth.ToDouble():0}" : null),

        new("a ready cape prevents death", static tracked =>
            tracked.PreviousData.IsImmuneFatalHurt && tracked.HasJustDied
                ? "the cape was " + (tracked.Data.IsImmuneFatalHurt ? "not used" : "used up in the same tick") : null),

        new("a cape is only used up by a lethal hit", static tracked =>
            tracked.StaysAlive && tracked.PreviousData.IsImmuneFatalHurt && !tracked.Data.IsImmuneFatalHurt
                && tracked.HasEquipmentSkill(EquipSkillName.DarkCurtain)
                && !tracked.IsTutorial
            && tracked.Observer.ReplayWithChange(tracked.Entity,
                frame => frame.Get<CharacterData>(tracked.Entity).IsImmuneFatalHurt = false) is { IsDead: false } other
                ? $"without the cape the hero would have {other.BaseStats.Health.Value.ToDouble():0} health left"
                : null),

        new("heroes take no damage from their own team", static tracked =>
        {
            // Negative amounts are damage. What a hero does to itself is allowed, and the owner
            // must still have CharacterData before its team can be read.
            foreach (var number in tracked.Observer.HealthChanges)
                if (number.Target == tracked.Entity && number.Amount < 0 && number.Owner != tracked.Entity
                    && tracked.Frame.Has<CharacterData>(number.Owner)
                    && tracked.Frame.Get<CharacterData>(number.Owner).TeamID == tracked.Data.TeamID)
                    return $"an ally deals {-number.Amount.ToDouble():0} damage";
            return null;
        }),

        new("the numbers above a hero match the change of its health", static tracked =>
            tracked.StaysAlive && tracked.KeepsMaxHealth && tracked.Command is not PracticeSettingCommand
                && !HasShield(tracked)
                && FpMath.Abs(GetShownHealth(tracked) + tracked.LostHealth) > 20
                ? $"they add up to {GetShownHealth(tracked).ToDouble():0}, but the change is "
                    + $"{-tracked.LostHealth.ToDouble():0}"
                : null),

        new("a shield that starts, is renewed or ends doesn't change other shields", static tracked =>
            tracked.StaysAlive && SumShields(tracked) is var sum && sum > tracked.Data.BaseStats.Shield.Value + 1
                ? $"all shields should have {sum.ToDouble():0} left, "
                    + $"but have {tracked.Data.BaseStats.Shield.Value.ToDouble():0}" : null),

        // Percentage damage, such as that of the enemy's fountain, ignores shields. WINDWARD can restore a shield in
        // the same tick.
        new("a hero with a shield loses no health", static tracked =>
            tracked.StaysAlive && tracked.KeepsMaxHealth && tracked.PreviousData.BaseStats.Shield.Value > 0
                && tracked.Data.BaseStats.Shield.Value > 0 && tracked.LostHealth > 1
                && !tracked.Observer.HealthChanges.Exists(number => number.Target == tracked.Entity && number.Amount < 0
                    && number.DamageType == DamageType.Percentage)
                && !HasWindPassive(tracked) && !HasNewShield(tracked)
                ? $"lost {tracked.LostHealth.ToDouble():0}, although a shield of "
                    + $"{tracked.Data.BaseStats.Shield.Value.ToDouble():0} is left" : null),

        new("without active effects, a hero has the stats of its level and equipment", static tracked =>
            (tracked.Frame.Tick + tracked.Slot) % MatchPlan.TickRate == 0
                && (tracked.Player ?? tracked.Frame.GetPlayerData(tracked.Slot)) == tracked.Player
                ? tracked.Observer.FreshHeroComparison.FindDifference(tracked) : null),

        // If the player sells the cape, it prevents one more death, even if it only became ready in the tick of the
        // sale.
        new("the effects of equipment end when it is sold", static tracked =>
            tracked.Data.IsImmuneFatalHurt && !tracked.PreviousData.IsImmuneFatalHurt
                && !tracked.HasEquipmentSkill(EquipSkillName.DarkCurtain)
                && tracked.Command is not ShopCommand { SellEquipment: true }
                ? "would survive a lethal hit without a cape"
            : tracked.Data.BaseStats.MagicShield.Value > 0 && !tracked.HasEquipmentSkill(EquipSkillName.DenseFog)
                ? "has a magic shield without its equipment" : null),

        new("effects from allies and neutral creatures last for their full time", static tracked =>
        {
            // Holds the effects seen in the previous call, with the time that each had left then.
            var effects = tracked.GetNotes<Dictionary<EntityRef, Fp>>();
            Fp missingTime = 0;
            // An effect whose entity is gone has ended, and its noted time is what it missed. The
            // longest one counts. If the hero has died or returned, nothing is counted, but the
            // notes are still renewed below.
            foreach (var (item, remainingTime) in effects)
                if (tracked.StaysAlive && !tracked.Frame.Exists(item))
                    missingTime = FpMath.Max(missingTime, remainingTime);
            // Starting afresh means that an ended effect is reported once at most.
            effects.Clear();
            foreach (var item in tracked.Frame.With<ItemData>())
            {
                ref var effect = ref tracked.Frame.Get<ItemData>(item);
                // Skips the hero's own effects and those of the opposing team, which leaves allies
                // and neutral creatures.
                if (effect.Target != tracked.Entity || effect.Owner == tracked.Entity
                    || effect.TeamID == Globals.GetOpposingTeam(tracked.Data.TeamID)) continue;
                // A lifetime of Fp.Max has no end that could come too early, so it isn't noted.
                if (effect.GetLifetime(tracked.Frame) is var lifetime && lifetime < Fp.Max) effects[item] = lifetime;
            }
            // An effect that runs out normally still had a little time in the last note. With 0.03
            // s left it passes; with 1.5 s left it is reported.
            return missingTime > (Fp)0.1 ? $"an effect ended {missingTime.ToDouble():0.0} s too early" : null;
        }),

        new("a mark lasts for the full time of the last hit that renewed it", static tracked =>
        {
            // Taken from before the tick, while HasMark looks at the hero after it.
            var marks = tracked.Observer.PreviousAttachedEffects.FindAll(effect =>
                effect.IsMark && effect.Target == tracked.Entity);
            // Looks for a mark with time left that vanished just as another of its type ran out.
            // With marks of 2.0 s and 0.03 s, and none on the hero afterwards, it reports 2.0 s.
            // Without such an expiring mark the loss is ignored, since something else must have
            // removed it. The two time limits keep a mark from matching itself.
            foreach (var mark in marks)
                if (tracked.StaysAlive && mark.RemainingTime > (Fp)0.1 && !HasMark(tracked, mark.Effect.Mark.MarkType)
                    && marks.Exists(other => other.Effect.Mark.MarkType == mark.Effect.Mark.MarkType
                        && other.RemainingTime <= (Fp)0.04))
                    return $"it had {mark.RemainingTime.ToDouble():0.0} s left, but ended with an older one";
            return null;
        }),

        new("dead heroes neither lose nor gain health",
            static tracked => tracked.StaysDead && tracked.KeepsMaxHealth && FpMath.Abs(tracked.LostHealth) > 1
            ? $"it changed by {-tracked.LostHealth.ToDouble():0}" : null),

        new("health, energy, shields, gold and speed stay within their limits", static tracked =>
        {
            // The checks stop at the first broken limit, so one call reports one problem.
            ref readonly var stats = ref tracked.Data.BaseStats;
            Fp speed = stats.Speed.ModifiedValue;
            if (stats.Health.Value > stats.Health.MaxValue)
                return $"{stats.Health.Value.ToDouble():0} health of {stats.Health.MaxValue.ToDouble():0}";
            if (stats.Energy.Value < 0 || stats.Energy.Value > stats.Energy.MaxValue)
                return $"{stats.Energy.Value.ToDouble():0} energy";
            if (stats.Shield.Value < 0 || stats.Shield.Value > stats.Shield.MaxValue)
                return $"a shield of {stats.Shield.Value.ToDouble():0}";
            if (tracked.Data.Coins < 0) return $"{tracked.Data.Coins.ToDouble():0} gold";
            // Speed is checked only if the hero was alive both before and after the tick, unlike
            // the other limits here.
            if (tracked.StaysAlive && (speed < tracked.Data.MinSpeed || speed > 10))
                return $"a speed of {speed.ToDouble():0.0}";
            if (stats.Toughness.ModifiedValue > 1)
                return $"a toughness of {stats.Toughness.ModifiedValue.ToDouble():0.0}";
            return null;
        }),
    ];

    /// <summary>
    /// Find gives a null pointer for a hero without a passive, so that is tested before the pointer
    /// is followed.
    /// </summary>
    static bool HasWindPassive(TrackedHero tracked) =>
        tracked.Frame.Find<PassiveAbility>(tracked.Entity) is var passive && passive != null
            && passive->Passive.Field == PassiveAbilityData.WINDWARD;

    /// <summary>
    /// Whether the hero got another shield in this tick. An earlier hit in the same tick may have used up the old
    /// shield.
    /// </summary>
    static bool HasNewShield(TrackedHero tracked) => tracked.Observer.AttachedEffects.Exists(effect =>
        effect.Target == tracked.Entity && effect.IsShield
            && !tracked.Observer.PreviousAttachedEffects.Exists(previousEffect => previousEffect.Item == effect.Item));

    /// <summary>Whether the hero has a shield, or had one within the tick.</summary>
    static bool HasShield(TrackedHero tracked) =>
        tracked.PreviousData.BaseStats.Shield.Value + tracked.PreviousData.BaseStats.MagicShield.Value
            + tracked.Data.BaseStats.Shield.Value
            + tracked.Data.BaseStats.MagicShield.Value > 0
        || tracked.Observer.AttachedEffects.Exists(effect => effect.Target == tracked.Entity && effect.IsShield);

    /// <summary>Returns what is left of the shields that skill objects have granted the hero.</summary>
    static Fp SumShields(TrackedHero tracked)
    {
        // The law allows a difference of 1 and looks in one direction only: effects of 300 and 200
        // with a shield of 450 are reported, but a shield above 500 is not.
        Fp sum = 0;
        foreach (var effect in tracked.Observer.AttachedEffects)
            if (effect.Target == tracked.Entity && effect.IsShield) sum += effect.Effect.Stats.Accumulated;
        return sum;
    }

    /// <summary>Returns the sum of the numbers shown above the hero.</summary>
    static Fp GetShownHealth(TrackedHero tracked)
    {
        // Healing counts as positive and damage as negative, so adding the lost health should give
        // about 0: numbers of -150 and +30 match a loss of 120. The law tolerates a gap of up to
        // 20.
        Fp sum = 0;
        foreach (var number in tracked.Observer.HealthChanges)
            if (number.Target == tracked.Entity) sum += number.Amount;
        return sum;
    }

    static bool HasMark(TrackedHero tracked, MarkType type)
    {
        // Reads the hero's own list of marks, not the observer's attached effects, so a mark
        // counts as present whichever effect put it there.
        foreach (ref var mark in tracked.Frame.Open(tracked.Data.MarkInfos))
            if (mark.MarkType == type) return true;
        return false;
    }
}
