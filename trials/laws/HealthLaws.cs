using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

static unsafe class HealthLaws
{
    public static readonly Law[] All =
    [
        new("invincible heroes don't lose health", static cat =>
            cat.Lives && cat.IsAsLarge && cat.Lost > 0
            && (cat.Was.IsInvincible && cat.Now.IsInvincible || cat.Was.PlayerState == PlayerState.Invincible && cat.Now.PlayerState == PlayerState.Invincible)
                ? $"lost {cat.Lost.ToDouble():0}" : null),

        new("a ready cape prevents death", static cat =>
            cat.Was.IsImmuneFatalHurt && cat.Falls
                ? "the cape was " + (cat.Now.IsImmuneFatalHurt ? "not used" : "used up in the same tick") : null),

        new("a cape is only used up by a lethal hit", static cat =>
            cat.Lives && cat.Was.IsImmuneFatalHurt && !cat.Now.IsImmuneFatalHurt && cat.Wears(EquipSkillName.DarkCurtain) && !cat.IsLesson
            && cat.Witness.Otherwise(cat.Entity, frame => frame.Get<CharacterData>(cat.Entity).IsImmuneFatalHurt = false) is { IsDead: false } other
                ? $"without the cape the hero would have {other.BaseStats.Health.Value.ToDouble():0} health left" : null),

        new("heroes take no damage from their own team", static cat =>
        {
            foreach (var number in cat.Witness.Numbers)
                if (number.Target == cat.Entity && number.Amount < 0 && number.Owner != cat.Entity && cat.Frame.Has<CharacterData>(number.Owner)
                    && cat.Frame.Get<CharacterData>(number.Owner).TeamID == cat.Now.TeamID)
                    return $"an ally deals {-number.Amount.ToDouble():0} damage";
            return null;
        }),

        new("the numbers above a hero match the change of its health", static cat =>
            cat.Lives && cat.IsAsLarge && cat.Command is not PracticeSettingCommand && !HasShield(cat) && FpMath.Abs(Shown(cat) + cat.Lost) > 20
                ? $"they add up to {Shown(cat).ToDouble():0}, but the change is {-cat.Lost.ToDouble():0}" : null),

        new("a shield that starts, is renewed or ends doesn't change other shields", static cat =>
            cat.Lives && ShieldsLeft(cat) is var left && left > cat.Now.BaseStats.Shield.Value + 1
                ? $"all shields should have {left.ToDouble():0} left, but have {cat.Now.BaseStats.Shield.Value.ToDouble():0}" : null),

        // Percentage damage, such as that of the enemy's fountain, ignores shields. WINDWARD can restore a shield in the same tick.
        new("a hero with a shield loses no health", static cat =>
            cat.Lives && cat.IsAsLarge && cat.Was.BaseStats.Shield.Value > 0 && cat.Now.BaseStats.Shield.Value > 0 && cat.Lost > 1
                && !cat.Witness.Numbers.Exists(number => number.Target == cat.Entity && number.Amount < 0 && number.DamageType == DamageType.Percentage)
                && !IsOfTheWind(cat) && !HasNewShield(cat)
                ? $"lost {cat.Lost.ToDouble():0}, although a shield of {cat.Now.BaseStats.Shield.Value.ToDouble():0} is left" : null),

        new("without active effects, a hero has the stats of its level and equipment", static cat =>
            (cat.Frame.Tick + cat.Slot) % MatchPlan.TickRate == 0 && (cat.Player ?? cat.Frame.GetPlayerData(cat.Slot)) == cat.Player
                ? cat.Witness.Twin.Difference(cat) : null),

        // A sold cape still prevents one death, even if it only became ready in the tick of the sale.
        new("the effects of equipment end when it is sold", static cat =>
            cat.Now.IsImmuneFatalHurt && !cat.Was.IsImmuneFatalHurt && !cat.Wears(EquipSkillName.DarkCurtain)
                && cat.Command is not ShopCommand { SellEquipment: true } ? "would survive a lethal hit without a cape"
            : cat.Now.BaseStats.MagicShield.Value > 0 && !cat.Wears(EquipSkillName.DenseFog) ? "has a magic shield without its equipment" : null),

        new("effects from allies and neutral creatures last for their full time", static cat =>
        {
            var gifts = cat.Notes<Dictionary<EntityRef, Fp>>();
            Fp lost = 0;
            foreach (var (item, left) in gifts)
                if (cat.Lives && !cat.Frame.Exists(item)) lost = FpMath.Max(lost, left);
            gifts.Clear();
            foreach (var item in cat.Frame.With<ItemData>())
            {
                ref var gift = ref cat.Frame.Get<ItemData>(item);
                if (gift.Target != cat.Entity || gift.Owner == cat.Entity || gift.TeamID == Globals.FoesOf(cat.Now.TeamID)) continue;
                if (gift.Life(cat.Frame) is var life && life < Fp.Max) gifts[item] = life;
            }
            return lost > (Fp)0.1 ? $"an effect ended {lost.ToDouble():0.0} s too early" : null;
        }),

        new("a mark lasts for the full time of the last hit that renewed it", static cat =>
        {
            var marks = cat.Witness.WasLent.FindAll(loan => loan.IsMark && loan.To == cat.Entity);
            foreach (var mark in marks)
                if (cat.Lives && mark.Left > (Fp)0.1 && !Has(cat, mark.Effect.Mark.MarkType)
                    && marks.Exists(other => other.Effect.Mark.MarkType == mark.Effect.Mark.MarkType && other.Left <= (Fp)0.04))
                    return $"it had {mark.Left.ToDouble():0.0} s left, but ended with an older one";
            return null;
        }),

        new("dead heroes neither lose nor gain health", static cat => cat.StaysDead && cat.IsAsLarge && FpMath.Abs(cat.Lost) > 1
            ? $"it changed by {-cat.Lost.ToDouble():0}" : null),

        new("health, energy, shields, gold and speed stay within their limits", static cat =>
        {
            ref readonly var stats = ref cat.Now.BaseStats;
            return stats.Health.Value > stats.Health.MaxValue ? $"{stats.Health.Value.ToDouble():0} health of {stats.Health.MaxValue.ToDouble():0}"
                : stats.Energy.Value < 0 || stats.Energy.Value > stats.Energy.MaxValue ? $"{stats.Energy.Value.ToDouble():0} energy"
                : stats.Shield.Value < 0 || stats.Shield.Value > stats.Shield.MaxValue ? $"a shield of {stats.Shield.Value.ToDouble():0}"
                : cat.Now.Coins < 0 ? $"{cat.Now.Coins.ToDouble():0} gold"
                : cat.Lives && (stats.Speed.ModifiedValue < cat.Now.MinSpeed || stats.Speed.ModifiedValue > 10)
                    ? $"a speed of {stats.Speed.ModifiedValue.ToDouble():0.0}"
                : stats.Toughness.ModifiedValue > 1 ? $"a toughness of {stats.Toughness.ModifiedValue.ToDouble():0.0}" : null;
        }),
    ];

