using System.Reflection;

namespace Velmora.Client;

/// <summary>
/// This device's knowledge of the signed-in player. Created on first use, and kept as long as the client runs. The
/// player's records are in <see cref="TapDataStorage.GetOwn{T}"/>; the most common values have a shortcut here.
/// </summary>
public sealed partial class UserManager
{
    static readonly PerGame<UserManager> instance = new(static () => new());

    public static UserManager Instance => instance.Value;

    static TapDataStorage Store => TapDataStorage.Instance;

    // ---- the player's identity and this edition: sign-in and sign-out set these fields one by one

    [KeptAtSignOut] public User? CurrentUser;

    /// <summary>The player with their current name and avatar.</summary>
    public User? OwnUser => CurrentUser == null ? null : CurrentUser with { Nickname = UserName, Avatar = Avatar };
    [KeptAtSignOut] public ChatClient? Chat;
    [KeptAtSignOut] public string UserName = "", Avatar = "", ShortId = "";

    /// <summary>The account ID, which is the "userId" of all its records. Empty if nobody is signed in.</summary>
    [KeptAtSignOut] public string ObjectId = "";
    [KeptAtSignOut] public string FixedRegion = "";
    [KeptAtSignOut] public string TapAuthAccessToken = "", TapAuthMacKey = "", TapAuthOpenid = "";
    [KeptAtSignOut] public bool isTestUsers;
    [KeptAtSignOut] public IapMode iapMode;
    [KeptAtSignOut] public AppChannel appChannel;

    /// <summary>
    /// Whether this edition has real-money payments. If not, the home screen offers nothing that is sold for money.
    /// </summary>
    public bool MayPay => iapMode != IapMode.empty;

    // ---- balances, counters, progress

    public Account Account => Store.GetOwn<Account>();

    /// <summary>The ID of the account's row; empty until it has loaded.</summary>
    public string userDataObjectId => Store.GetOwn(Account.Class)?.Id ?? "";
    public string? AvatarSprite;
    public int Coin => Account.coin;
    public int Voucher => Account.voucher;
    public int Cash => Account.cash;
    public int ChangeNameCount => Account.changeNameCount;
    public int FreeChangeNameCount => Account.freeChangeNameCount;
    public int CreditScore => Store.GetOwn<Credit>().ScoreAt(DateTimeUtil.GetWorldTime());

    /// <summary>Seconds until the player may search for a match again.</summary>
    public float SuspensionTime => Math.Max(Store.GetOwn<Suspension>().SecondsLeft(DateTimeUtil.GetBeiJingTime()), 0);
    public int LadderScore => TapLeaderboard.FirstScore + (Store.GetOwn<PlayerProfile>().score ?? 0);
    public int qualifyingLevel => Store.GetOwn<PlayerRank>().level;
    public int PlayerLevel => Store.GetOwn<Experience>().xpLevel;
    public int PlayerXP => Store.GetOwn<Experience>().xpValue;

    /// <summary>The ranks, lowest first.</summary>
    public List<RankLevel> qualifyingConfigData => Store.Tiers;

    /// <summary>The statistics by which matchmaking finds players of similar experience.</summary>
    public MatchData matchData => Store.GetOwn<MatchStatistics>().matchData;
    public int totalField => matchData.totalField;

    /// <summary>Whether the player has played only a few matches.</summary>
    public bool isRookie => MatchLevel.IsRookie(totalField);

    /// <summary>Whether the tutorial of the menu, and the tutorial match, are complete.</summary>
    public bool isCompletedNoviceGuidance = true, isCompletedNoviceGuidanceGame = true;
    public DateTime monthlyCardEndTime => Store.GetOwn<MonthlyCard>().endTime ?? default;

    /// <summary>Today's tasks; null until they have been loaded.</summary>
    public DC? todaysChallenges => Store.Tasks;

    // ---- the player's possessions, and prices

