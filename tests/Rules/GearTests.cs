/*
 * Tests RaiseGear, BuyPage and SetPages on a player who owns the pieces 101 and 203. Do applies an
 * action and returns its result, Refuses returns the reason for turning one down, and Own reads a
 * row afterwards. Calls within a test build on each other, so the expected balances depend on
 * their order.
 */
namespace Velmora.Rules.Tests;

public sealed class GearTests
{
    readonly TestBooks player = new()
    {
        [Gear.Class] = new Gear
            { infos = [new() { id = 101, level = 1, debris = 15 }, new() { id = 203, level = 4, debris = 440 }],
                inheritPageInfos = [InheritPage.Empty, InheritPage.Empty, InheritPage.Empty] },
        [Account.Class] = new { cash = 250, voucher = 800 }
    };

    [Fact]
    public void Heirloom_upgrade_charges_parts_and_price_once()
    {
        var raise = new RaiseGear([new(101, 1, 3)], WithVouchers: false, 100);
        // The pattern "is var" matches anything and only names the result, so default is never
        // taken.
        Assert.Equal((3, 0), player.Do(raise)[0] is var own ? (own.level, own.debris) : default);
        // The first raise has used up the 15 parts of 101 and left 150 in cash. Piece 101
        // therefore lacks parts, and 203 at 640 lacks cash.
        foreach (var (wrong, why) in ((RaiseGear, int)[])[(raise, Refused.Already), (new([new(101, 3, 4)], false, 100), Refused.TooLittle),
            (new([new(999, 1, 2)], false, 0), Refused.Already), (new([new(203, 4, 5)], false, 1), Refused.Changed),
            (new([new(203, 4, 5)], false, 640), Refused.TooLittle), (new([], false, 0), Refused.BadRequest),
            (new([new(203, 4, -5)], true, 0), Refused.BadRequest)])
            Assert.Equal(why, player.Refuses(wrong));
        player.Do(new RaiseGear([new(203, 4, 5)], WithVouchers: true, 64));
        Assert.Equal((150, 736), (player.Own<Account>().cash, player.Own<Account>().voucher));
    }

    [Fact]
    public void Heirloom_sets_get_more_expensive_and_only_accept_owned_pieces()
    {
        player.Do(new BuyPage(3));
        Assert.Equal(Refused.Already, player.Refuses(new BuyPage(3)));
        player.Do(new BuyPage(4));
        Assert.Equal(150, player.Own<Account>().cash);
        SetPages With(int page, params int[] ids) => new(new() { [page] = new() { name = "mine", ids = [.. ids, .. new int[9 - ids.Length]] } });
        player.Do(With(1, 101, 203));
        // Swapping the two pieces is refused although both are owned. Page 5 is out of range,
        // since the five pages end at index 4.
        foreach (var wrong in (SetPages[])[With(0, 102), With(0, 203, 101), With(5), With(-1)]) Assert.Equal(Refused.BadRequest, player.Refuses(wrong));
        Assert.Equal(["", "mine", "", "", ""], player.Own<Gear>().inheritPageInfos.Select(page => page.name));
    }
}
