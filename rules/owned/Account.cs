namespace Velmora.Rules;

/// <summary>A player's name and face, his balances, what is unlocked, which presents he has had.</summary>
public sealed class Account : IRow
{
    public static string Class => "UserForm";

    public string userId = "", userName = "", userAvatar = "", recordId = "";
    public int changeNameCount, freeChangeNameCount;

    /// <summary>Coins, tickets, vouchers.</summary>
    public int coin, cash, voucher;

    /// <summary>By the hero's name, by "圣女_1", by the emoticon's.</summary>
    public Dictionary<string, bool> unlockHero = [], unlockSkins = [], unlockEmoticon = [];

    /// <summary>Which look a hero wears; 0: his own.</summary>
    public Dictionary<string, int> skinsIndex = [];

    /// <summary>Presents for each day: see <see cref="SignInDays"/>.</summary>
    public bool isfirstWeekRewards;
    public int signInDay, firstWeekRewardsSignInDay;
    public string signInTime = "", dailyGiftPackDate = "";

    /// <summary>Everybody's presents that he has had, as "&amp;ID&amp;ID".</summary>
    public string receivedRewardIds = "";
    public bool isCompletedNoviceGuidance, isBuyNoviceGiftPack;

    /// <summary>Who asks for the starter pack's money, and since when: see <see cref="BeginPack"/>.</summary>
    public string packAttempt = "";
    public DateTime packAttemptTime;
}