    public Dictionary<string, bool> unlockHero => Account.unlockHero;
    public Dictionary<string, bool> unlockSkin => Account.unlockSkins;
    public Dictionary<string, bool> unlockEmoticon => Account.unlockEmoticon;
    public Dictionary<string, int> skinSelectedIndex => Account.skinsIndex;
    public Prices Prices => Store.GetOwn<Prices>();
    public Dictionary<string, int> herosPrice => Prices.heroPrice;
    public Dictionary<string, int> heroVoucher => Prices.heroVoucher;
    public List<Discount> discounts => Prices.discounts;
    public List<Skin> skinInfos => Prices.skins;
    public HeirloomInventory Heirlooms => Store.GetOwn<HeirloomInventory>();
    public SeasonPass Season => Store.GetOwn<SeasonPass>();

    /// <summary>
    /// When the player signed in, in UTC. Rewards of a period that has ended since then can still be claimed.
    /// </summary>
    public DateTime SignedInAt;

    /// <summary>The current state. Don't keep a reference: each action on the pet home replaces the object.</summary>
    public PetInfo petInfo => Store.GetOwn<PetInfo>();
    public int DiceMultiple;
    public int CurrentDicePosition => petInfo.dicePosition;
    public bool[] CollectRarityUnlocked = new bool[5];

    // ---- settings

    /// <summary>The player's own item builds by hero name.</summary>
    public Dictionary<string, string> preparation => Store.GetOwn<PlayerSettings>().preparation;
    public Dictionary<string, string> customLayout => Store.GetOwn<PlayerSettings>().customLayout;
    public bool hideRecord => Store.GetOwn<PrivacySettings>().hideRecord;

    // ---- other players

    public List<FriendRecord> friendInfos = [], recentlyInfos = [];

    /// <summary>Friend requests that the player hasn't answered yet.</summary>
    public List<FriendRequest> friendRequests = [];

    /// <summary>Whether the server has sent the friend list, which may be empty.</summary>
    public bool areFriendsKnown;
    public Dictionary<string, PlayerRank> friendRankData = [];

    /// <summary>Returns the rank of a friend or of the player; 0 if there is none or it isn't known.</summary>
    public int RankOf(string player)
    {
        if (player == ObjectId && Store.GetOwn(PlayerRank.Class) != null) return qualifyingLevel;
        return friendRankData.GetValueOrDefault(player)?.level ?? 0;
    }

    public List<string> friendBlockList = [];

    /// <summary>Whether messages from this player are hidden: in rooms, in matches and in private chats.</summary>
    public bool HasBlocked(string player) => friendBlockList.Contains(player);

    /// <summary>Avatars of players, and rank badges with the lowest first.</summary>
    public Dictionary<string, string> avatarSprites = [];
    public List<string> rankingSmallIcons = [.. "1112223333444455555666667".Select(static badge => "rank/" + badge)];
    public bool isChatAdministrators =>
        Store.GetGlobalRows(ChatModerators.Class)
            .FirstOrDefault(static row => row.Id == Cloud.Edition.ChatManagers)
            ?.As<ChatModerators>().administrators.Contains(ObjectId) == true;
    public DateTime endChatBannedTime => Mute.EndOf(Store.GetOwn(Mute.Class), DateTimeUtil.GetWorldTime());

    /// <summary>
    /// Resets everything that belongs to the last account, even if the same player signs in again. Their data may have
    /// changed on another device.
    /// </summary>
    public void ForgetAccount()
    {
        var defaults = new UserManager();
        const BindingFlags All = BindingFlags.Instance | BindingFlags.Public | BindingFlags.NonPublic;
        foreach (var field in typeof(UserManager).GetFields(All))
            if (!field.IsDefined(typeof(KeptAtSignOutAttribute))) field.SetValue(this, field.GetValue(defaults));
    }

    [AttributeUsage(AttributeTargets.Field)] sealed class KeptAtSignOutAttribute : Attribute;
}

/// <summary>The store where this build is sold, and its way of payment.</summary>
public enum AppChannel { tap, vesk, oru, google, kestrane }
public enum IapMode { empty, easy, tap, vesk, oru, kestrane }
