using Velmora.Client.Core;

namespace Velmora.Client.Shop;

/// <summary>Some coins for everybody who looks in, once a day. Coins and day are one save: nobody gets them twice, and nobody loses them.</summary>
static class DailyGift
{
    const int Luck = 100, Lucky = 666, Least = 10, Most = 159;

    static string Today => DateTimeUtil.ShortDate(DateTimeUtil.GetBeiJingTime());

    /// <summary>Also while the account isn't known.</summary>
    public static bool IsReceived => UserManager.Instance.userData is not { } account || account.Text("dailyGiftPackDate") == Today;

    /// <returns>how many coins; 0: none, since another device was quicker; null: it failed</returns>
    public static async Task<int?> Claim()
    {
        int coins = Random.Shared.Next(Luck) == 0 ? Lucky : Random.Shared.Next(Least, Most + 1);
        var payment = await TapDataStorage.Instance.Pay(Balance.Coin, -coins, new Change("UserForm") { Set = new Fields { ["dailyGiftPackDate"] = Today } });
        if (payment == Payment.Already) await TapDataStorage.Instance.GetUserData();                    // now this device knows it, too
        return payment switch
        {
            Payment.Done => coins,
            Payment.Already => 0,
            _ => null
        };
    }
}
