/*
 * Checks what a finished match gives to a player or takes from him, both as the client works it
 * out in MatchEnd and as the server stores it. Tests build a MatchResult, usually hand it to
 * device.Server.End, and settle a MatchEnd, whose ServerRewards can be awaited for the server's
 * answer. Several steps are done twice on purpose, because a match may count only once. The
 * remaining tests look at the pages and the menu that show the outcome.
 */
using Velmora.Client.Match;
using Velmora.Client.Tests.Core;
using Velmora.Sim;

namespace Velmora.Client.Tests.Match;

/// <summary>How the end of a match changes the player's rows.</summary>
[Trait("Needs", "server")]
public sealed class MatchEndTests
{
    /// <summary>
    /// Both properties ask for the instance on each use, so they don't hold on to an old one after
    /// a new sign-in.
    /// </summary>
    static TapDataStorage Store => TapDataStorage.Instance;
    static UserManager Player => UserManager.Instance;

    /// <summary>
    /// Returns the result of a match of ten minutes. The player's team has won, and the player was its best member.
    /// </summary>
    static MatchResult CreateWonMatch(MatchModeType mode, bool hasSeenEnd = true)
    {
        string[] players = [Player.ObjectId, "2", "3", "4", "5", "6"];
        // The first three heroes form team 0 and the others team 1. Kills fall from 6 to 1, so the
        // teams have 6+5+4 = 15 and 3+2+1 = 6, which must agree with the score given below.
        var heroes = players.Select((id, i) => TestHero.Create(i / 3, id, new() { HeroKills = 6 - i })).ToArray();
        var participant = new MatchParticipant(Player.ObjectId, true, hasSeenEnd, false, 0, 0);
        // Team 0 wins here. Tests that need a defeat replace Winner with 1.
        return new("the match", mode, 600, 0, [15, 6], heroes, [participant]);
    }

    [Theory]
    [InlineData(MatchModeType.AIMatching)]
    [InlineData(MatchModeType.Qualifying)]
    [InlineData(MatchModeType.LadderMatching)]
    public void Match_rewards_are_granted_once_and_as_they_were_shown(MatchModeType mode) =>
        TestDevice.Play(async device =>
    {
        var result = CreateWonMatch(mode);
        await device.Server.InsertSeat(result.Match, Player.ObjectId);
        // An end that was only watched must grant nothing; the totals below would show it if it
        // did.
        End(isWatching: true).Settle();
        // Two ends of the same match, as if it were settled twice. The first one is settled before
        // the server has the result and the second one after.
        MatchEnd[] ends = [End(isWatching: false), End(isWatching: false)];
        ends[0].Settle();                                           // the server doesn't have the result yet
        var shownRewards = ends[0].Rewards;
        await device.Server.End(result);
        // Stored a second time to show that the repetition changes nothing.
        await device.Server.End(result);
        var serverRewards = (await ends[0].ServerRewards)!;
        // Ranks are compared only by what they are afterwards, so Rank is blanked out in both
        // records and the rest is compared as a whole.
        Assert.Equal((shownRewards with { Rank = null }, shownRewards.Rank?.After),
            (serverRewards with { Rank = null }, serverRewards.Rank?.After));
        ends[1].Settle();
        Assert.Equal(serverRewards, await ends[1].ServerRewards);
        // The first level uses up 100 points. With 120 points the player is at level 2 and shows
        // 20, so 100 are added back before comparing.
        int xpOfFirstLevel = Player.PlayerLevel > 1 ? 100 : 0;
        Assert.Equal((serverRewards.Coin, serverRewards.Xp), (Player.Coin, Player.PlayerXP + xpOfFirstLevel));
        Assert.Equal(serverRewards.Keys ?? 0, Player.Heirlooms.keyCount);
        Assert.Equal(1, Player.totalField);
        // The ladder score starts at 400, and only some modes add to it.
        Assert.Equal(400 + (serverRewards.LadderScore ?? 0), Player.LadderScore);
        var entry = Assert.Single((await Store.GetCompetitionRecord(Player.ObjectId, 10, 0))!)
            .As<MatchHistoryEntry>();
        Assert.True(entry.isWin);
        Assert.Equal(("6/0/0", 600), (entry.kda, entry.gameDuration));
        var details = (await Store.GetCompetitionInfo(entry.competitionInfoId))!.As<MatchHistoryDetails>();
        Assert.Equal("15/6", details.totalScore);

        // Reads the player's id at the time of the call and makes a new MatchEnd each time, so the
        // ends share only the match and the preferences.
        MatchEnd End(bool isWatching) => new(result.GetScoresFor(Player.ObjectId), isWatching,
            device.Screen.App.Preferences, result.Match);
    });

