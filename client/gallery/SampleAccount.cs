/*
 * Starts a server with a temporary database, signs a sample player in and writes rows straight
 * into the database, so that pages have content. SignIn runs in a fixed order: server, connection,
 * login, the other players, their friendship, and finally possessions, matches and replays. Reset
 * repeats the part that a player can use up. Much goes through static state, such as
 * Cloud.Connection, UserManager.Instance and ReplayDataManager, so a second account opened
 * meanwhile would take over the connection of the first. DisposeAsync must run to stop the server
 * and remove the folder.
 */
using System.Collections.Concurrent;
using Velmora.Client.Match;
using Velmora.Client.History;
using Velmora.Client.Shop;
using Velmora.Screen.Storage;
using Velmora.Server;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Gallery;

/// <summary>
/// The kinds of sample players: with a little of everything, with nothing, or with long names and high numbers.
/// </summary>
public enum SampleKind { Usual, Newcomer, Veteran }

/// <summary>
/// A player with sample data on a real server, which runs as long as the gallery: friends, some of them online, two
/// friend requests, mails, matches, coins and vouchers, heirlooms, a pet. All requests and purchases work.
/// </summary>
public sealed class SampleAccount : IAsyncDisposable
{
    /// <summary>
    /// The order matters: the first six become friends and the last two stay as open requests, and
    /// the index also picks the hero for the avatar. GameData.Heroes therefore needs at least as
    /// many entries as this table.
    /// </summary>
    static readonly (string Name, int Rank, int Stars, bool IsOnline)[] usualPlayers =
    [
        ("月下散步", 22, 3, true), ("橘子汽水", 18, 2, true), ("WhiskersOfDoom", 25, 12, true), ("屋顶邮差", 11, 1, true),
        ("三花队长", 14, 4, false), ("薄荷糖", 7, 0, false), ("小鱼干", 9, 2, false), ("PurrfectStorm", 16, 5, true),
    ];

    static readonly MatchModeType[] modes =
    [
        MatchModeType.Matching, MatchModeType.Qualifying, MatchModeType.Qualifying, MatchModeType.Matching,
        MatchModeType.AIMatching,
    ];

    // Some of these heirlooms can be upgraded, and some aren't in a set.
    static readonly (int Id, int Level, int Debris)[] heirlooms =
    [
        (101, 3, 12), (202, 4, 8), (301, 3, 2), (401, 2, 4), (402, 1, 7), (503, 1, 3), (601, 3, 0),
        (701, 2, 6), (702, 3, 24), (801, 3, 17), (901, 1, 9), (902, 1, 2),
    ];

    static readonly (string Title, string Text, int Coins)[] mails =
        [("奖励", "花园欢迎你。这些金币归你了", 500), ("公告", "小鱼干又换了地方", 0), ("补偿", "昨晚停电，抱歉", 200)];

    const int FriendCount = 6, MatchCount = 7;

    /// <summary>Factor for the rate limits: tests press a hundred buttons per second.</summary>
    const int RateLimitFactor = 1000;

    static readonly TimeSpan requestTimeout = TimeSpan.FromMinutes(5);

    /// <summary>The longest possible name without its last letter.</summary>
    const string LongName = "WWWWWWWWWWW";

    /// <summary>Factor for everything that a veteran owns.</summary>
    const int VeteranWealth = 1000;

    /// <summary>
    /// Read when the account is constructed, before RecordReplays changes both static values.
    /// DisposeAsync puts them back.
    /// </summary>
    readonly (string, bool) replaySettings = (ReplayDataManager.folderPath, ReplayDataManager.supportReplay);

    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora-gallery");
    /// <summary>
    /// The open connections of the other players. Reset sends new friend requests through them, and
    /// DisposeAsync closes them. AddPlayer runs for several players at once, hence its lock around
    /// adding.
    /// </summary>
    readonly List<Connection> players = [];

    /// <summary>The account IDs of the other players, by name.</summary>
    readonly ConcurrentDictionary<string, string> playerIds = [];
    readonly SampleKind kind;
    readonly string ownName;
    readonly (string Name, int Rank, int Stars, bool IsOnline)[] otherPlayers;
    VelmoraServer server = null!;
    SignIn signIn = null!;