    static bool IsOfTheWind(Cat cat) =>
        cat.Frame.Find<PassiveAbility>(cat.Entity) is var passive && passive != null && passive->Passive.Field == PassiveAbilityData.WINDWARD;

    /// <summary>Whether the hero got another shield in this tick. A hit may have used up the old one before that.</summary>
    static bool HasNewShield(Cat cat) => cat.Witness.Lent.Exists(loan =>
        loan.To == cat.Entity && loan.IsShield && !cat.Witness.WasLent.Exists(was => was.Item == loan.Item));

    /// <summary>Whether the hero has a shield, or had one within the tick.</summary>
    static bool HasShield(Cat cat) =>
        cat.Was.BaseStats.Shield.Value + cat.Was.BaseStats.MagicShield.Value + cat.Now.BaseStats.Shield.Value + cat.Now.BaseStats.MagicShield.Value > 0
        || cat.Witness.Lent.Exists(loan => loan.To == cat.Entity && loan.IsShield);

    /// <summary>Returns what is left of the shields that skill objects have granted the hero.</summary>
    static Fp ShieldsLeft(Cat cat)
    {
        Fp sum = 0;
        foreach (var loan in cat.Witness.Lent)
            if (loan.To == cat.Entity && loan.IsShield) sum += loan.Effect.Stats.Accumulated;
        return sum;
    }

    /// <summary>Returns the sum of the numbers shown above the hero.</summary>
    static Fp Shown(Cat cat)
    {
        Fp sum = 0;
        foreach (var number in cat.Witness.Numbers)
            if (number.Target == cat.Entity) sum += number.Amount;
        return sum;
    }

    static bool Has(Cat cat, MarkType type)
    {
        foreach (ref var mark in cat.Frame.Open(cat.Now.MarkInfos))
            if (mark.MarkType == type) return true;
        return false;
    }
}