    /// <summary>Sets a rank of level 5, with two stars and 30 points.</summary>
    static void SetRank(PlayerRank rank)
    {
        rank.level = 5;
        rank.stars = 2;
        rank.integral = 30;
    }

    [Fact]
    public void Ranked_match_costs_one_star_when_the_player_has_left_it() => TestDevice.Play(async device =>
    {
        await device.Server.ChangeRow<PlayerRank>(Player.ObjectId, SetRank);
        // The row was changed on the server only. Signing out and in again makes the client load
        // it.
        await device.SignIn.SignOut();
        string accountId = Player.ObjectId;
        Assert.True(await device.Enter());
        // The player's team has lost and he didn't see the end, which is how a match that he left
        // looks here.
        var result = CreateWonMatch(MatchModeType.Qualifying, hasSeenEnd: false) with { Winner = 1 };
        await device.Server.End(result);
        await device.Server.End(result);
        await device.SignIn.SignOut();
        Assert.True(await device.Enter());
        var rank = Store.GetOwn<PlayerRank>();
        // One of the two stars is gone although the result was stored twice; level and points are
        // as SetRank left them.
        Assert.Equal((5, 1, 30), (rank.level, rank.stars, rank.integral));
    });

    [Fact]
    public void Match_end_shows_a_disconnected_player_as_away() => TestDevice.Play(async device =>
    {
        await device.GivePlayer<PlayerRank>(SetRank);
        var result = CreateWonMatch(MatchModeType.Qualifying, hasSeenEnd: false) with { Winner = 1 };
        await device.Server.End(result);
        var scores = result.GetScoresFor(Player.ObjectId);
        var end = new MatchEnd(scores, isWatching: false, device.Screen.App.Preferences, result.Match);
        end.Settle();
        // The answer must be there before the page is built, so that the view can show the
        // server's reason from the start.
        await end.ServerRewards;
        var page = device.Screen.Root.Add(device.Screen.App.Screens.Build("defeat"));
        new CoinAndExpView(page.Find<Widget>("coinAndExpView"), end).Show(device.Screen.App);
        Assert.Equal(1, Store.GetOwn<PlayerRank>().stars);
        Assert.Equal((true, false), (page.Find("away").IsShown, page.Find("lost").IsShown));
    });

    [Fact]
    public void Main_menu_updates_the_rank_after_a_match_that_the_player_has_left() => TestDevice.Play(async device =>
    {
        await device.GivePlayer<PlayerRank>(SetRank);
        device.Show(new Velmora.Client.Lobby.MainMenu());
        device.Screen.Run(2, .1f);
        // No MatchEnd is settled and nobody signs in again, so the open menu has to learn of the
        // lost star by itself.
        await device.Server.End(CreateWonMatch(MatchModeType.Qualifying, hasSeenEnd: false) with { Winner = 1 });
        await device.Until(() => Store.GetOwn<PlayerRank>().stars == 1);
    });

    [Fact]
    public void Tutorial_reward_of_a_player_who_was_not_signed_in_is_granted_at_the_sign_in() =>
        TestDevice.Play(async device =>
    {
        await device.SignIn.SignOut();
        Assert.Equal("", Player.ObjectId);
        // CreateWonMatch also takes the id that Player has at this moment, so the scores are found
        // though nobody is signed in. No match is named either.
        new MatchEnd(CreateWonMatch(MatchModeType.NoviceGuidance).GetScoresFor(""), isWatching: false,
            device.Screen.App.Preferences).Settle();
        Assert.True(await device.Enter());
        await device.Until(static () => Player.Account.isCompletedNoviceGuidance);
    });

    [Fact]
    public void Tutorial_reward_is_granted_once_even_if_the_connection_breaks_at_the_end() =>
        TestDevice.Play(async device =>
    {
        // Disturbs only the request that completes the tutorial, at the moment when the reward is
        // granted.
        device.Disruption = Disruption.Lose(nameof(CompleteTutorial));
        for (int i = 0; i < 2; i++)
        {
            // Each round settles a new end and signs in again, which gives the reward a chance to
            // be granted twice.
            End().Settle();
            await device.SignIn.SignOut();
            Assert.True(await device.Enter());
            await device.Until(static () => Player.Account.isCompletedNoviceGuidance);
        }
        var repeatedEnd = End();
        repeatedEnd.Settle();
        // Once the tutorial is complete, a further end promises nothing, not even on the client.
        // Records are compared by value, so a new outcome will do.
        Assert.Equal(new MatchOutcome(), repeatedEnd.Rewards);
        // Reloads the player before the totals are read. A reward granted twice would show as 100
        // instead of 50.
        await Store.GetUserData();
        Assert.Equal((50, 50), (Player.Coin, Player.PlayerXP));
        Assert.True(Player.isCompletedNoviceGuidanceGame);

        MatchEnd End() => new(CreateWonMatch(MatchModeType.NoviceGuidance).GetScoresFor(Player.ObjectId),
            isWatching: false, device.Screen.App.Preferences);
    });