    /// <summary>
    /// Prepares only the names. The server, signIn and Login stay null until SignIn has set them,
    /// so an instance is usable only when it comes from there.
    /// </summary>
    SampleAccount(SampleKind kind)
    {
        this.kind = kind;
        bool isLong = kind == SampleKind.Veteran;
        ownName = isLong ? LongName + 'W' : "喵小侠";
        // A veteran's other players get 'A' to 'H' as last letter. The names must differ, because
        // playerIds and AcceptFriends look players up by name.
        otherPlayers = kind switch
        {
            SampleKind.Newcomer => [],
            SampleKind.Veteran => [.. usualPlayers.Select(static (other, i) =>
                other with { Name = LongName + (char)('A' + i), Stars = other.Stars * VeteranWealth })],
            _ => usualPlayers,
        };
    }

    int WealthFactor => kind == SampleKind.Veteran ? VeteranWealth : 1;

    /// <summary>
    /// Texts that the client doesn't translate: the names of players, and the contents of mails.
    /// </summary>
    internal IEnumerable<string> PlayerTexts => otherPlayers.Concat(usualPlayers).Select(static other => other.Name)
        .Append(ownName)
        .Concat(mails.Select(static mail => mail.Text));

    public VelmoraServer Server => server;
    public LoginManager Login { get; private set; } = null!;

    string SecretsFile => Path.Combine(folder.FullName, "secrets.json");

    static TapDataStorage Store => TapDataStorage.Instance;
    static UserManager Player => UserManager.Instance;
    static TapFriendsAPI Social => TapFriendsAPI.Instance;

    /// <summary>Creates the account and signs in. Blocks until the account is ready.</summary>
    public static SampleAccount Open(App app) => MainLoop.Run(() => SignIn(app.Preferences));

    /// <summary>Runs a function on another device of the same player.</summary>
    /// <param name="preferences">the preferences file of this device</param>
    /// <param name="signIn">signs the player in on the other device; null to sign in at once</param>
    /// <param name="interceptor">see <see cref="Connection.Interceptor"/></param>
    internal Task<T> RunOnOtherDevice<T>(string preferences, Func<App, Task<T>> readState,
        Func<App, LoginManager, Task>? signIn = null,
        Func<Envelope, Func<Task<Response>>, Task<Response>>? interceptor = null) =>
        AnotherDevice.Run(preferences, SecretsFile, [server.Address], device =>
        {
            // AnotherDevice.Run has called GameInstance.StartNew by now, so the purchase mode and
            // the store are set again, as SignIn did for the first device.
            Player.iapMode = IapMode.tap;
            TapIAP.Instance.Connect(new SimulatedStore(device.Preferences));
            return readState(device);
        }, signIn, interceptor);

    public void Close() => MainLoop.Run(() => DisposeAsync().AsTask());

    /// <param name="interceptor">see <see cref="Connection.Interceptor"/></param>
    public static async Task<SampleAccount> SignIn(Preferences preferences, SampleKind kind = SampleKind.Usual,
        Func<Envelope, Func<Task<Response>>, Task<Response>>? interceptor = null)
    {
        var account = new SampleAccount(kind);
        account.server = await Task.Run(() => VelmoraServer.Start(new()
        {
            Database = Path.Combine(account.folder.FullName, "velmora.db"), HasStandIns = true,
            RateLimitFactor = RateLimitFactor, Content = static () => Task.FromResult(GameData.Content)
        }));
        Cloud.Connection = new(account.server.Address)
        {
            RequestTimeout = requestTimeout, Interceptor = interceptor ?? (static (_, send) => send()),
        };
        account.signIn = new(new Secrets(account.SecretsFile));
        account.Login = new(account.signIn, preferences);
        bool isSignedIn = await account.Login.Start();
        if (!isSignedIn) throw new InvalidOperationException("the sample account can't sign in");
        Player.iapMode = IapMode.tap;
        TapIAP.Instance.Connect(new SimulatedStore(preferences));
        await account.server.OverwriteRow(Player.ObjectId, (PlayerProfile row) => row.nickname = account.ownName);
        await account.server.OverwriteRow(Player.ObjectId, (Account row) =>
        {
            row.userName = account.ownName;
            row.isCompletedNoviceGuidance = true;
        });
        // The other players must be complete before the next steps: AcceptFriends needs their
        // requests, and AddMatches reads their IDs from playerIds.
        await Task.WhenAll(account.otherPlayers.Select(account.AddPlayer));
        await account.AcceptFriends();
        Player.isCompletedNoviceGuidance = true;
        // A newcomer has no other players, and AddMatches would fail for lack of them: it takes
        // indexes modulo otherPlayers.Length, which would divide by zero. RecordReplays is
        // synchronous, so Task.Run keeps it from holding up the caller.
        if (kind != SampleKind.Newcomer)
            await Task.WhenAll(account.Refill(), account.AddMatches(), Task.Run(account.RecordReplays));
        return account;
    }

