using System.Diagnostics;
using System.Text.Json;
using Velmora.Client;
using Velmora.Client.Core;
using Velmora.Client.Match;
using Velmora.Client.Rewards;
using Velmora.Screen;
using Velmora.Screen.Storage;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>
/// Simulates a player's life, day by day, with the code of the client: the player signs in, plays, claims rewards,
/// spends them, and records all changes of their balances. Some requests and responses are lost.
/// </summary>
/// <param name="speed">factor by which the player searches and chooses heroes faster than people</param>
sealed partial class MonthPlayer(int number, int seed, int speed, MatchFinisher finisher, MonthReport report)
{
    public const string DoneMark = "DONE", ReportMark = "REPORT ", ReadyMark = "HERE", MatchMark = "MATCH ";
    public const string DayWord = "day", LeadsWord = "leads", FollowsWord = "follows", AloneWord = "alone",
        EndWord = "end";

    const int FramesPerSecond = 15, PollMilliseconds = 50;
    const int LosesOneIn = 40;          // one request in forty fails, because it or its response is lost

    /// <summary>Errors of the clock on the player's own machine. They change from day to day.</summary>
    static readonly TimeSpan[] clockErrors =
        [default, default, TimeSpan.FromHours(1), default, TimeSpan.FromDays(365), default, TimeSpan.FromHours(-1)];

    readonly Random random = new(seed);
    readonly App app = new(new Preferences(UserFolder.Combine("preferences.json")), silent: true);
    readonly AdjustableClock clock = new();
    readonly BalanceTracker balances = new();
    LoginManager login = null!;
    int lostMessages;

    /// <summary>The daily rewards that the player has got, each with its day.</summary>
    readonly HashSet<string> dailyRewards = [];

    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    public int Run(Uri[] servers) => MainLoop.Run(async () =>
    {
        DateTimeUtil.Clock = clock;
        this.servers = servers;
        Cloud.Connection = new(Task.FromResult(servers)) { Interceptor = SendOverBadConnection };
        OpenShop();
        LocalizationUtil.Use(app.Texts);
        GameScene.CreateNextScene = static () => new PlayerWithoutWindow.Menu();
        login = new(new(WindowFiles.OfThisWindow.Secrets()), app.Preferences);
        _ = RunUpdates();
        while ((await ReadLine()).Split(' ') is [DayWord, var day, var role, ..] lineParts)
        {
            clock.TimeAhead = new(long.Parse(day));
            clock.Error = clockErrors[(number + clock.Days) % clockErrors.Length];
            await SignIn();
            await LiveDay(role, lineParts.ElementAtOrDefault(3));
            await RecordMessages();
            await login.SignOut();
            Console.WriteLine(DoneMark);
        }
        await SignIn();
        await ClaimMail();
        await CollectPurchases();
        await RecordMessages();
        report.Errors.AddRange(await balances.FindDifferences());
        CompleteReport();
        Console.WriteLine(ReportMark + JsonSerializer.Serialize(report));
        return 0;
    });

    /// <summary>
    /// Reads the next instruction of the main process. If the main process has ended, this process ends, too.
    /// </summary>
    static async Task<string> ReadLine()
    {
        if (await Task.Run(Console.ReadLine) is { } line) return line;
        Environment.Exit(1);
        return "";
    }

    /// <summary>Updates the client as the window does, but lets time pass faster.</summary>
    async Task RunUpdates()
    {
        for (long lastUpdate = Stopwatch.GetTimestamp(); ;)
        {
            await Task.Delay(1000 / FramesPerSecond);
            float time = (float)Stopwatch.GetElapsedTime(lastUpdate).TotalSeconds * speed;
            lastUpdate = Stopwatch.GetTimestamp();
            app.Update(time);
            matchPlayer?.Update(time);
        }
    }

    /// <summary>Simulates a bad connection that loses some requests, and some responses.</summary>
    async Task<Response> SendOverBadConnection(Envelope envelope, Func<Task<Response>> send)
    {
        // 0: the request is lost; 1: the response is lost
        int luck = Random.Shared.Next(2 * LosesOneIn);
        if (luck < 2) Interlocked.Increment(ref lostMessages);
        if (luck == 0) throw new IOException("the request was lost");
        var response = await send();
        return luck == 1 ? throw new IOException("the response was lost") : response;
    }

    /// <summary>Tries to sign in until it succeeds, because the server may be restarting.</summary>
    async Task SignIn()
    {
        while (!await login.TryAgain()) await Task.Delay(500);
        if (!balances.HasBegun)
        {
            await Store.Execute(new CompleteTutorial());
            Player.isCompletedNoviceGuidance = true;
            Player.isCompletedNoviceGuidanceGame = true;
            await balances.Begin();
            Console.WriteLine(PlayerWithoutWindow.IdMark + Player.ObjectId);
        }
        app.Scenes.Load(new PlayerWithoutWindow.Menu());
        while (MenuManager.Instance == null) await Task.Delay(PollMilliseconds);
        await chatLog.Open();
    }

    /// <param name="friend">account ID of the friend whom the player leads</param>
    async Task LiveDay(string role, string? friend)
    {
        report.Days++;
        await ClaimDailyRewards();
        await ClaimMail();
        await CompareScreens("the daily gifts");
        for (int i = 0; i < report.Matches; i++)
        {
            await WaitForOthers();
            if (i == 0 && role is LeadsWord or FollowsWord)
                await Play(MatchModeType.Matching, team: 2, role == FollowsWord, friend);
            else await Play(modes[(i + clock.Days) % modes.Length]);
            await CompareScreens("a match");
        }
        await ClaimSeasonRewards();
        await CompareScreens("claiming rewards");
        await SpendVouchers();
        await SpendCoins();
        await CompareScreens("shopping");
        await LookAfterCat();
        await MakeFriends();
        await ChatWithFriends();
        await ClaimDailyRewards();                      // gives nothing, unless a new day has begun
        await Store.WaitForWrites();
        report.SeasonLevel = Math.Max(report.SeasonLevel, BattlePassManager.Instance.Season.level);
        if (report.Days == 7) report.HeroesAfterWeek = OwnedHeroCount;
    }

    static int OwnedHeroCount =>
        GameData.Heroes.Count(static hero => Player.unlockHero.GetValueOrDefault(hero.HeroName, hero.Price == null));

    void CompleteReport()
    {
        report.Heroes = OwnedHeroCount;
        report.PlayerLevel = Player.PlayerLevel;
        report.LostMessages = lostMessages;
        report.UnknownOutcomes = balances.ResyncCount;
    }
}
