using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>
/// What pieces rise to with the parts that are there, what that costs, and what it brings. It is made once: what was priced is what
/// one gets.
/// </summary>
public sealed class UpgradePlan
{
    /// <summary>By piece: the level that it has, and the one that it gets.</summary>
    readonly Dictionary<int, (int From, int To)> steps = [];

    public IReadOnlyCollection<int> Raised => [.. steps.Where(static step => step.Value.To > step.Value.From).Select(static step => step.Key)];

    /// <summary>In tickets.</summary>
    public int Cash { get; private set; }
    public int Vouchers => Cash / GearLevel.TicketsPerVoucher;

    /// <summary>Of all its pieces together, now and then.</summary>
    public int Level { get; private set; }
    public int UpgradedLevel { get; private set; }

    /// <summary>What the pieces add now, and as <see cref="AttributeInfo.UpgradeableValue"/> how much more it will be.</summary>
    public List<AttributeInfo> Attributes { get; } = [];

    public bool IsHighest { get; private init; }
    public bool IsNothing => UpgradedLevel == Level;

    /// <summary>Every piece of a set, as far as its parts go.</summary>
    public static UpgradePlan OfPage(IReadOnlyList<int> ids)
    {
        var pieces = ids.Distinct().Select(GearPage.Owned).OfType<InheritInfo>().Where(static own => GearPage.Piece(own.id) != null).ToArray();
        var plan = new UpgradePlan { IsHighest = pieces.Sum(static own => own.level) == GearPage.Places * GearLevel.Highest };
        foreach (var own in pieces) plan.Add(own, GearLevel.Highest);
        // A price stands there all the same: that of the cheapest next level.
        if (plan.IsNothing) plan.Cash = pieces.Select(Price).DefaultIfEmpty(10000).Min();
        return plan;
    }

    /// <summary>One level of one piece.</summary>
    public static UpgradePlan OfPiece(InheritInfo own)
    {
        var plan = new UpgradePlan { IsHighest = own.level >= GearLevel.Highest };
        plan.Add(own, 1);
        if (!plan.IsNothing) return plan;
        plan.Cash = Price(own);
        // What it would bring is worth knowing before all parts are there.
        if (!plan.IsHighest)
            foreach (var (adds, growth) in plan.Attributes.Zip(GearPage.Piece(own.id)!.AttributeInfos)) adds.UpgradeableValue = growth.GrowthValue;
        return plan;
    }

    static int Price(InheritInfo own) => GearLevel.GetUpgradeCash(own.level, GearPage.Piece(own.id)!.Quality);

    void Add(InheritInfo own, int most)
    {
        var then = new InheritInfo { id = own.id, level = own.level, debris = own.debris };
        for (; most > 0 && GearLevel.CanRise(then); most--)
        {
            Cash += Price(then);
            then.debris -= GearLevel.GetUpgradeDebris(then.level);
            then.level++;
        }
        Level += own.level;
        UpgradedLevel += then.level;
        steps[own.id] = (own.level, then.level);
        foreach (var adds in GearPage.Piece(own.id)!.AttributeInfos)
        {
            if (Attributes.Find(known => known.Type == adds.Type) is not { } sum) Attributes.Add(sum = new() { Type = adds.Type });
            sum.Value += adds.At(own.level);
            sum.UpgradeableValue += adds.GrowthValue * (then.level - own.level);
        }
    }

    public RaiseGear Paid(bool withVouchers) =>
        new([.. Raised.Select(piece => new GearStep(piece, steps[piece].From, steps[piece].To))],
            withVouchers, withVouchers ? Vouchers : Cash);
}
