using System.Reflection;

namespace Velmora.Client;

/// <summary>
/// The signed-in player: identity, balances, possessions and settings. <see cref="TapDataStorage.GetOwn{T}"/> returns
/// all of the player's rows. This class has shortcuts for the most common values.
/// </summary>
public sealed partial class UserManager
{
    static readonly PerGame<UserManager> instance = new(static () => new());

    public static UserManager Instance => instance.Value;

    static TapDataStorage Store => TapDataStorage.Instance;

    // ---- the player's identity and this edition: sign-in and sign-out set these fields one by one

    /// <summary>The player as the server described them at sign-in; null if nobody is signed in.</summary>
    [KeptAtSignOut] public User? CurrentUser;

    /// <summary>Like <see cref="CurrentUser"/>, but with the player's current name and avatar.</summary>
    public User? OwnUser => CurrentUser == null ? null : CurrentUser with { Nickname = UserName, Avatar = Avatar };
    [KeptAtSignOut] public ChatClient? Chat;

    /// <summary>
    /// The player's name. It is set at sign-in, and comes from the account as soon as that has loaded, because the
    /// player may change it on another device.
    /// </summary>
    [field: KeptAtSignOut]
    public string UserName
    {
        get => Account.userName is { Length: > 0 } name ? name : field;
        set;
    } = "";

    /// <summary>The URL of the player's avatar, and the short ID by which other players find them.</summary>
    [KeptAtSignOut] public string Avatar = "", ShortId = "";

    /// <summary>
    /// The account ID, which all of the player's rows contain as "userId"; empty if nobody is signed in.
    /// </summary>
    [KeptAtSignOut] public string ObjectId = "";

    /// <summary>The region of the servers that the player has chosen; empty before that choice.</summary>
    [KeptAtSignOut] public string FixedRegion = "";

    /// <summary>The player's tokens at the store, and the account ID to which the tokens belong.</summary>
    [KeptAtSignOut] public string TapAuthAccessToken = "", TapAuthMacKey = "", TapAuthOpenid = "";

    /// <summary>Whether this is the account of a build for testers.</summary>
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

    /// <summary>The look of the player's avatar in a large size; null until it has been loaded.</summary>
    public string? AvatarSprite;
    public int Coin => Account.coin;
    public int Voucher => Account.voucher;

    /// <summary>The balance of tickets.</summary>
    public int Cash => Account.cash;

    /// <summary>How often the player has changed their name.</summary>
    public int ChangeNameCount => Account.changeNameCount;

    /// <summary>How many changes of the name are free.</summary>
    public int FreeChangeNameCount => Account.freeChangeNameCount;

    /// <summary>How reliable the player is in matches. Some modes require a minimum.</summary>
    public int CreditScore => Store.GetOwn<Credit>().ScoreAt(DateTimeUtil.GetWorldTime());

    /// <summary>Seconds until the player may search for a match again.</summary>
    public float SuspensionTime => Math.Max(Store.GetOwn<Suspension>().SecondsLeft(DateTimeUtil.GetBeiJingTime()), 0);
    public int LadderScore => TapLeaderboard.FirstScore + (Store.GetOwn<PlayerProfile>().score ?? 0);

    /// <summary>The number of the player's rank; 1 is the lowest.</summary>
    public int qualifyingLevel => Store.GetOwn<PlayerRank>().level;
    public int PlayerLevel => Store.GetOwn<Experience>().xpLevel;
    public int PlayerXP => Store.GetOwn<Experience>().xpValue;

    /// <summary>The ranks, lowest first.</summary>
    public List<RankLevel> qualifyingConfigData => Store.Tiers;

    /// <summary>The statistics by which matchmaking finds players of similar experience.</summary>
    public MatchData matchData => Store.GetOwn<MatchStatistics>().matchData;

    /// <summary>The number of matches that the player has played.</summary>
    public int totalField => matchData.totalField;

    /// <summary>Whether the player has played only a few matches.</summary>
    public bool isRookie => MatchLevel.IsRookie(totalField);

    /// <summary>
    /// Whether the tutorial of the menu, and the tutorial match, are complete. True until the account has loaded, so
    /// that no tutorial begins before that.
    /// </summary>
    public bool isCompletedNoviceGuidance = true, isCompletedNoviceGuidanceGame = true;
    public DateTime monthlyCardEndTime => Store.GetOwn<MonthlyCard>().endTime ?? default;

    /// <summary>Today's tasks; null until they have been loaded.</summary>
    public DC? todaysChallenges => Store.Tasks;

    // ---- the player's possessions, and prices

    /// <summary>Whether the player owns a hero, by name.</summary>
    public Dictionary<string, bool> unlockHero => Account.unlockHero;

