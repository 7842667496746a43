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
/// What the sample player has: a little of everything, nothing at all, or long names and high numbers everywhere.
/// </summary>
public enum Sample { Usual, Newcomer, Veteran }

/// <summary>
/// A player with some history, on a server that runs as long as the gallery: friends, some of them online, two friend
/// requests, mails, matches, coins and vouchers, heirlooms, a pet. Everything that a screen reads or buys is real.
/// </summary>
public sealed class SampleAccount : IAsyncDisposable
{
    // Nickname, rank, stars, and whether the player is online.
    static readonly (string Name, int Rank, int Stars, bool IsThere)[] usual =
        [("月下散步", 22, 3, true), ("橘子汽水", 18, 2, true), ("WhiskersOfDoom", 25, 12, true), ("屋顶邮差", 11, 1, true),
            ("三花队长", 14, 4, false),
            ("薄荷糖", 7, 0, false), ("小鱼干", 9, 2, false), ("PurrfectStorm", 16, 5, true)];

    static readonly MatchModeType[] modes =
        [MatchModeType.Matching, MatchModeType.Qualifying, MatchModeType.Qualifying, MatchModeType.Matching,
            MatchModeType.AIMatching];

    // Some can be upgraded, and some aren't in a set.
    static readonly (int Id, int Level, int Debris)[] heirlooms =
        [(101, 3, 12), (202, 4, 8), (301, 3, 2), (401, 2, 4), (402, 1, 7), (503, 1, 3), (601, 3, 0),
            (701, 2, 6), (702, 3, 24), (801, 3, 17), (901, 1, 9), (902, 1, 2)];

    static readonly (string Title, string Text, int Coins)[] mails =
        [("奖励", "花园欢迎你。这些金币归你了", 500), ("公告", "小鱼干又换了地方", 0), ("补偿", "昨晚停电，抱歉", 200)];

    const int Friends = 6, Matches = 7;

    /// <summary>Factor for the rate limits: tests press a hundred buttons per second.</summary>
    const int Speed = 1000;

    static readonly TimeSpan answerTimeout = TimeSpan.FromMinutes(5);

    /// <summary>The longest possible name without its last letter.</summary>
    const string Long = "WWWWWWWWWWW";

    /// <summary>Factor for everything that a veteran owns.</summary>
    const int Wealth = 1000;

    readonly (string, bool) replaySettings = (ReplayDataManager.folderPath, ReplayDataManager.supportReplay);

    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora-gallery");
    readonly List<Connection> players = [];
    readonly ConcurrentDictionary<string, string> ids = [];
    readonly Sample kind;
    readonly string own;
    readonly (string Name, int Rank, int Stars, bool IsThere)[] others;
    VelmoraServer server = null!;
    SignIn device = null!;

    SampleAccount(Sample kind)
    {
        this.kind = kind;
        bool isLong = kind == Sample.Veteran;
        own = isLong ? Long + 'W' : "喵小侠";
        others = kind == Sample.Newcomer ? [] : !isLong ? usual
            : [.. usual.Select(static (other, i) => other with { Name = Long + (char)('A' + i),
                Stars = other.Stars * Wealth })];
    }

    int Times => kind == Sample.Veteran ? Wealth : 1;

    /// <summary>
    /// Texts that aren't the client's own: names, including those in the samples of the tables, and the contents of
    /// mails.
    /// </summary>
    public IEnumerable<string> Written => others.Concat(usual).Select(static other => other.Name).Append(own)
        .Concat(mails.Select(static mail => mail.Text));

    public VelmoraServer Server => server;
    public LoginManager Login { get; private set; } = null!;

    string Keys => Path.Combine(folder.FullName, "secrets.json");

    static TapDataStorage Store => TapDataStorage.Instance;
    static UserManager CurrentUser => UserManager.Instance;
    static TapFriendsAPI Social => TapFriendsAPI.Instance;

    /// <summary>Signs in, for programs with a window. Returns when the account is ready.</summary>
    public static SampleAccount Open(App app) => MainLoop.Run(() => SignIn(app.Preferences));

    /// <summary>Lets the same player look at another device.</summary>
    /// <param name="arrive">see <see cref="AnotherDevice"/>, also for the other parameters</param>
    internal Task<T> RunOnOtherDevice<T>(string preferences, Func<App, Task<T>> look,
        Func<App, LoginManager, Task>? arrive = null,
        Func<Envelope, Func<Task<Response>>, Task<Response>>? interceptor = null) =>
        AnotherDevice.Run(preferences, Keys, [server.Address], device =>
        {
            CurrentUser.iapMode = IapMode.tap;
            TapIAP.Instance.Connect(new SimulatedStore(device.Preferences));
            return look(device);
        }, arrive, interceptor);

    public void Close() => MainLoop.Run(() => DisposeAsync().AsTask());