    Task Refill() => Task.WhenAll(AddOwnRows(), SampleRewards.AddTo(server), SendMails());

    /// <summary>
    /// Restores what the player may have spent or lost. Each call switches between the player's first week and a later
    /// one, which have different rewards.
    /// </summary>
    internal async Task Reset()
    {
        // Read before the refill starts, and applied only after it has finished, because both
        // write to the player's Account row.
        bool isNew = !Player.Account.isfirstWeekRewards;
        var blockList = await Social.QueryBlockList() ?? [];
        foreach (var blockedPlayer in blockList) await Social.UnblockFriend(blockedPlayer.User.Id);
        var refill = Refill();
        // Everyone asks again, including those who still are friends. The query is lazy: the
        // requests go out when the array for WhenAll is built, after the refill has started.
        var requests = players.Select(static connection =>
            Cloud.RunAndLogErrors(() => connection.Request(new AskFriendship(Id: Player.ObjectId))));
        await Task.WhenAll([refill, .. requests]);
        await AcceptFriends();
        if (isNew)
            await server.OverwriteRow(Player.ObjectId, static (Account account) =>
            {
                account.isfirstWeekRewards = true;
                account.firstWeekRewardsSignInDay = 2;
            });
        await Store.LoadAll();
    }

    /// <summary>Accepts friend requests until the player has the usual number of friends.</summary>
    async Task AcceptFriends()
    {
        var requests = await Social.QueryFriendRequestList() ?? [];
        // Requests can arrive in any order, since the players are added at the same time, so they
        // are sorted by the table. With no friends yet, six of eight are accepted; with four left,
        // Take(2) adds two. A count of zero or less takes none.
        var firstRequests =
            requests.OrderBy(request => Array.FindIndex(otherPlayers, o => o.Name == request.From.Nickname))
            .Take(FriendCount - Player.friendInfos.Count);
        foreach (var request in firstRequests) Social.ReplyFriendshipRequest(request, TapFriendsAPI.ReplyType.Accept);
        // The replies wait in the outbox. They have to be delivered before the friend list is
        // loaded, or it would lack the new friends.
        await Outbox.Instance.Deliver();
        await Social.InitFriendInfos();
    }

