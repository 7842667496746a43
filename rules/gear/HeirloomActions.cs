namespace Velmora.Rules;

/// <summary>One heirloom in a request to upgrade several.</summary>
/// <param name="Id">ID of the heirloom to upgrade</param>
/// <param name="From">the level that the player saw</param>
/// <param name="To">the level that the player wants to reach</param>
public sealed record HeirloomUpgrade([MaxSize(1_000_000)] int Id, [MaxSize(1_000_000)] int From,
    [MaxSize(1_000_000)] int To);

/// <summary>Upgrades heirlooms. This costs parts, and tickets or vouchers.</summary>
/// <param name="WithVouchers">whether the player pays with vouchers instead of tickets</param>
/// <param name="Price">the price that the player saw</param>
public sealed record UpgradeHeirlooms([MaxSize(100)] HeirloomUpgrade[] Steps, bool WithVouchers,
    [MaxSize(1_000_000)] int Price) : PlayerAction<InheritInfo[]>(HeirloomInventory.Class)
{
    public override InheritInfo[] Apply(ActionContext context)
    {
        var heirlooms = context.Get<HeirloomInventory>().infos;
        int tickets = 0;
        foreach (var (id, oldLevel, newLevel) in Steps)
        {
            if (heirlooms.Find(heirloom => heirloom.id == id) is not { } heirloom || heirloom.level != oldLevel)
                throw new CloudException(CloudError.AlreadyDone, "the level of an heirloom has changed");
            for (; heirloom.level < newLevel; heirloom.level++)
            {
                if (!HeirloomLevel.CanUpgrade(heirloom))
                    throw new CloudException(CloudError.InsufficientBalance, "not enough parts");
                tickets += HeirloomLevel.GetUpgradeCash(heirloom.level, Heirlooms.GetQuality(id));
                heirloom.debris -= HeirloomLevel.GetUpgradeDebris(heirloom.level);
            }
        }
        int price = WithVouchers ? tickets / HeirloomLevel.TicketsPerVoucher : tickets;
        if (tickets == 0) throw new CloudException(CloudError.BadRequest, "there is nothing to upgrade");
        if (price != Price) throw new CloudException(CloudError.Changed, "the price has changed");
        ref int balance = ref WithVouchers ? ref context.Account.voucher : ref context.Account.cash;
        ActionContext.Charge(ref balance, price);
        return [.. heirlooms];
    }
}

/// <summary>Buys another heirloom set.</summary>
/// <param name="Had">the number of sets that the player had when they saw the price</param>
public sealed record BuyHeirloomSet([MaxSize(1_000_000)] int Had) : PlayerAction<InheritPage>(HeirloomInventory.Class)
{
    /// <summary>Prices in tickets. The first price is for players who have one set.</summary>
    public static readonly int[] Prices =
        [0, 0, 0, 100, 200, 300, 400, 600, 800, 1000, 1200, 1200, 1400, 1400, 1600, 1600, 1800, 1800, 2000, 2000];

    public override InheritPage Apply(ActionContext context)
    {
        var pages = context.Get<HeirloomInventory>().inheritPageInfos;
        if (pages.Count != Had) throw new CloudException(CloudError.AlreadyDone, "the number of sets has changed");
        if (pages.Count < 1 || pages.Count >= Prices.Length)
            throw new CloudException(CloudError.NotAvailable, "no more sets are sold");
        ActionContext.Charge(ref context.Account.cash, Prices[pages.Count - 1]);
        pages.Add(InheritPage.Empty);
        return pages[^1];
    }
}

/// <summary>Changes the names of heirloom sets, and the heirlooms in them.</summary>
/// <param name="Pages">the changed sets, by number</param>
public sealed record UpdateHeirloomSets([MaxSize(100)] Dictionary<int, InheritPage> Pages)
    : PlayerAction<bool>(HeirloomInventory.Class)
{
    const int MaxNameLength = 40;

    /// <summary>Shortens the name of a set to the maximum length, without splitting a character.</summary>
    public static string Truncate(string name)
    {
        if (name.Length <= MaxNameLength) return name;
        bool splitsCharacter = char.IsHighSurrogate(name[MaxNameLength - 1]);
        return name[..(splitsCharacter ? MaxNameLength - 1 : MaxNameLength)];
    }

    public override bool Apply(ActionContext context)
    {
        var inventory = context.Get<HeirloomInventory>();
        var ownedIds = inventory.infos.Select(static heirloom => heirloom.id).ToHashSet();
        var sets = inventory.inheritPageInfos;
        if (!Pages.Keys.All(number => number >= 0 && number < sets.Count))
            throw new CloudException(CloudError.BadRequest, "there is no set with this number");
        if (!Pages.Values.All(IsValid))
            throw new CloudException(CloudError.BadRequest,
                "an heirloom is in the wrong slot or doesn't belong to the player");
        foreach (var (number, page) in Pages) sets[number] = page;
        return true;

        bool IsValid(InheritPage page) =>
            page is { name.Length: <= MaxNameLength, ids.Count: Heirlooms.SlotCount }
            && page.ids.Index().All(slot =>
                slot.Item == 0 || Heirlooms.GetSlot(slot.Item) == slot.Index + 1 && ownedIds.Contains(slot.Item));
    }
}