    /// <summary>Whether the player owns a skin, by keys such as "圣女_1".</summary>
    public Dictionary<string, bool> unlockSkin => Account.unlockSkins;

    /// <summary>Whether the player owns an emoticon, by key.</summary>
    public Dictionary<string, bool> unlockEmoticon => Account.unlockEmoticon;

    /// <summary>The skin that each hero wears; 0 for none.</summary>
    public Dictionary<string, int> skinSelectedIndex => Account.skinsIndex;
    public Prices Prices => Store.GetOwn<Prices>();

    /// <summary>The prices of heroes in coins.</summary>
    public Dictionary<string, int> herosPrice => Prices.heroPrice;

    /// <summary>The prices of heroes in vouchers.</summary>
    public Dictionary<string, int> heroVoucher => Prices.heroVoucher;
    public List<Discount> discounts => Prices.discounts;

    /// <summary>The prices of skins.</summary>
    public List<Skin> skinInfos => Prices.skins;
    public HeirloomInventory Heirlooms => Store.GetOwn<HeirloomInventory>();
    public SeasonPass Season => Store.GetOwn<SeasonPass>();

    /// <summary>
    /// When the player signed in, in UTC. Rewards of a period that has ended since then can still be claimed.
    /// </summary>
    public DateTime SignedInAt;

    /// <summary>The current state. Don't keep a reference: each action on the pet home replaces the object.</summary>
    public PetInfo petInfo => Store.GetOwn<PetInfo>();

    /// <summary>The stake on the dice board, which multiplies costs and rewards.</summary>
    public int DiceMultiple;

    /// <summary>The position of the marker on the dice board.</summary>
    public int CurrentDicePosition => petInfo.dicePosition;

    /// <summary>
    /// For each rarity, whether the player can draw cards for the collection. Nothing unlocks them yet, so the strip
    /// shows no such cards.
    /// </summary>
    public bool[] CollectRarityUnlocked = new bool[5];

    // ---- settings

    /// <summary>The player's own item builds by hero name.</summary>
    public Dictionary<string, string> preparation => Store.GetOwn<PlayerSettings>().preparation;

    /// <summary>The positions of the buttons in a match.</summary>
    public Dictionary<string, string> customLayout => Store.GetOwn<PlayerSettings>().customLayout;

    /// <summary>Whether the match history is hidden from other players.</summary>
    public bool hideRecord => Store.GetOwn<PrivacySettings>().hideRecord;

    // ---- other players

    /// <summary>Friends, and players from recent matches.</summary>
    public List<FriendRecord> friendInfos = [], recentlyInfos = [];

    /// <summary>Friend requests that the player hasn't answered yet.</summary>
    public List<FriendRequest> friendRequests = [];

    /// <summary>Whether the server has sent the friend list, which may be empty.</summary>
    public bool areFriendsKnown;

    /// <summary>The ranks of friends, by account ID.</summary>
    public Dictionary<string, PlayerRank> friendRankData = [];

    /// <summary>Returns the rank of a friend or of the player; 0 if there is none or it isn't known.</summary>
    public int RankOf(string player)
    {
        if (player == ObjectId && Store.GetOwn(PlayerRank.Class) != null) return qualifyingLevel;
        return friendRankData.GetValueOrDefault(player)?.level ?? 0;
    }

    /// <summary>The account IDs of players whom the player has blocked.</summary>
    public List<string> friendBlockList = [];

    /// <summary>Whether messages from this player are hidden: in rooms, in matches and in private chats.</summary>
    public bool HasBlocked(string player) => friendBlockList.Contains(player);

    /// <summary>Unused: <see cref="AsyncImageDownload"/> stores the images.</summary>
    public Dictionary<string, string> avatarSprites = [];

    /// <summary>The looks of the rank badges, lowest rank first.</summary>
    public List<string> rankingSmallIcons = [.. "1112223333444455555666667".Select(static badge => "rank/" + badge)];

    /// <summary>Whether the player is a chat moderator.</summary>
    public bool isChatAdministrators =>
        Store.GetGlobalRows(ChatModerators.Class)
            .FirstOrDefault(static row => row.Id == Cloud.Edition.ChatManagers)
            ?.As<ChatModerators>().administrators.Contains(ObjectId) == true;

    /// <summary>The time until which the player can't write messages.</summary>
    public DateTime endChatBannedTime => Mute.GetEnd(Store.GetOwn(Mute.Class), DateTimeUtil.GetWorldTime());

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

/// <summary>The store or publisher that sells this build.</summary>
public enum AppChannel { tap, vesk, oru, google, kestrane }

/// <summary>The payment service of this build; "empty" if players can't pay with real money.</summary>
public enum IapMode { empty, easy, tap, vesk, oru, kestrane }