    /// <summary>Adds another player, who sends a friend request.</summary>
    async Task AddPlayer((string Name, int Rank, int Stars, bool IsOnline) other)
    {
        var connection = new Connection(server.Address) { RequestTimeout = requestTimeout };
        lock (players) players.Add(connection);
        var user = await connection.SignIn(DeviceKey.Create(), isNew: true);
        playerIds[other.Name] = user.Id;
        string face = RandomAvatarData.AddressPrefix + GameData.Heroes[Array.IndexOf(otherPlayers, other)].Folder;
        await server.OverwriteRow(user.Id, (Account account) =>
        {
            account.userName = other.Name;
            account.userAvatar = face;
            account.coin = 800;
        });
        await server.OverwriteRow(user.Id, (PlayerRank rank) =>
        {
            rank.userName = other.Name;
            rank.userAvatar = face;
            rank.Rank = new(other.Rank, other.Stars, Integral: 60, ConsecutiveWins: 0, MaxLevel: other.Rank);
        });
        await server.OverwriteRow<PetStories>(user.Id, stories => SamplePet.AddStories(stories, other.Rank));
        await server.OverwriteRow(user.Id, (PlayerProfile profile) =>
        {
            profile.nickname = other.Name;
            profile.avatar = face;
            profile.win = 1;
            profile.score = 3 + other.Rank % 5;
        });
        // The search begins an hour in the future, so that pages always show a duration of one minute.
        string? status = (other.Rank % 4) switch
        {
            1 => "房间中",
            2 => $"匹配&{DateTimeUtil.GetSecondsTimestamp() + 3600}",
            _ => null,
        };
        // The remainder of the rank by 4 chose the status: 25 and 9 are in a room, 22, 18 and 14
        // are searching, and 11, 7 and 16 have none.
        var presence = new SetPresence(other.IsOnline, new() { ["status"] = status });
        await connection.Request(presence);
        // Sends the same presence after each reconnection, with the search time computed above,
        // not a new one.
        connection.Reconnected += () => _ = Cloud.RunAndLogErrors(() => connection.Request(presence));
        // Comes after the rows, because AcceptFriends recognizes the sender by the nickname
        // written there.
        await connection.Request(new AskFriendship(Id: Player.ObjectId));
    }

    async Task AddOwnRows()
    {
        var heroes = GameData.Heroes.ToDictionary(static hero => hero.HeroName, IsUnlocked);
        await server.OverwriteRow<Account>(Player.ObjectId, account =>
        {
            account.coin = 12480 * WealthFactor;
            account.cash = 900 * WealthFactor;
            account.voucher = 330;
            account.unlockHero = heroes;
            // The last skin is for a hero that the player doesn't own.
            string lockedHero = heroes.First(static hero => !hero.Value).Key;
            // The query for the locked hero throws if the player owns them all, so GameData needs
            // at least one hero that IsUnlocked refuses.
            string[] skins = ["圣女_1", "电猫_1", "悟空_1", lockedHero + "_1"];
            account.unlockSkins = skins.ToDictionary(static skin => skin, static _ => true);
        });
        await server.OverwriteRow<HeirloomInventory>(Player.ObjectId, inventory =>
        {
            inventory.keyCount = 95 * WealthFactor;
            inventory.infos = [.. heirlooms.Select(static piece =>
                new InheritInfo { id = piece.Id, level = piece.Level, debris = piece.Debris })];
            // Nine places, and the place follows the hundreds of the ID: 402 is at index 3 and 901
            // at index 8. Each ID used is also in the table of heirlooms above; 0 leaves a place
            // empty.
            inventory.inheritPageInfos[0].ids = [101, 202, 301, 401, 503, 601, 702, 801, 0];
            inventory.inheritPageInfos[1].ids = [0, 0, 0, 402, 0, 0, 701, 0, 901];
        });
        await server.OverwriteRow(Player.ObjectId, (PlayerRank rank) =>
        {
            rank.userName = ownName;
            rank.userAvatar = Player.Avatar;
            rank.Rank = new(Level: 11, Stars: 2, Integral: 85, ConsecutiveWins: 1, MaxLevel: 11);
        });
        await server.OverwriteRow<PetInfo>(Player.ObjectId, home => SamplePet.Furnish(home, WealthFactor));
        await server.OverwriteRow<PetStories>(Player.ObjectId, SamplePet.AddStories);
        // The rows were changed directly on the server, so the client has to load them again to
        // show them.
        await Store.LoadAll();
    }

    /// <summary>
    /// Returns whether the player owns a hero. The last third of the heroes and all heroes on sale are locked, unless
    /// they have no price.
    /// </summary>
    static bool IsUnlocked(HeroInfo hero)
    {
        if (hero.Price == null) return true;
        bool isOnSale = Player.discounts.Exists(offer => offer.name == hero.HeroName);
        // The product is computed first, then divided without a remainder: of 20 heroes, 40 / 3
        // gives 13, so indexes 0 to 12 are unlocked unless on sale.
        return hero.Index < GameData.Heroes.Length * 2 / 3 && !isOnSale;
    }