    /// <param name="interceptor">see <see cref="Connection.Interceptor"/></param>
    public static async Task<SampleAccount> SignIn(Preferences preferences, Sample kind = Sample.Usual,
        Func<Envelope, Func<Task<Response>>, Task<Response>>? interceptor = null)
    {
        var account = new SampleAccount(kind);
        account.server = await Task.Run(() => VelmoraServer.Start(new()
        {
            Database = Path.Combine(account.folder.FullName, "velmora.db"), HasStandIns = true, RateLimitFactor = Speed,
            Content = static () => Task.FromResult(GameData.Content)
        }));
        Cloud.Connection = new(account.server.Address) { RequestTimeout = answerTimeout,
            Interceptor = interceptor ?? (static (_, send) => send()) };
        account.device = new(new Secrets(account.Keys));
        account.Login = new(account.device, preferences);
        if (!await account.Login.Start()) throw new InvalidOperationException("the sample account can't sign in");
        CurrentUser.iapMode = IapMode.tap;
        TapIAP.Instance.Connect(new SimulatedStore(preferences));
        CurrentUser.UserName = account.own;
        await account.server.OverwriteRow(CurrentUser.ObjectId, (PlayerProfile mine) => mine.nickname = account.own);
        await account.server.OverwriteRow(CurrentUser.ObjectId,
            (Account mine) => (mine.userName, mine.isCompletedNoviceGuidance) = (account.own, true));
        await Task.WhenAll(account.others.Select(account.AddPlayer));
        await account.AcceptFriends();
        CurrentUser.isCompletedNoviceGuidance = true;
        if (kind != Sample.Newcomer) await Task.WhenAll(account.Refill(), account.Play(),
            Task.Run(account.RecordReplays));
        return account;
    }

    Task Refill() => Task.WhenAll(AddOwnRows(), SampleRewards.AddTo(server), Write());

    /// <summary>
    /// Restores what the player may have spent or lost. If it was the player's first week, it isn't any more, and the
    /// other way round.
    /// </summary>
    internal async Task BeginAgain()
    {
        bool isNew = !CurrentUser.Account.isfirstWeekRewards;
        foreach (var blocked in await Social.QueryBlockList() ?? []) await Social.UnblockFriend(blocked.User.Id);
        await Task.WhenAll([Refill(), .. players.Select(connection =>
            Cloud.RunAndLogErrors(() => connection.Request(new RequestFriendship(Id: CurrentUser.ObjectId))))]);
        await AcceptFriends();
        if (isNew)
            await server.OverwriteRow(CurrentUser.ObjectId, static (Account account) =>
                (account.isfirstWeekRewards, account.firstWeekRewardsSignInDay) = (true, 2));
        await Store.LoadAll();
    }

    /// <summary>Accepts the first friend requests.</summary>
    async Task AcceptFriends()
    {
        foreach (var request in (await Social.QueryFriendRequestList()
            ?? []).OrderBy(r => Array.FindIndex(others, o => o.Name == r.From.Nickname))
            .Take(Friends - CurrentUser.friendInfos.Count))
            Social.ReplyFriendshipRequest(request, TapFriendsAPI.ReplyType.Accept);
        await Outbox.Instance.Deliver();
        await Social.InitFriendInfos();
    }

    /// <summary>Adds another player, who sends a friend request.</summary>
    async Task AddPlayer((string Name, int Rank, int Stars, bool IsThere) other)
    {
        var connection = new Connection(server.Address) { RequestTimeout = answerTimeout };
        lock (players) players.Add(connection);
        var user = await connection.SignIn(DeviceKey.Create(), isNew: true);
        ids[other.Name] = user.Id;
        string face = RandomAvatarData.AddressPrefix + GameData.Heroes[Array.IndexOf(others, other)].Folder;
        await server.OverwriteRow(user.Id,
            (Account account) => (account.userName, account.userAvatar, account.coin) = (other.Name, face, 800));
        var reached = new Rank(other.Rank, other.Stars, Integral: 60, ConsecutiveWins: 0, MaxLevel: other.Rank);
        await server.OverwriteRow(user.Id,
            (PlayerRank rank) => (rank.userName, rank.userAvatar, rank.Rank) = (other.Name, face, reached));
        await server.OverwriteRow<PetStories>(user.Id, stories => SamplePet.AddStories(stories, other.Rank));
        await server.OverwriteRow(user.Id,
            (PlayerProfile profile) => (profile.nickname, profile.avatar, profile.win, profile.score) =
                (other.Name, face, 1, 3 + other.Rank % 5));
        await connection.Request(new SetPresence(other.IsThere,
            new() { ["status"] = (other.Rank % 4) switch { 1 => "房间中", 2 => "匹配&" + DateTimeUtil.GetSecondsTimestamp(),
                _ => null } }));
        await connection.Request(new RequestFriendship(Id: CurrentUser.ObjectId));
    }

