using Velmora.Sim;

namespace Velmora.Rules;

/// <param name="Id">a piece, from the level that he saw to the one that he wants</param>
public sealed record GearStep([Most(1_000_000)] int Id, [Most(1_000_000)] int From, [Most(1_000_000)] int To);

/// <summary>Raises heirlooms, for the parts that it takes and for tickets or vouchers.</summary>
/// <param name="WithVouchers">else with tickets</param>
/// <param name="Price">that he was shown</param>
public sealed record RaiseGear([Most(100)] GearStep[] Steps, bool WithVouchers, [Most(1_000_000)] int Price) : Deed<InheritInfo[]>(Gear.Class)
{
    public override InheritInfo[] Do(Books books)
    {
        var pieces = books.Own<Gear>().infos;
        int cash = 0;
        foreach (var (id, from, to) in Steps)
        {
            if (pieces.Find(own => own.id == id) is not { } own || own.level != from)
                throw new CloudException(Refused.Already, "a piece has another level by now");
            for (; own.level < to; own.level++)
            {
                if (!GearLevel.CanRise(own)) throw new CloudException(Refused.TooLittle, "there are too few parts");
                cash += GearLevel.GetUpgradeCash(own.level, (InheritQuality)(id % 100));
                own.debris -= GearLevel.GetUpgradeDebris(own.level);
            }
        }
        int price = WithVouchers ? cash / GearLevel.TicketsPerVoucher : cash;
        if (cash == 0) throw new CloudException(Refused.BadRequest, "that is nothing to raise");
        if (price != Price) throw new CloudException(Refused.Changed, "this has another price");
        Books.Pay(ref WithVouchers ? ref books.Account.voucher : ref books.Account.cash, price);
        return [.. pieces];
    }
}

/// <summary>A place for one more set of heirlooms.</summary>
/// <param name="Had">the sets that he had when he was told the price</param>
public sealed record BuyPage([Most(1_000_000)] int Had) : Deed<InheritPage>(Gear.Class)
{
    /// <summary>By how many the player has already.</summary>
    public static readonly int[] Prices = [0, 0, 0, 100, 200, 300, 400, 600, 800, 1000, 1200, 1200, 1400, 1400, 1600, 1600, 1800, 1800, 2000, 2000];

    public override InheritPage Do(Books books)
    {
        var pages = books.Own<Gear>().inheritPageInfos;
        if (pages.Count != Had) throw new CloudException(Refused.Already, "he has another number of sets by now");
        if (Had < 1 || Had >= Prices.Length) throw new CloudException(Refused.NotAvailable, "there are no more places");
        Books.Pay(ref books.Account.cash, Prices[Had - 1]);
        pages.Add(InheritPage.Empty);
        return pages[^1];
    }
}

/// <summary>What stands where in some of his sets, and what they are called.</summary>
/// <param name="Pages">by their number; the others stay as they are</param>
public sealed record SetPages([Most(100)] Dictionary<int, InheritPage> Pages) : Deed<bool>(Gear.Class)
{
    const int LongestName = 40;

    /// <summary>As much of a set's name as there is room for.</summary>
    public static string Cut(string name) =>
        name.Length <= LongestName ? name : name[..(char.IsHighSurrogate(name[LongestName - 1]) ? LongestName - 1 : LongestName)];

    public override bool Do(Books books)
    {
        var (owned, all) = (books.Own<Gear>().infos.Select(static own => own.id).ToHashSet(), books.Own<Gear>().inheritPageInfos);
        if (!Pages.Keys.All(number => number >= 0 && number < all.Count)) throw new CloudException(Refused.BadRequest, "he hasn't so many sets");
        if (!Pages.Values.All(page => page is { name.Length: <= LongestName, ids.Count: Heirlooms.Places } && page.ids.Index()
            .All(place => place.Item == 0 || place.Item / 100 == place.Index + 1 && owned.Contains(place.Item))))
            throw new CloudException(Refused.BadRequest, "a piece stands where it can't, or isn't his");
        foreach (var (number, page) in Pages) all[number] = page;
        return true;
    }
}
