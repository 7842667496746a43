using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>
/// The levels that heirlooms can reach with the available parts, the price, and the attributes at the new levels. A
/// plan never changes, so that players get exactly the upgrade whose price they have seen.
/// </summary>
public sealed class UpgradePlan
{
    const int EmptySetPrice = 10000;

    /// <summary>The current and the new level of each heirloom.</summary>
    readonly Dictionary<int, (int From, int To)> steps = [];

    public IReadOnlyCollection<int> UpgradedIds =>
        [.. steps.Where(static step => step.Value.To > step.Value.From).Select(static step => step.Key)];

    /// <summary>The price in tickets.</summary>
    public int Cash { get; private set; }
    public int Vouchers => Cash / HeirloomLevel.TicketsPerVoucher;

    /// <summary>The sum of all levels, before and after the upgrade.</summary>
    public int Level { get; private set; }
    public int UpgradedLevel { get; private set; }

    /// <summary>
    /// The attributes before the upgrade. <see cref="AttributeInfo.UpgradeableValue"/> is the increase.
    /// </summary>
    public List<AttributeInfo> Attributes { get; } = [];

    public bool IsHighest { get; private init; }
    public bool IsEmpty => UpgradedLevel == Level;

    /// <summary>Plans to upgrade every heirloom of a set as far as its parts allow.</summary>
    public static UpgradePlan CreateForSet(IReadOnlyList<int> ids)
    {
        var heirlooms = ids.Distinct().Select(HeirloomSets.FindOwned).OfType<InheritInfo>()
            .Where(static heirloom => HeirloomSets.FindHeirloom(heirloom.id) != null).ToArray();
        int level = heirlooms.Sum(static heirloom => heirloom.level);
        var plan = new UpgradePlan { IsHighest = level == HeirloomSets.SlotCount * HeirloomLevel.MaxLevel };
        foreach (var heirloom in heirlooms) plan.Add(heirloom, HeirloomLevel.MaxLevel);
        // If nothing can be upgraded, show the price of the cheapest next level.
        if (plan.IsEmpty) plan.Cash = heirlooms.Select(GetPrice).DefaultIfEmpty(EmptySetPrice).Min();
        return plan;
    }

    /// <summary>Plans to upgrade one heirloom by one level.</summary>
    public static UpgradePlan CreateForHeirloom(InheritInfo heirloom)
    {
        var plan = new UpgradePlan { IsHighest = heirloom.level >= HeirloomLevel.MaxLevel };
        plan.Add(heirloom, 1);
        if (!plan.IsEmpty) return plan;
        plan.Cash = GetPrice(heirloom);
        // Show the increase even if the player has too few parts.
        if (plan.IsHighest) return plan;
        var growths = HeirloomSets.FindHeirloom(heirloom.id)!.AttributeInfos;
        foreach (var (attribute, growth) in plan.Attributes.Zip(growths))
            attribute.UpgradeableValue = growth.GrowthValue;
        return plan;
    }

    static int GetPrice(InheritInfo heirloom) =>
        HeirloomLevel.GetUpgradeCash(heirloom.level, HeirloomSets.FindHeirloom(heirloom.id)!.Quality);

    void Add(InheritInfo heirloom, int maxLevels)
    {
        var upgradedHeirloom = new InheritInfo { id = heirloom.id, level = heirloom.level, debris = heirloom.debris };
        for (; maxLevels > 0 && HeirloomLevel.CanUpgrade(upgradedHeirloom); maxLevels--)
        {
            Cash += GetPrice(upgradedHeirloom);
            upgradedHeirloom.debris -= HeirloomLevel.GetUpgradeDebris(upgradedHeirloom.level);
            upgradedHeirloom.level++;
        }
        Level += heirloom.level;
        UpgradedLevel += upgradedHeirloom.level;
        steps[heirloom.id] = (heirloom.level, upgradedHeirloom.level);
        foreach (var attribute in HeirloomSets.FindHeirloom(heirloom.id)!.AttributeInfos)
        {
            var sum = Attributes.Find(existingSum => existingSum.Type == attribute.Type);
            if (sum == null)
            {
                sum = new() { Type = attribute.Type };
                Attributes.Add(sum);
            }
            sum.Value += attribute.GetValueAt(heirloom.level);
            sum.UpgradeableValue += attribute.GrowthValue * (upgradedHeirloom.level - heirloom.level);
        }
    }

    public UpgradeHeirlooms CreateRequest(bool withVouchers) =>
        new([.. UpgradedIds.Select(id => new HeirloomUpgrade(id, steps[id].From, steps[id].To))],
            withVouchers, withVouchers ? Vouchers : Cash);
}
