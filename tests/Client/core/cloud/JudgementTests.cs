using Velmora.Server.Tests;

namespace Velmora.Client.Tests.Core;

/// <summary>The ladder, and the credit of those who spoil matches.</summary>
[Trait("Needs", "server")]
public sealed class JudgementTests
{
    static TapDataStorage Store => TapDataStorage.Instance;
    static UserManager Player => UserManager.Instance;

    [Fact]
    public void Only_who_was_in_the_match_is_judged_and_once() => Device.Run(async device =>
    {
        await device.SignIn.Anew();
        var (mate, user) = await device.Server.Enter();
        var (_, stranger) = await device.Server.Enter();
        Connection[] players = [Cloud.Connection, mate];
        foreach (var (player, seat) in players.Zip(await Tools.Meeting.Of(players, Sim.MatchModeType.Matching))) await player.Ask(seat);

        Task Report(string whom) => TapCloud.Instance.AccusationDeductsCreditScore("room", "匹配模式", new() { userId = whom, nickname = "x" },
            [new() { content = "挂机", isDeductsCreditScore = true, singleAccusationScore = -6, multipleAccusationScores = -4 }]);
        Task Judge() => TapCloud.Instance.SystemReduceCreditScore([.. new[] { user.Id, stranger.Id }.Select(id => new ReduceCreditScoreInfo { userId = id, isSwearing = true })]);

        Player.totalField = 5;
        int asked = device.Asked;
        await Report(user.Id);
        await Judge();
        Assert.Equal(asked, device.Asked);

        Player.totalField = 6;
        for (int i = 0; i < 2; i++)
        {
            await Report(user.Id);
            await Report(stranger.Id);
            await Judge();
        }
        Assert.Equal(92, (await Store.GetCreditScore(user.Id))!.Int("creditScore"));
        Assert.Null(await Store.GetCreditScore(stranger.Id));
        var mails = (await mate.Ask(new FindRows(new("MailForm")))).Select(mail => new Row(mail)).ToArray();
        Assert.Equal([("举报反馈1", 6), ("举报反馈4", 2)], mails.Select(mail => (mail.Text("key"), mail.Int("deductScore"))));
        Assert.Equal("举报反馈3", (await Store.GetMail(isNewMail: true))!.Single().Text("key"));
    });

    [Fact]
    public void Credit_comes_back_as_slowly_as_it_is_earned() => Device.Run(async device =>
    {
        await device.SignIn.Anew();
        var (thief, user) = await device.Server.Enter();
        SaveRows Write(int score) => new(new Change("CreditScoreForm") { First = [], Set = new Fields { ["creditScore"] = score } });
        await Assert.ThrowsAsync<CloudException>(() => thief.Ask(Write(101)));
        await thief.Ask(Write(40));
        await Assert.ThrowsAsync<CloudException>(() => thief.Ask(Write(100)));
        await thief.Ask(Write(43));                                                     // a match
        await Assert.ThrowsAsync<CloudException>(() => thief.Ask(Write(44)));           // the next one can't be over yet
        await device.Server.Sql<int>("update record set updated = updated - 36000000 where class = 'CreditScoreForm' returning 1");
        await Assert.ThrowsAsync<CloudException>(() => thief.Ask(Write(49)));
        await thief.Ask(Write(48));                                                     // ten quiet hours
    });

    [Theory]
    [InlineData(8.99f, false, true, 3)]
    [InlineData(8.99f, true, true, 4)]
    [InlineData(9f, false, true, 4)]
    [InlineData(13f, true, true, 7)]
    [InlineData(5.99f, true, false, -5)]
    [InlineData(6f, true, false, -4)]
    [InlineData(11f, true, false, -1)]
    public void A_match_is_worth_what_the_player_did(float score, bool isMvp, bool isWin, int change) =>
        Assert.Equal(change, TapLeaderboard.Instance.GetAddLeaderScore(score, isMvp, isWin));

    [Fact]
    public void The_ladder_adds_up_and_ranks() => Device.Run(async device =>
    {
        var ladder = TapLeaderboard.Instance;
        Assert.Null(await ladder.GetLeaderboard());
        await device.SignIn.Anew();
        var (other, user) = await device.Server.Enter();
        Assert.Empty((await ladder.GetOwnerLeaderboard(Player.ObjectId))!);
        await other.Ask(new AddStatistics(new() { ["score"] = 5, ["win"] = 1 }));
        await ladder.UpdateStatistics(new() { ["score"] = 7, ["win"] = 1 });
        await ladder.UpdateStatistics(new() { ["score"] = -4, ["fail"] = 1 });
        Assert.Equal([(0, user.Id, 5), (1, Player.ObjectId, 3)], (await ladder.GetLeaderboard())!.Select(row => (row.Rank, row.User.Id, (int)row.Value)));
        var own = (await ladder.GetOwnerLeaderboard(Player.ObjectId))!.Single();
        Assert.Equal((1, 1, 1), (own.Rank, own.Statistics["win"], own.Statistics["fail"]));
        Assert.Equal(0, (await ladder.GetGroupLeaderboard([Player.ObjectId]))!.Single().Rank);
    });
}