    async Task AddOwnRows()
    {
        // The last third of the heroes and those on sale are still locked, if they have a price.
        var heroes = GameData.Heroes.ToDictionary(static hero => hero.HeroName,
            hero => hero.Index < GameData.Heroes.Length * 2 / 3
                && !CurrentUser.discounts.Exists(offer => offer.name == hero.HeroName) || hero.Price == null);
        await server.OverwriteRow<Account>(CurrentUser.ObjectId, account =>
        {
            account.coin = 12480 * Times;
            account.cash = 900 * Times;
            account.voucher = 330;
            account.unlockHero = heroes;
            // A skin for a hero that the player doesn't own yet.
            string missing = heroes.First(static hero => !hero.Value).Key;
            account.unlockSkins = ((string[])["圣女_1", "电猫_1", "悟空_1", missing + "_1"]).ToDictionary(static skin => skin,
                static _ => true);
        });
        await server.OverwriteRow<HeirloomInventory>(CurrentUser.ObjectId, inventory =>
        {
            inventory.keyCount = 95 * Times;
            inventory.infos = [.. heirlooms.Select(static piece => new InheritInfo { id = piece.Id, level = piece.Level,
                debris = piece.Debris })];
            inventory.inheritPageInfos[0].ids = [101, 202, 301, 401, 503, 601, 702, 801, 0];
            inventory.inheritPageInfos[1].ids = [0, 0, 0, 402, 0, 0, 701, 0, 901];
        });
        var reached = new Rank(Level: 11, Stars: 2, Integral: 85, ConsecutiveWins: 1, MaxLevel: 11);
        await server.OverwriteRow(CurrentUser.ObjectId,
            (PlayerRank rank) => (rank.userName, rank.userAvatar, rank.Rank) = (own, CurrentUser.Avatar, reached));
        await server.OverwriteRow<PetInfo>(CurrentUser.ObjectId, home => SamplePet.Furnish(home, Times));
        await server.OverwriteRow<PetStories>(CurrentUser.ObjectId, SamplePet.AddStories);
        await Store.LoadAll();
    }

    /// <summary>Sends the mails.</summary>
    async Task Write()
    {
        foreach (var (title, text, coins) in mails)
            await server.OverwriteRow(CurrentUser.ObjectId,
                (PlayerMail mail) => (mail.title, mail.content, mail.rewardType, mail.rewardContent) =
                    (title, text, coins > 0 ? 1 : 0, $"{coins}"));
    }

    async Task Play()
    {
        for (int i = 0; i < Matches; i++)
        {
            var team = Enumerable.Range(0, 6).Select(seat => new PlayerInfo
            {
                userName = seat == 0 ? CurrentUser.UserName : others[(seat + i) % others.Length].Name,
                userId = seat == 0 ? CurrentUser.ObjectId : ids[others[(seat + i) % others.Length].Name],
                heroGuid = Hero(i + seat),
                kda = $"{seat + i}/{seat}/{9 - seat}",
                equipmentId = "1301/1304/2302/4201/", score = 12 - seat, isMvp = seat == 0, damage = 9000 - 900 * seat,
                sufferDamage = 7000,
                coin = 6100 - 300 * seat, level = 12 - seat % 3,
                damagePercentVal = .3f, sufferDamagePercentVal = .3f, coinPercentVal = .3f
            }).ToArray();
            string match = await server.OverwriteRow("", (MatchHistoryDetails all) =>
            {
                all.totalScore = "23/17";
                all.TeamA = PlayerInfo.Join(team[..3]);
                all.TeamB = PlayerInfo.Join(team[3..]);
                (all.winTeam, all.gameDuration) = (i % 2, 780 + 40 * i);
            });
            await server.OverwriteRow(CurrentUser.ObjectId, (MatchHistoryEntry entry) =>
            {
                (entry.userName, entry.competitionInfoId, entry.heroGuid, entry.type) =
                    (CurrentUser.UserName, match, Hero(i), modes[i % modes.Length].ToString());
                entry.isFinish = true;
                entry.isWin = i % 2 == 0;
                entry.isMvp = i % 3 == 0;
                entry.kda = team[0].kda;
                entry.equipmentId = team[0].equipmentId;
                (entry.gameDuration, entry.score) = (780 + 40 * i, 12 - i);
            });
        }

        static long Hero(int number) => GameData.Heroes[number % GameData.Heroes.Length].Player.Id;
    }

    /// <summary>Records the beginning of two matches between bots.</summary>
    void RecordReplays()
    {
        ReplayDataManager.folderPath = Path.Combine(folder.FullName, "Replay");
        ReplayDataManager.supportReplay = true;
        for (int seed = 1; seed <= 2; seed++)
        {
            var config = LocalMatch.Settings(MatchModeType.CreateRoom, 0, seed, "zh-CN");
            using var match = new LocalSession(GameData.Content.NewMatch(config));
            ReplayDataManager.CollectChecksums(match);
            for (int tick = 0; tick < 20 * match.Setup.TickRate; tick++) match.RunTick();
            ReplayDataManager.ExportDialogReplayAndDB(match);
        }
    }

    public async ValueTask DisposeAsync()
    {
        await device.SignOut();
        foreach (var connection in players) await connection.DisposeAsync();
        await Cloud.Connection.DisposeAsync();
        await server.DisposeAsync();
        (ReplayDataManager.folderPath, ReplayDataManager.supportReplay) = replaySettings;
        folder.Delete(true);
    }
}