    [Fact]
    public void Match_end_explains_why_there_are_no_rewards() => TestDevice.Play(device =>
    {
        var botMatch = CreateWonMatch(MatchModeType.AIMatching);
        var playerMatch = CreateWonMatch(MatchModeType.Matching);
        (MatchResult, string)[] cases =
        [
            (botMatch, "coin"),
            (botMatch with { Heroes = [CreateIdleHero(300), .. botMatch.Heroes[1..]] }, "away"),
            (playerMatch with { Heroes = [CreateIdleHero(300), .. playerMatch.Heroes[1..]] }, "away keyObj"),
            (CreateWonMatch(MatchModeType.Practice), ""),
            (botMatch with { GameTime = 30, Heroes = [CreateIdleHero(0), .. botMatch.Heroes[1..]] }, "short")
        ];
        // Each reason lists the lines that must be shown. The player is idle for 300 of 600
        // seconds, or the match lasts only 30; the other five heroes are kept from the original
        // result. In a match against players, being away also shows keyObj, and practice shows
        // nothing.
        foreach (var (result, reason) in cases)
        {
            var end = new MatchEnd(result.GetScoresFor(Player.ObjectId), isWatching: false,
                device.Screen.App.Preferences, result.Match);
            end.Settle();
            var page = device.Screen.Root.Add(device.Screen.App.Screens.Build("defeat"));
            new CoinAndExpView(page.Find<Widget>("coinAndExpView"), end).Show(device.Screen.App);
            string[] lines = ["coin", "away", "short", "keyObj"];
            // The lines are joined in the order of the array, so the expected texts must name away
            // before keyObj.
            Assert.Equal(reason, string.Join(' ', lines.Where(line => page.Find(line).IsShown)));
        }
        return Task.CompletedTask;

        static HeroResult CreateIdleHero(int seconds) =>
            TestHero.Create(0, Player.ObjectId, new() { HangUpTime = seconds });
    });

    /// <summary>A match has no result if, for example, the server was updated during the match.</summary>
    [Fact]
    public void Match_end_says_that_a_match_has_no_result_and_returns_the_stake() => TestDevice.Play(async device =>
    {
        // The seat records a stake of 200, which is the sum that must come back at the end.
        await device.Server.InsertSeat("the match", Player.ObjectId, paid: 200);
        // This row stands in the place of a result and says that there is none: no heroes, and
        // IsLost is set.
        await device.Server.InsertRow("the match",
            new("here", "", 0, [], [], [], IsLost: true, Mode: MatchModeType.LadderMatching));
        var end = new MatchEnd(CreateWonMatch(MatchModeType.LadderMatching).GetScoresFor(Player.ObjectId),
            isWatching: false, device.Screen.App.Preferences, "the match");
        end.Settle();
        var page = device.Screen.Root.Add(device.Screen.App.Screens.Build("victory"));
        new CoinAndExpView(page.Find<Widget>("coinAndExpView"), end).Show(device.Screen.App);
        // Looked at before the answer is awaited. Until then the page shows the coins that the
        // client worked out by itself.
        Assert.True(page.Find("coin").IsShown);
        await end.ServerRewards;
        // The server's answer has replaced the coins with the notice.
        Assert.Equal((true, false), (page.Find("lost").IsShown, page.Find("coin").IsShown));
        Assert.Equal(200, Player.Cash);

        device.Show(new Velmora.Client.Lobby.MainMenu());
        // The history belongs to the topmost scene, which is the menu shown just before.
        var history = Panel.GetOrCreate<Velmora.Client.History.PlayerRecordView>(device.Screen.App.Scenes.All[^1]);
        history.Show(Player.ObjectId);
        var rows = history.Widgets.Find<ScrollList>("parent");
        // The rows arrive from the server, so the list is empty at first.
        await device.Until(() => rows.Count == 1);
        // The row must say that the match was not counted, and the next one that it was a ladder
        // match.
        Assert.Equal("未计入", rows.Children[0].Find<Widget>("win").Text);
        Assert.Equal("天梯赛", rows.Children[0].Find<Widget>("gameModeTxt").Text);
    });
}
