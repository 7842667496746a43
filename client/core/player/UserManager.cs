using System.Reflection;

namespace Velmora.Client;

/// <summary>
/// The signed-in player, as far as this device knows him. Created on first use, it lives as long as the program. What he owns
/// stands in his rows (<see cref="TapDataStorage.Own{T}"/>); what is most asked for has a name here, too.
/// </summary>
public sealed partial class UserManager
{
    static readonly PerGame<UserManager> own = new(static () => new());

    public static UserManager Instance => own.Value;

    static TapDataStorage Store => TapDataStorage.Instance;

    // ---- who it is, and what edition this is: these stay when somebody else signs in

    [Stays] public User? CurrentUser;

    /// <summary>As others see him now.</summary>
    public User? Me => CurrentUser == null ? null : CurrentUser with { Nickname = UserName, Avatar = Avatar };
    [Stays] public ChatClient? Chat;
    [Stays] public string UserName = "", Avatar = "", ShortId = "";

    /// <summary>The account's id, the "userId" of all its records. Empty: nobody is signed in.</summary>
    [Stays] public string ObjectId = "";
    [Stays] public string FixedRegion = "";
    [Stays] public string TapAuthAccessToken = "", TapAuthMacKey = "", TapAuthOpenid = "";
    [Stays] public bool isTestUsers;
    [Stays] public IapMode iapMode;
    [Stays] public AppChannel appChannel;

    /// <summary>This edition takes money. Otherwise home leads to nothing that is sold for it.</summary>
    public bool MayPay => iapMode != IapMode.empty;

    // ---- balances, counters, progress

    public Account Account => Store.Own<Account>();

    /// <summary>The id of his account's row; empty before it is known.</summary>
    public string userDataObjectId => Store.Own(Account.Class)?.Id ?? "";
    public string? AvatarSprite;
    public int Coin => Account.coin;
    public int Voucher => Account.voucher;
    public int Cash => Account.cash;
    public int ChangeNameCount => Account.changeNameCount;
    public int FreeChangeNameCount => Account.freeChangeNameCount;
    public int CreditScore => Store.Own<Credit>().At(DateTimeUtil.GetWorldTime());

    /// <summary>Seconds until he may search for a match again.</summary>
    public float SuspensionTime => Math.Max(Store.Own<Suspension>().Left(DateTimeUtil.GetBeiJingTime()), 0);
    public int LadderScore => TapLeaderboard.FirstScore + (Store.Own<Person>().score ?? 0);
    public int qualifyingLevel => Store.Own<PlayerRank>().level;
    public int PlayerLevel => Store.Own<Experience>().xpLevel;
    public int PlayerXP => Store.Own<Experience>().xpValue;

    /// <summary>The ranks, the lowest first.</summary>
    public List<Tier> qualifyingConfigData => Store.Tiers;

    /// <summary>By these numbers players of like experience meet.</summary>
    public MatchData matchData => Store.Own<Battles>().matchData;
    public int totalField => matchData.totalField;

    /// <summary>Has hardly played yet.</summary>
    public bool isRookie => MatchLevel.IsRookie(totalField);

    /// <summary>The menu's tutorial is done; the tutorial's match is done.</summary>
    public bool isCompletedNoviceGuidance = true, isCompletedNoviceGuidanceGame = true;
    public DateTime monthlyCardEndTime => Store.Own<MonthlyCard>().endTime ?? default;

    /// <summary>Null: nobody knows them yet.</summary>
    public DC? todaysChallenges => Store.Tasks;

    // ---- what he owns, and what things cost

    public Dictionary<string, bool> unlockHero => Account.unlockHero;
    public Dictionary<string, bool> unlockSkin => Account.unlockSkins;
    public Dictionary<string, bool> unlockEmoticon => Account.unlockEmoticon;
    public Dictionary<string, int> skinSelectedIndex => Account.skinsIndex;
    public Prices Prices => Store.Own<Prices>();
    public Dictionary<string, int> herosPrice => Prices.heroPrice;
    public Dictionary<string, int> heroVoucher => Prices.heroVoucher;
    public List<Discount> discounts => Prices.discounts;
    public List<Skin> skinInfos => Prices.skins;
    public Gear Gear => Store.Own<Gear>();
    public SeasonPass Season => Store.Own<SeasonPass>();

    /// <summary>When he signed in, by world time: what has ended since still waits for him.</summary>
    public DateTime Begun;

    /// <summary>As it is now. After each deed there is another one here, so nobody holds it.</summary>
    public PetInfo petInfo => Store.Own<PetInfo>();
    public int DiceMultiple;
    public int CurrentDicePosition => petInfo.dicePosition;
    public bool[] CollectRarityUnlocked = new bool[5];

    // ---- settings

    /// <summary>Own item builds, by the hero's name.</summary>
    public Dictionary<string, string> preparation => Store.Own<Custom>().preparation;
    public Dictionary<string, string> customLayout => Store.Own<Custom>().customLayout;
    public bool hideRecord => Store.Own<Permissions>().hideRecord;

    // ---- others

    public List<FriendRecord> friendInfos = [], recentlyInfos = [];

    /// <summary>Who would like to be a friend, and has no answer yet.</summary>
    public List<FriendRequest> friendRequests = [];

    /// <summary>The server has told who his friends are, if he has any.</summary>
    public bool areFriendsKnown;
    public Dictionary<string, PlayerRank> friendRankData = [];

    /// <summary>A friend's rank, or his own; 0: he has none, or nobody knows.</summary>
    public int RankOf(string player) =>
        player == ObjectId && Store.Own(PlayerRank.Class) != null ? qualifyingLevel : friendRankData.GetValueOrDefault(player)?.level ?? 0;
    public List<string> friendBlockList = [];

    /// <summary>Whatever he says, be it in a room, in a match or to this player alone: it isn't heard.</summary>
    public bool HasBlocked(string player) => friendBlockList.Contains(player);

    /// <summary>Looks of players, and of ranks, the lowest first: ready to be shown.</summary>
    public Dictionary<string, string> avatarSprites = [];
    public List<string> rankingSmallIcons = [.. "1112223333444455555666667".Select(static badge => "rank/" + badge)];
    public bool isChatAdministrators =>
        Store.Everybodys(Helpers.Class)
            .FirstOrDefault(static row => row.Id == Cloud.Edition.ChatManagers)?.As<Helpers>().administrators.Contains(ObjectId) == true;
    public DateTime endChatBannedTime => Mute.EndOf(Store.Own(Mute.Class), DateTimeUtil.GetWorldTime());

    /// <summary>Somebody signs in: nothing of who was here before may be taken for his own, and his own may have changed elsewhere.</summary>
    public void ForgetAccount()
    {
        var fresh = new UserManager();
        foreach (var field in typeof(UserManager).GetFields(BindingFlags.Instance | BindingFlags.Public | BindingFlags.NonPublic))
            if (!field.IsDefined(typeof(StaysAttribute))) field.SetValue(this, field.GetValue(fresh));
    }

    [AttributeUsage(AttributeTargets.Field)] sealed class StaysAttribute : Attribute;
}

/// <summary>Where this build is sold, and how it takes money.</summary>
public enum AppChannel { tap, vesk, oru, google, kestrane }
public enum IapMode { empty, easy, tap, vesk, oru, kestrane }
