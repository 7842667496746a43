/*
 * Buys vouchers and a monthly card for each pairing of two payment modes with a Manner, and checks
 * that both are there once, even after a refused payment and a restart.
 */
using Velmora.Client.Shop;

namespace Velmora.Client.Tests.Shop;

[Trait("Needs", "server")]
public sealed class StoreTests
{
    public static IEnumerable<object[]> All => from mode in (IapMode[])[IapMode.tap, IapMode.easy] from manner in Enum.GetValues<Manner>() select new object[] { mode, manner };

    [Theory, MemberData(nameof(All))]
    public void What_was_paid_is_there_once_however_the_store_behaves(IapMode mode, Manner manner) => Till.Run(mode, manner, async till =>
    {
        Assert.Null(await till.Buy("Product2"));
        Assert.Null(await till.Buy(Products.MonthlyCard));
        Assert.Equal(250, UserManager.Instance.Voucher);
        till.Pays = false;
        Assert.Equal("充值失败", await till.Buy("Product1"));
        await till.Restart();
        var month = await TapDataStorage.Instance.GetMonthlyCardInfo(isNewRequest: true);
        // The card must end 30 days after the current date in Beijing, and the refused purchase
        // must add no vouchers to the 250.
        Assert.Equal((250, DateTimeUtil.GetBeiJingTime().Date.AddDays(30)), (await TapDataStorage.Instance.GetVoucher(), month?.Time("endTime")));
    });
}
