using System.Diagnostics;
using Velmora.Client;
using Velmora.Client.Core;
using Velmora.Client.Rewards;
using Velmora.Online;
using Velmora.Screen;
using Velmora.Screen.Scenes;
using Velmora.Screen.Storage;

namespace Velmora.Tools;

/// <summary>
/// One player's life, day after day, with the game's own classes: he signs in, plays, takes what he is offered, spends it, and
/// writes all of it into his book. Answers to his commands are lost now and then.
/// </summary>
sealed partial class MonthPlayer(int number, int seed, int matches)
{
    public const string DoneMark = "DONE", ReportMark = "REPORT ", DayWord = "day", EndWord = "end";
    const int Pictures = 30, LosesOneIn = 40;

    sealed class Menu : Scene
    {
        protected override void OnCreate() => Root.Attach(new MenuManager()).Open();
    }

    readonly Random chance = new(seed);
    readonly App app = new(new Preferences(HomePath.Of("preferences.json")), silent: true);
    readonly TurnedClock clock = new();
    readonly Books books = new();
    readonly MonthReport report = new() { Matches = matches };
    LoginManager login = null!;

    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    public int Run(Uri[] servers) => MainLoop.Run(async () =>
    {
        DateTimeUtil.Clock = clock;
        Cloud.Connection = new(Task.FromResult(servers)) { Road = Travel };
        login = new(new(Secrets.OfThisWindow()), app.Preferences);
        _ = new DailyChallenges(new(), HomePath.Of(), app.Preferences);
        _ = Live();
        while (await Task.Run(Console.ReadLine) is { } line && line.Split(' ') is [DayWord, var day])
        {
            clock.Days = int.Parse(day);
            await SignIn();
            await Day();
            await login.Leave();
            Console.WriteLine(DoneMark);
        }
        await SignIn();
        report.Faults.AddRange(await books.Close());
        Tell();
        Console.WriteLine(ReportMark + System.Text.Json.JsonSerializer.Serialize(report));
        return 0;
    });

    /// <summary>Time passes as in the window.</summary>
    async Task Live()
    {
        for (long before = Stopwatch.GetTimestamp(); ;)
        {
            await Task.Delay(1000 / Pictures);
            float time = (float)Stopwatch.GetElapsedTime(before).TotalSeconds;
            before = Stopwatch.GetTimestamp();
            app.Update(time);
        }
    }

    /// <summary>A bad line: what he sends doesn't arrive, or the answer doesn't.</summary>
    async Task<Answer> Travel(Envelope envelope, Func<Task<Answer>> send)
    {
        int luck = Random.Shared.Next(2 * LosesOneIn);
        if (luck == 0) throw new IOException("the request is lost");
        var answer = await send();
        return luck == 1 ? throw new IOException("the answer is lost") : answer;
    }

    /// <summary>The server may be away: he tries until he is in.</summary>
    async Task SignIn()
    {
        login.Start();
        while (!await LoginManager.Record)
        {
            await Task.Delay(500);
            login.Again();
        }
        if (!books.HaveBegun)
        {
            await Store.CompletedNoviceGuidance();
            (Player.isCompletedNoviceGuidance, Player.isCompletedNoviceGuidanceGame) = (true, true);
            await books.Begin();
        }
        app.Scenes.Load(new Menu());
        while (MenuManager.Instance == null) await Task.Delay(50);
        DailyChallenges.instance!.CheckRefresh();
    }

    async Task Day()
    {
        report.Days++;
        await TakePresents();
        for (int i = 0; i < matches; i++) await Play(i);
        await TakeRewards();
        await Spend();
        LookAfterCat();
        await Talk();
        await Store.Settled();
        if (report.Days == 7) report.HeroesAfterWeek = HeroesOwned;
    }

    static int HeroesOwned => GameData.Heroes.Count(static hero => Player.unlockHero.GetValueOrDefault(hero.HeroName, hero.Price == null));

    void Tell()
    {
        (report.Heroes, report.Skins, report.Season, report.Level, report.Doubts) =
            (HeroesOwned, Player.unlockSkin.Count(static skin => skin.Value), BattlePassManager.Instance.level, Player.PlayerLevel, books.Doubts);
        (report.Home, report.Finds, report.Stories) = (Player.petInfo.homeLevel + 1, Player.petInfo.collections.Count, Player.petInfo.meowFriendCircles.Count);
    }
}
