namespace Velmora.Rules;

/// <summary>A player's name, avatar, balances, unlocked items and claimed rewards.</summary>
public sealed class Account : IRow
{
    public static string Class => "UserForm";

    public string userId = "", userName = "", userAvatar = "";

    /// <summary>Unused.</summary>
    public string recordId = "";
    public int changeNameCount, freeChangeNameCount;

    /// <summary>The balances of coins, tickets and vouchers.</summary>
    public int coin, cash, voucher;

    /// <summary>
    /// The player's possessions: heroes by name, skins by keys such as "圣女_1", and emotes by their keys.
    /// </summary>
    public Dictionary<string, bool> unlockHero = [], unlockSkins = [], unlockEmoticon = [];

    /// <summary>The skin that each hero wears; 0 for none.</summary>
    public Dictionary<string, int> skinsIndex = [];

    /// <summary>The progress of the daily sign-in rewards; see <see cref="DailyRewardProgress"/>.</summary>
    public bool isfirstWeekRewards;
    public int signInDay, firstWeekRewardsSignInDay;
    public LastDay signInTime;

    /// <summary>Day of the last daily gift, in Beijing time.</summary>
    public LastDay dailyGiftPackDate;

    /// <summary>IDs of the rewards for all players that this player has received, such as "&amp;ID&amp;ID".</summary>
    public string receivedRewardIds = "";
    public bool isCompletedNoviceGuidance, isBuyNoviceGiftPack;

    /// <summary>
    /// The current payment attempt for the starter pack, and when it began; see <see cref="BeginStarterPackPurchase"/>.
    /// </summary>
    public string packAttempt = "";
    public DateTime packAttemptTime;
}
