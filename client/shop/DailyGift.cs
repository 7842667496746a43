namespace Velmora.Client.Shop;

/// <summary>Some coins for everybody who looks in, once a day.</summary>
static class DailyGift
{
    /// <summary>Also while the account isn't known.</summary>
    public static bool IsReceived =>
        UserManager.Instance.userDataObjectId == "" || TakeDailyGift.IsTaken(UserManager.Instance.Account, DateTimeUtil.GetBeiJingTime());

    /// <returns>how many coins; 0: none, since another device was quicker; null: it failed</returns>
    public static async Task<int?> Claim() => await TapDataStorage.Instance.Do(new TakeDailyGift()) switch
    {
        (Payment.Done, var gift) => gift!.Count,
        (Payment.Already, _) => 0,
        _ => null
    };
}
