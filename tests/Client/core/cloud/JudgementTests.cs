/*
 * Checks against a server how reports and swearing lower a player's credit, and how the ladder
 * orders players by score. Each test signs in a fresh account and lets further ones enter through
 * the server. The first puts two of three accounts into a match and accuses both others; the
 * second writes scores straight into the user rows and reads them through three queries.
 */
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
        // The stranger is left out, so nothing reported about him may count.
        Connection[] players = [Cloud.Connection, mate];
        foreach (var (player, seat) in players.Zip(await Tools.Meeting.Of(players, Sim.MatchModeType.Matching))) await player.Ask(seat);

        Task Report(string whom) => TapCloud.Instance.AccusationDeductsCreditScore("room", "匹配模式", new() { userId = whom, nickname = "x" },
            [new() { content = "挂机", isDeductsCreditScore = true, singleAccusationScore = -6, multipleAccusationScores = -4 }]);
        Task Judge() => TapCloud.Instance.SystemReduceCreditScore([.. new[] { user.Id, stranger.Id }.Select(id => new ReduceCreditScoreInfo { userId = id, isSwearing = true })]);

        // With a totalField of 5 neither call asks the server anything; from 6 on both do.
        Player.totalField = 5;
        int asked = device.Asked;
        await Report(user.Id);
        await Judge();
        Assert.Equal(asked, device.Asked);

        Player.totalField = 6;
        // The second round repeats everything and must change nothing.
        for (int i = 0; i < 2; i++)
        {
            await Report(user.Id);
            await Report(stranger.Id);
            await Judge();
        }
        // One report costs 6 and one judgement 2, as the mails below show: 100 - 6 - 2 = 92.
        Assert.Equal(92, (await Store.GetCreditScore(user.Id))!.Int("creditScore"));
        Assert.Null(await Store.GetCreditScore(stranger.Id));
        var mails = (await mate.Ask(new FindRows(new("MailForm")))).Select(mail => new Row(mail)).ToArray();
        Assert.Equal([("举报反馈1", 6), ("举报反馈4", 2)], mails.Select(mail => (mail.Text("key"), mail.Int("deductScore"))));
        Assert.Equal("举报反馈3", (await Store.GetMail(isNewMail: true))!.Single().Text("key"));
    });

    [Fact]
    public void The_ladder_ranks() => Device.Run(async device =>
    {
        var ladder = TapLeaderboard.Instance;
        // Null before signing in, whereas a signed-in player without a result gets an empty list.
        Assert.Null(await ladder.GetLeaderboard());
        await device.SignIn.Anew();
        var (_, user) = await device.Server.Enter();
        Assert.Empty((await ladder.GetOwnerLeaderboard(Player.ObjectId))!);
        await device.Server.Give(user.Id, "_User", new() { ["score"] = 5, ["win"] = 1 });
        await device.Server.Give(Player.ObjectId, "_User", new() { ["score"] = 3, ["win"] = 1, ["fail"] = 1 });
        Assert.Equal([(0, user.Id, 5), (1, Player.ObjectId, 3)], (await ladder.GetLeaderboard())!.Select(row => (row.Rank, row.User.Id, (int)row.Value)));
        var own = (await ladder.GetOwnerLeaderboard(Player.ObjectId))!.Single();
        Assert.Equal((1, 1, 1), (own.Rank, own.Statistics["win"], own.Statistics["fail"]));
        // Ranks start at 0 and count within the group asked for: second on the whole ladder, he is
        // first in a group of his own.
        Assert.Equal(0, (await ladder.GetGroupLeaderboard([Player.ObjectId]))!.Single().Rank);
    });
}
