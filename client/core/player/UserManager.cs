using System.Reflection;

namespace Velmora.Client;

/// <summary>
/// The signed-in player, as far as this device knows him. Created on first use, it lives as long as the program. Features
/// change their part here and write the matching record themselves.
/// </summary>
public sealed partial class UserManager
{
    static readonly Own<UserManager> own = new(static () => new());

    public static UserManager Instance => own.Value;

    // ---- who it is, and what edition this is: these stay when somebody else signs in

    [Stays] public User? CurrentUser;
    [Stays] public ChatClient? Chat;
    [Stays] public string UserName = "", Avatar = "", ShortId = "";

    /// <summary>The account's id, the "userId" of all its records. Empty: nobody is signed in.</summary>
    [Stays] public string ObjectId = "";
    [Stays] public string FixedRegion = "";
    [Stays] public string TapAuthAccessToken = "", TapAuthMacKey = "", TapAuthOpenid = "";
    [Stays] public bool isTestUsers;
    [Stays] public IapMode iapMode;
    [Stays] public AppChannel appChannel;

    // ---- balances, counters, progress

    public Account Account => TapDataStorage.Instance.Own<Account>();
    public string userDataObjectId = "";
    public string? AvatarSprite;
    public int Coin => Account.coin;
    public int Voucher => Account.voucher;
    public int Cash => Account.cash;
    public int ChangeNameCount => Account.changeNameCount;
    public int FreeChangeNameCount => Account.freeChangeNameCount;
    public int CreditScore;

    /// <summary>Seconds until he may search for a match again.</summary>
    public float SuspensionTime => TapDataStorage.Instance.SuspensionLeft;
    public int LadderScore, totalField, qualifyingLevel;
    public int PlayerLevel, PlayerXP, PlayerNextLevelXP;

    /// <summary>The ranks, the lowest first.</summary>
    public List<Row> qualifyingConfigData = [];

    /// <summary>Has hardly played yet.</summary>
    public bool isRookie;

    /// <summary>The menu's tutorial is done; the tutorial's match is done.</summary>
    public bool isCompletedNoviceGuidance = true, isCompletedNoviceGuidanceGame = true;
    public DateTime monthlyCardEndTime;
    public string monthlyCardCollectionDate = "";
    public Row? signInRewardsData;

    /// <summary>Null: nobody knows them yet.</summary>
    public DC? todaysChallenges => TapDataStorage.Instance.Tasks;

    // ---- what he owns, and what things cost

    public Dictionary<string, bool> unlockHero => Account.unlockHero;
    public Dictionary<string, bool> unlockSkin => Account.unlockSkins;
    public Dictionary<string, bool> unlockEmoticon => Account.unlockEmoticon;
    public Dictionary<string, int> skinSelectedIndex => Account.skinsIndex;
    public Prices Prices => TapDataStorage.Instance.Own<Prices>();
    public Dictionary<string, int> herosPrice => Prices.heroPrice;
    public Dictionary<string, int> heroVoucher => Prices.heroVoucher;
    public List<Discount> discounts => Prices.discounts;
    public List<Skin> skinInfos => Prices.skins;
    public Gear Gear => TapDataStorage.Instance.Own<Gear>();
    public SeasonPass Season => TapDataStorage.Instance.Own<SeasonPass>();

    /// <summary>Its number, as he signed in. 0: he hasn't come in yet.</summary>
    public int SeasonAtStart;

    /// <summary>As it is now. After each deed there is another one here, so nobody holds it.</summary>
    public PetInfo petInfo => TapDataStorage.Instance.Own<PetInfo>();
    public int DiceMultiple;
    public int CurrentDicePosition => petInfo.dicePosition;
    public bool[] CollectRarityUnlocked = new bool[5];

    // ---- settings and statistics

    /// <summary>Own item builds, by the hero's name.</summary>
    public Dictionary<string, string> preparation = [];
    public Dictionary<string, string> customLayout = [];
    public Dictionary<string, float> internalSetting = [];
    public Dictionary<string, int> matchData = [], rankingData = [];

    // ---- others

    public List<FriendRecord> friendInfos = [], recentlyInfos = [];

    /// <summary>The server has told who his friends are, if he has any.</summary>
    public bool areFriendsKnown;
    public Dictionary<string, Row> friendRankData = [];
    public List<string> friendBlockList = [];

    /// <summary>Looks of players, and of ranks, the lowest first: ready to be shown.</summary>
    public Dictionary<string, string> avatarSprites = [];
    public List<string> rankingSmallIcons = [.. "1112223333444455555666667".Select(static badge => "rank/" + badge)];
    public bool isChatAdministrators, hideRecord;
    public DateTime endChatBannedTime;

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
