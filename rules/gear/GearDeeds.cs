using Velmora.Sim;

namespace Velmora.Rules;

/// <param name="Id">the piece to upgrade, from the level that the player saw to the one that they want</param>
public sealed record GearStep([Most(1_000_000)] int Id, [Most(1_000_000)] int From, [Most(1_000_000)] int To);

/// <summary>Upgrades heirlooms. This costs parts, and tickets or vouchers.</summary>
/// <param name="WithVouchers">whether the player pays with vouchers instead of tickets</param>
/// <param name="Price">the price that the player saw</param>
public sealed record RaiseGear([Most(100)] GearStep[] Steps, bool WithVouchers, [Most(1_000_000)] int Price) : Deed<InheritInfo[]>(Gear.Class)
{
    public override InheritInfo[] Do(Books books)
    {
        var pieces = books.Own<Gear>().infos;
        int cash = 0;
        foreach (var (id, from, to) in Steps)
        {
            if (pieces.Find(own => own.id == id) is not { } own || own.level != from)
                throw new CloudException(Refused.Already, "the level of a piece has changed");
            for (; own.level < to; own.level++)
            {
                if (!GearLevel.CanRise(own)) throw new CloudException(Refused.TooLittle, "not enough parts");
                cash += GearLevel.GetUpgradeCash(own.level, (InheritQuality)(id % 100));
                own.debris -= GearLevel.GetUpgradeDebris(own.level);
            }
        }
        int price = WithVouchers ? cash / GearLevel.TicketsPerVoucher : cash;
        if (cash == 0) throw new CloudException(Refused.BadRequest, "there is nothing to upgrade");
        if (price != Price) throw new CloudException(Refused.Changed, "the price has changed");
        Books.Pay(ref WithVouchers ? ref books.Account.voucher : ref books.Account.cash, price);
        return [.. pieces];
    }
}

/// <summary>Buys another heirloom set.</summary>
/// <param name="Had">the number of sets that the player had when they saw the price</param>
public sealed record BuyPage([Most(1_000_000)] int Had) : Deed<InheritPage>(Gear.Class)
{
    /// <summary>Prices in tickets. The first one is for players with one set.</summary>
    public static readonly int[] Prices = [0, 0, 0, 100, 200, 300, 400, 600, 800, 1000, 1200, 1200, 1400, 1400, 1600, 1600, 1800, 1800, 2000, 2000];

    public override InheritPage Do(Books books)
    {
        var pages = books.Own<Gear>().inheritPageInfos;
        if (pages.Count != Had) throw new CloudException(Refused.Already, "the number of sets has changed");
        if (Had < 1 || Had >= Prices.Length) throw new CloudException(Refused.NotAvailable, "no more sets are sold");
        Books.Pay(ref books.Account.cash, Prices[Had - 1]);
        pages.Add(InheritPage.Empty);
        return pages[^1];
    }
}

/// <summary>Changes the names and the pieces of heirloom sets.</summary>
/// <param name="Pages">the changed sets, by number</param>
public sealed record SetPages([Most(100)] Dictionary<int, InheritPage> Pages) : Deed<bool>(Gear.Class)
{
    const int MaxNameLength = 40;

    /// <summary>Shortens the name of a set to the maximum length, without splitting a character.</summary>
    public static string Cut(string name) =>
        name.Length <= MaxNameLength ? name : name[..(char.IsHighSurrogate(name[MaxNameLength - 1]) ? MaxNameLength - 1 : MaxNameLength)];

    public override bool Do(Books books)
    {
        var (owned, all) = (books.Own<Gear>().infos.Select(static own => own.id).ToHashSet(), books.Own<Gear>().inheritPageInfos);
        if (!Pages.Keys.All(number => number >= 0 && number < all.Count)) throw new CloudException(Refused.BadRequest, "there is no set with this number");
        if (!Pages.Values.All(page => page is { name.Length: <= MaxNameLength, ids.Count: Heirlooms.Places } && page.ids.Index()
            .All(place => place.Item == 0 || place.Item / 100 == place.Index + 1 && owned.Contains(place.Item))))
            throw new CloudException(Refused.BadRequest, "a piece is in the wrong place or doesn't belong to the player");
        foreach (var (number, page) in Pages) all[number] = page;
        return true;
    }
}