    async Task SendMails()
    {
        foreach (var (title, text, coins) in mails)
            await server.OverwriteRow(Player.ObjectId, (PlayerMail mail) =>
            {
                mail.title = title;
                mail.content = text;
                mail.rewardType = coins > 0 ? 1 : 0;
                mail.rewardContent = $"{coins}";
            });
    }

    async Task AddMatches()
    {
        for (int i = 0; i < MatchCount; i++)
        {
            // Seat 0 is the sample player. The others shift by one from match to match: in match
            // 1, seat 3 gets entry 4 of otherPlayers. With eight entries, nobody appears twice in
            // a match.
            var team = Enumerable.Range(0, 6).Select(seat => new PlayerInfo
            {
                userName = seat == 0 ? ownName : otherPlayers[(seat + i) % otherPlayers.Length].Name,
                userId = seat == 0 ? Player.ObjectId : playerIds[otherPlayers[(seat + i) % otherPlayers.Length].Name],
                heroGuid = Hero(i + seat), level = 12 - seat % 3,
                kda = $"{seat + i}/{seat}/{9 - seat}", score = 12 - seat, isMvp = seat == 0,
                equipmentId = "1301/1304/2302/4201/",
                damage = 9000 - 900 * seat, damagePercentVal = .3f,
                sufferDamage = 7000, sufferDamagePercentVal = .3f,
                coin = 6100 - 300 * seat, coinPercentVal = .3f,
            }).ToArray();
            // The details go first, because the history entry below stores the returned value to
            // refer to them.
            string match = await server.OverwriteRow("", (MatchHistoryDetails details) =>
            {
                details.totalScore = "23/17";
                details.TeamA = PlayerInfo.Join(team[..3]);
                details.TeamB = PlayerInfo.Join(team[3..]);
                details.winTeam = i % 2;
                details.gameDuration = 780 + 40 * i;
            });
            await server.OverwriteRow(Player.ObjectId, (MatchHistoryEntry entry) =>
            {
                entry.userName = ownName;
                entry.competitionInfoId = match;
                entry.heroGuid = Hero(i);
                entry.type = modes[i % modes.Length].ToString();
                entry.isFinish = true;
                // Must agree with winTeam above: the player sits in TeamA, so an even match has
                // winTeam 0 and counts as won. The duration has to be the same in both rows as
                // well.
                entry.isWin = i % 2 == 0;
                entry.isMvp = i % 3 == 0;
                entry.kda = team[0].kda;
                entry.equipmentId = team[0].equipmentId;
                entry.gameDuration = 780 + 40 * i;
                entry.score = 12 - i;
            });
        }

        static long Hero(int number) => GameData.Heroes[number % GameData.Heroes.Length].Player.Id;
    }

    /// <summary>Records the beginning of two matches between bots.</summary>
    void RecordReplays()
    {
        // Puts the recordings into the temporary folder, which DisposeAsync deletes. The setting
        // is static and stays changed until then.
        ReplayDataManager.folderPath = Path.Combine(folder.FullName, "Replay");
        ReplayDataManager.supportReplay = true;
        for (int seed = 1; seed <= 2; seed++)
        {
            var config = LocalMatch.CreateConfig(MatchModeType.CreateRoom, 0, seed, "zh-CN");
            using var match = new LocalSession(GameData.Content.NewMatch(config));
            ReplayDataManager.CollectChecksums(match);
            // Plays 20 seconds of match time: at 30 ticks per second, that would be 600 ticks.
            // Collecting starts before the first tick, and the export follows the last one.
            for (int tick = 0; tick < 20 * match.Setup.TickRate; tick++) match.RunTick();
            ReplayDataManager.ExportDialogReplayAndDB(match);
        }
    }

    public async ValueTask DisposeAsync()
    {
        // The order matters: signing out needs the connection and the server, the clients close
        // before the server stops, and the folder goes last because the database lies in it.
        await signIn.SignOut();
        foreach (var connection in players) await connection.DisposeAsync();
        await Cloud.Connection.DisposeAsync();
        await server.DisposeAsync();
        (ReplayDataManager.folderPath, ReplayDataManager.supportReplay) = replaySettings;
        folder.Delete(true);
    }
}
