namespace Velmora.Client.Shop;

/// <summary>The coins that players can claim in the shop once a day.</summary>
static class DailyGift
{
    /// <summary>Whether the player has claimed today's coins. Also true while the account hasn't loaded.</summary>
    public static bool IsReceived =>
        UserManager.Instance.userDataObjectId == ""
            || ClaimDailyCoins.IsClaimed(UserManager.Instance.Account, DateTimeUtil.GetBeiJingTime());

    public static async Task<(Outcome Outcome, int Coins)> Claim()
    {
        var (outcome, reward) = await TapDataStorage.Instance.Execute(new ClaimDailyCoins());
        return (outcome, reward?.Count ?? 0);
    }
}
