using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

static unsafe class HealthLaws
{
    public static readonly Law[] All =
    [
        new("nobody who is invincible loses health", static cat =>
            cat.Lives && cat.IsAsLarge && cat.Lost > 0
            && (cat.Was.IsInvincible && cat.Now.IsInvincible || cat.Was.PlayerState == PlayerState.Invincible && cat.Now.PlayerState == PlayerState.Invincible)
                ? $"he has lost {cat.Lost.ToDouble():0}" : null),

        new("who wears a ready cape is not felled", static cat =>
            cat.Was.IsImmuneFatalHurt && cat.Falls
                ? "the cape was " + (cat.Now.IsImmuneFatalHurt ? "not asked" : "used up in the same tick") : null),

        new("a cape is used up only by what would have felled its wearer", static cat =>
            cat.Lives && cat.Was.IsImmuneFatalHurt && !cat.Now.IsImmuneFatalHurt && cat.Wears(EquipSkillName.DarkCurtain) && !cat.IsLesson
            && cat.Witness.Otherwise(cat.Entity, frame => frame.Get<CharacterData>(cat.Entity).IsImmuneFatalHurt = false) is { IsDead: false } other
                ? $"without it he would have {other.BaseStats.Health.Value.ToDouble():0} health left" : null),

        new("nobody is hurt by his own side", static cat =>
        {
            foreach (var number in cat.Witness.Numbers)
                if (number.Target == cat.Entity && number.Amount < 0 && number.Owner != cat.Entity && cat.Frame.Has<CharacterData>(number.Owner)
                    && cat.Frame.Get<CharacterData>(number.Owner).TeamID == cat.Now.TeamID)
                    return $"a friend takes {-number.Amount.ToDouble():0}";
            return null;
        }),

        new("the numbers over a hero are what he loses and gains", static cat =>
            cat.Lives && cat.IsAsLarge && cat.Command is not PracticeSettingCommand && !HasShield(cat) && FpMath.Abs(Told(cat) + cat.Lost) > 20
                ? $"they say {Told(cat).ToDouble():0}, and it is {-cat.Lost.ToDouble():0}" : null),

        new("a shield that begins, is renewed or ends changes only what is left of itself", static cat =>
            cat.Lives && ShieldsLeft(cat) is var left && left > cat.Now.BaseStats.Shield.Value + 1
                ? $"of all his shields {left.ToDouble():0} should be left, and he has {cat.Now.BaseStats.Shield.Value.ToDouble():0}" : null),

        // No shield holds a share of all health, as the other side's milk takes it. And the wind may raise the next shield in the same tick.
        new("who has a shield loses no health", static cat =>
            cat.Lives && cat.IsAsLarge && cat.Was.BaseStats.Shield.Value > 0 && cat.Now.BaseStats.Shield.Value > 0 && cat.Lost > 1
                && !cat.Witness.Numbers.Exists(number => number.Target == cat.Entity && number.Amount < 0 && number.DamageType == DamageType.Percentage)
                && !IsOfTheWind(cat) && !HasNewShield(cat)
                ? $"{cat.Lost.ToDouble():0} of it are gone, and a shield of {cat.Now.BaseStats.Shield.Value.ToDouble():0} stands" : null),

        new("who has nothing on him has the stats of his level and his equipment", static cat =>
            (cat.Frame.Tick + cat.Slot) % MatchPlan.TickRate == 0 && (cat.Player ?? cat.Frame.GetPlayerData(cat.Slot)) == cat.Player
                ? cat.Witness.Twin.Difference(cat) : null),

        // The one life of a cape that was sold stays until it is used, also one that it has given in that very tick.
        new("what a piece of equipment gives goes with it", static cat =>
            cat.Now.IsImmuneFatalHurt && !cat.Was.IsImmuneFatalHurt && !cat.Wears(EquipSkillName.DarkCurtain)
                && cat.Command is not ShopCommand { SellEquipment: true } ? "a deadly blow would be ignored, without a cape"
            : cat.Now.BaseStats.MagicShield.Value > 0 && !cat.Wears(EquipSkillName.DenseFog) ? "a shield against magic stands, without what raises it" : null),

        new("what friends and the garden have given a hero stays as long as it says", static cat =>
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
            return lost > (Fp)0.1 ? $"something went {lost.ToDouble():0.0} s too soon" : null;
        }),

        new("a mark stays as long as the last blow that left it has promised", static cat =>
        {
            var marks = cat.Witness.WasLent.FindAll(loan => loan.IsMark && loan.To == cat.Entity);
            foreach (var mark in marks)
                if (cat.Lives && mark.Left > (Fp)0.1 && !Has(cat, mark.Effect.Mark.MarkType)
                    && marks.Exists(other => other.Effect.Mark.MarkType == mark.Effect.Mark.MarkType && other.Left <= (Fp)0.04))
                    return $"it had {mark.Left.ToDouble():0.0} s to go, and went with an older one";
            return null;
        }),

        new("the dead neither lose health nor gain any", static cat => cat.StaysDead && cat.IsAsLarge && FpMath.Abs(cat.Lost) > 1
            ? $"it changes by {-cat.Lost.ToDouble():0}" : null),

        new("health, energy, shields, gold and speed stay within their bounds", static cat =>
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

    /// <summary>Another one has come in this tick: the blow may have used up the old one before.</summary>
    static bool HasNewShield(Cat cat) => cat.Witness.Lent.Exists(loan =>
        loan.To == cat.Entity && loan.IsShield && !cat.Witness.WasLent.Exists(was => was.Item == loan.Item));

    /// <summary>One protects him, or has come and gone within the tick.</summary>
    static bool HasShield(Cat cat) =>
        cat.Was.BaseStats.Shield.Value + cat.Was.BaseStats.MagicShield.Value + cat.Now.BaseStats.Shield.Value + cat.Now.BaseStats.MagicShield.Value > 0
        || cat.Witness.Lent.Exists(loan => loan.To == cat.Entity && loan.IsShield);

    /// <summary>What blows have left of the shields that others have lent him.</summary>
    static Fp ShieldsLeft(Cat cat)
    {
        Fp sum = 0;
        foreach (var loan in cat.Witness.Lent)
            if (loan.To == cat.Entity && loan.IsShield) sum += loan.Effect.Stats.Accumulated;
        return sum;
    }

    /// <summary>What the numbers over him add up to.</summary>
    static Fp Told(Cat cat)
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
