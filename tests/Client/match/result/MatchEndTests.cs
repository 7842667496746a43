using Velmora.Client.Match;
using Velmora.Client.Ranks;
using Velmora.Client.Tests.Core;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Tests.Match;

/// <summary>What is in the records after a match, and what isn't.</summary>
[Trait("Needs", "server")]
public sealed class MatchEndTests
{
    static TapDataStorage Store => TapDataStorage.Instance;
    static UserManager Player => UserManager.Instance;

    /// <summary>Ten minutes, won by the player's team. He was the best of it, with 9.5.</summary>
    static MatchScores Won(MatchModeType mode)
    {
        var heroes = Enumerable.Range(0, 6).Select(i => ScoreTests.Hero(i / 3, i == 0 ? Player.ObjectId : "123456"[i].ToString(), new() { HeroKills = 6 - i })).ToArray();
        var scores = new MatchScores(heroes, 0, heroes[0].Hero) { GameTime = 600, Kills = [15, 6], Mode = mode };
        foreach (var (hero, score) in heroes.Zip((float[])[9.5f, 8, 7, 6, 5, 4])) hero.Score = score;
        return scores;
    }

    static async Task<(string Match, string Record)> Begin(MatchModeType mode)
    {
        string match = (await Store.AddCompetitionInfo())!, record = (await Store.AddCompetitionRecord(Player.UserName, match, 0, mode.ToString(), 0))!;
        await Store.SaveUserData(recordId: record);
        return (match, record);
    }

    [Fact]
    public void A_ladder_match_pays_what_the_tables_say_and_watching_it_pays_nothing() => Device.Play(async device =>
    {
        var (match, record) = await Begin(MatchModeType.LadderMatching);
        var scores = Won(MatchModeType.LadderMatching);
        new MatchEnd(scores, isWatching: true, device.Screen.App.Preferences).Settle();
        await Store.Settled();
        Assert.Equal(record, (await Store.GetUserData())!.Text("recordId"));

        var end = new MatchEnd(scores, isWatching: false, device.Screen.App.Preferences);
        end.Settle();
        await Store.Settled();
        Assert.Equal((88, 295, 35, 100, 5), (end.Coin, end.Xp, end.Keys, end.Cash, end.LadderScore));
        await device.Until(async () => (await Store.GetCompetitionInfo(match))!.Int("winTeam") == 0 && await TapLeaderboard.Instance.GetOwnerLeaderboard(Player.ObjectId) is [{ Value: 5 }]);
        await MatchRecord.Closed;
        var info = (await Store.GetCompetitionInfo(match))!;
        var account = (await Store.GetUserData())!;
        Assert.Equal((88, 200, ""), (account.Int("coin"), account.Int("cash"), account.Text("recordId")));
        Assert.Equal((2, 195), (Player.PlayerLevel, Player.PlayerXP));
        Assert.Equal(35, (await Store.GetInheritData())!.Int("keyCount"));
        var own = (await Store.GetCompetitionRecord(record))!;
        Assert.Equal((true, true, true, "6/0/0", 600), (own.Flag("isFinish"), own.Flag("isWin"), own.Flag("isMvp"), own.Text("kda"), own.Int("gameDuration")));
        Assert.Equal(("15/6", 3, 3), (info.Text("totalScore"), PlayerInfo.Split(info.Text("TeamA")).Count, PlayerInfo.Split(info.Text("TeamB")).Count));
    });

    [Theory]
    [InlineData(MatchModeType.Practice, null, null, null)]
    [InlineData(MatchModeType.NoviceGuidance, 50, null, null)]
    [InlineData(MatchModeType.AIMatching, 88, null, null)]
    [InlineData(MatchModeType.Matching, 88, 35, null)]
    [InlineData(MatchModeType.Qualifying, 88, 35, 60)]
    public void Each_mode_pays_its_own(MatchModeType mode, int? coin, int? keys, int? cash) => Device.Play(async device =>
    {
        var end = new MatchEnd(Won(mode), isWatching: false, device.Screen.App.Preferences);
        end.Settle();
        await Store.Settled();
        Assert.Equal((coin, keys, cash, null), (end.Coin, end.Keys, end.Cash, end.LadderScore));
    });

    sealed class Menu : Scene
    {
        protected override void OnCreate() => Root.Attach(new MenuManager()).Open();
    }

    [Fact]
    public void A_ladder_match_that_was_left_changes_the_score_that_the_next_one_goes_by() => Device.Play(async device =>
    {
        var (match, _) = await Begin(MatchModeType.LadderMatching);
        await Store.UpdateCompetitionInfo(match, "1/9", PlayerInfo.Join([new() { userName = Player.UserName, userId = Player.ObjectId, kda = "0/9/0" }]), "", 1, 500);
        device.Show(new Menu());
        await device.Until(static () => Player.LadderScore == 395);
    });

    [Fact]
    public void A_ranked_match_that_was_left_costs_one_star_once_also_when_the_first_start_gets_no_answer() => Device.Play(async device =>
    {
        await Qualifying.Load();
        await Store.SaveQualifyingData(5, 5, 2, 0, 30);
        var (match, _) = await Begin(MatchModeType.Qualifying);
        await Store.UpdateCompetitionInfo(match, "1/9", PlayerInfo.Join([new() { userName = Player.UserName, userId = Player.ObjectId, kda = "0/9/0" }]), "", 1, 500);

        foreach (int stars in (int[])[2, 1, 1])
        {
            await device.SignIn.Out();
            Assert.True(await device.Enter());
            if (stars == 2) device.Loses = "QualifyingForm";
            var before = MenuManager.Settling;
            device.Show(new Menu());
            await device.Until(() => MenuManager.Settling != before && MenuManager.Settling.IsCompleted);
            Assert.Null(device.Loses);
            var row = (await Store.GetQualifyingData())!;
            Assert.Equal((5, stars, 30), (row.Int("level"), row.Int("stars"), row.Int("integral")));
        }
    });
}
