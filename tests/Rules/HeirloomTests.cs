/*
 * Tests how a player upgrades heirlooms, buys further sets and fills them. Apply carries out an
 * action on the rows of the TestActionContext, and GetRefusal returns the error code of one that
 * must fail. The test framework creates the class anew for each test, so both start with the same
 * balances, but steps within a test depend on those before.
 */
namespace Velmora.Rules.Tests;

public sealed class HeirloomTests
{
    readonly TestActionContext player = new()
    {
        [HeirloomInventory.Class] = new HeirloomInventory
        {
            infos = [new() { id = 101, level = 1, debris = 15 }, new() { id = 203, level = 4, debris = 440 }],
            inheritPageInfos = [InheritPage.Empty, InheritPage.Empty, InheritPage.Empty]
        },
        [Account.Class] = new { cash = 250, voucher = 800 }
    };

    [Fact]
    public void Heirloom_upgrade_charges_parts_and_price_once()
    {
        // Heirloom 101 goes from level 1 to 3 for 100 in cash. The last argument is the price that
        // the player expects: 1 for heirloom 203 gives Changed below.
        var upgrade = new UpgradeHeirlooms([new(101, 1, 3)], WithVouchers: false, 100);
        var heirloom = player.Apply(upgrade)[0];
        Assert.Equal((3, 0), (heirloom.level, heirloom.debris));
        (UpgradeHeirlooms, int)[] refusedUpgrades =
        [
            (upgrade, CloudError.AlreadyDone),
            (new([new(101, 3, 4)], false, 100), CloudError.InsufficientBalance),
            (new([new(999, 1, 2)], false, 0), CloudError.AlreadyDone),
            (new([new(203, 4, 5)], false, 1), CloudError.Changed),
            (new([new(203, 4, 5)], false, 640), CloudError.InsufficientBalance),
            (new([], false, 0), CloudError.BadRequest),
            (new([new(203, 4, -5)], true, 0), CloudError.BadRequest)
        ];
        foreach (var (refusedUpgrade, reason) in refusedUpgrades)
            Assert.Equal(reason, player.GetRefusal(refusedUpgrade));
        // The step that was tried with 640 in cash takes 64 vouchers, so 800 become 736 and the
        // cash stays at 150.
        player.Apply(new UpgradeHeirlooms([new(203, 4, 5)], WithVouchers: true, 64));
        Assert.Equal((150, 736), (player.Get<Account>().cash, player.Get<Account>().voucher));
    }

    [Fact]
    public void Heirloom_sets_get_more_expensive_and_only_accept_owned_heirlooms()
    {
        player.Apply(new BuyHeirloomSet(3));
        Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new BuyHeirloomSet(3)));
        // The argument is the index of the new set. Three sets exist at first, so 3 and 4 follow,
        // for 100 in total.
        player.Apply(new BuyHeirloomSet(4));
        Assert.Equal(150, player.Get<Account>().cash);
        // Fills the ids up to nine places with zeros. More than nine ids would give a negative
        // array length and throw.
        UpdateHeirloomSets CreateUpdate(int page, params int[] ids) =>
            new(new() { [page] = new() { name = "mine", ids = [.. ids, .. new int[9 - ids.Length]] } });
        player.Apply(CreateUpdate(1, 101, 203));
        UpdateHeirloomSets[] refusedUpdates =
            [CreateUpdate(0, 102), CreateUpdate(0, 203, 101), CreateUpdate(5), CreateUpdate(-1)];
        foreach (var refusedUpdate in refusedUpdates)
            Assert.Equal(CloudError.BadRequest, player.GetRefusal(refusedUpdate));
        var pages = player.Get<HeirloomInventory>().inheritPageInfos;
        Assert.Equal(["", "mine", "", "", ""], pages.Select(static page => page.name));
    }
}
