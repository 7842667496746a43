/*
 * Checks how reports against players change their credit scores, how queued changes survive a lost
 * connection or a restart, and how the ladder ranks players. Each test sets up matches and rows
 * directly on the server, lets the client act through its connection or the Outbox, and then
 * compares what the server has stored or returns. Setting up the server doesn't need the client's
 * connection, so it goes on while the device is offline.
 */
using Velmora.Client.Match;
using Velmora.Server.Tests;

namespace Velmora.Client.Tests.Core;

/// <summary>The ladder, and the credit scores of players who spoil matches.</summary>
[Trait("Needs", "server")]
public sealed class FairPlayTests
{
    static TapDataStorage Store => TapDataStorage.Instance;
    static UserManager Player => UserManager.Instance;

    /// <summary>
    /// The server compares each report with the result of the match, so false reports have no effect.
    /// </summary>
    [Fact]
    public void Credit_drops_once_for_misconduct_that_the_server_has_seen() => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        var (idlePlayerConnection, idlePlayer) = await device.Server.Enter();
        var (fairPlayerConnection, fairPlayer) = await device.Server.Enter();
        var (_, stranger) = await device.Server.Enter();
        // Only the first three have accounts. The others fill the second group: i / 3 below is 0
        // for indexes 0 to 2, and 1 for 3 to 5.
        string[] players = [Player.ObjectId, idlePlayer.Id, fairPlayer.Id, "4", "5", "6"];
        var heroes = players.Select((id, i) =>
        {
            int idleSeconds = id == idlePlayer.Id ? 100 : 0;
            var hero = TestHero.Create(i / 3, id, new() { HeroKills = 3, HangUpTime = idleSeconds });
            return hero with { Hero = new(i, 1) };
        }).ToArray();
        var participants = players[..3].Select(id => new MatchParticipant(id, true, true, false, 0, 0));
        var match = new MatchResult("the match", Sim.MatchModeType.Matching, 600, 0, [9, 9], heroes, [.. participants]);
        // Has to end before totalField is raised to 6, or the idle time would already cost credit.
        // Its own name lets it be reported separately at the end.
        await device.Server.End(match with { Match = "the first match" });
        Assert.Empty(await GetMails(idlePlayerConnection));                      // beginners aren't penalized
        await device.Server.ChangeRow(idlePlayer.Id, "BattleData", new() { ["totalField"] = 6 });
        await device.Server.ChangeRow(fairPlayer.Id, "BattleData", new() { ["totalField"] = 6 });
        // Ends the same match twice on purpose. The score and mails expected below leave room for
        // one result only.
        await device.Server.End(match);
        await device.Server.End(match);

        // A reporter with 5 must be refused and one with 6 accepted, which pins the limit from
        // both sides.
        await device.Server.ChangeRow(Player.ObjectId, (MatchStatistics statistics) => statistics.totalField = 5);
        Assert.False(await Report(idlePlayer.Id));                    // beginners can't report others
        await device.Server.ChangeRow(Player.ObjectId, (MatchStatistics statistics) => statistics.totalField = 6);
        foreach (string id in (string[])[idlePlayer.Id, fairPlayer.Id]) Assert.True(await Report(id));
        foreach (string id in (string[])[idlePlayer.Id, fairPlayer.Id])
        {
            // A repeated report throws, whereas one that isn't allowed returns false.
            var error = await Assert.ThrowsAsync<CloudException>(() => Report(id));
            Assert.Equal(CloudError.AlreadyDone, error.Code);
        }
        // The stranger wasn't in the match, players can't report themselves, and "4" belongs to
        // the other group.
        foreach (string id in (string[])[stranger.Id, Player.ObjectId, "4"]) Assert.False(await Report(id));
        var idlePlayerCredit = await Store.GetCreditScore(idlePlayer.Id);
        var fairPlayerCredit = await Store.GetCreditScore(fairPlayer.Id);
        // 100 - 6 - 10 = 84, with the two deductions that the idle player's mails list. The fair
        // player may have no credit row, which counts as the full 100.
        Assert.Equal((84, 100), (idlePlayerCredit!.creditScore, fairPlayerCredit?.creditScore ?? 100));
        Assert.Null(await Store.GetCreditScore(stranger.Id));
        Assert.Equal([("举报反馈1", 6), ("举报反馈4", 10)], await GetMails(idlePlayerConnection));
        Assert.Empty(await GetMails(fairPlayerConnection));
        Assert.Equal([("举报反馈2", 0), ("举报反馈3", 6)], await GetMails(Cloud.Connection));

        // The second reporter learns what all reports have cost together. Beginners lose nothing.
        Assert.True(await fairPlayerConnection.Request(new Accuse(match.Match, idlePlayer.Id, [3], "")));
        Assert.Equal([("举报反馈3", 10)], await GetMails(fairPlayerConnection));
        await device.Server.ChangeRow(idlePlayer.Id, (MatchStatistics statistics) => statistics.totalField = 5);
        // The same reporter and player as before but another match, so this is no repetition and
        // doesn't throw. The earlier mails are still there, hence Contains.
        Assert.True(await Cloud.Connection.Request(new Accuse("the first match", idlePlayer.Id, [3], "")));
        Assert.Contains(("举报反馈5", 0), await GetMails(Cloud.Connection));

        Task<bool> Report(string id) => Cloud.Connection.Request(new Accuse(match.Match, id, [3], "he sang"));

        async Task<(string, int)[]> GetMails(Connection connection)
        {
            var mails = await device.Server.GetRows<PlayerMail>(connection.SignedIn!.User.Id);
            Assert.All(mails, mail => Assert.Contains(mail.title, device.Screen.App.Texts.Keys));
            // Sorted by key, then by score, so the expected lists don't depend on the order of
            // arrival. A missing deductScore counts as 0.
            return [.. mails.Select(static mail => (mail.key!, mail.deductScore ?? 0)).Order()];
        }
    });

    [Fact]
    public void Report_made_offline_arrives_when_the_connection_is_back() => TestDevice.Play(async device =>
    {
        var (_, teamMate) = await device.Server.Enter();
        string[] players = [Player.ObjectId, teamMate.Id, "3", "4", "5", "6"];
        var heroes = players.Select(static (id, i) => TestHero.Create(i / 3, id, new()) with { Hero = new(i, 1) })
            .ToArray();
        var participants = players[..2].Select(static id => new MatchParticipant(id, true, true, false, 0, 0));
        var match = new MatchResult("the match", Sim.MatchModeType.Matching, 600, 0, [9, 9], heroes, [.. participants]);
        var scores = match.GetScoresFor(Player.ObjectId);
        device.IsOffline = true;
        var end = new MatchEnd(scores, isWatching: false, device.Screen.App.Preferences, match.Match);
        end.ReportPlayer(teamMate.Id, [3], "he sang");
        await device.Server.End(match);
        // With fewer, the report would be refused as a beginner's once it reaches the server.
        await device.Server.ChangeRow(Player.ObjectId, (MatchStatistics statistics) => statistics.totalField = 6);
        Assert.Single(Outbox.Instance.PendingChanges);
        device.IsOffline = false;
        await device.Until(static () => Outbox.Instance.PendingChanges.Count == 0);
        // An empty queue alone doesn't prove delivery, because expired changes leave it too. The
        // owner of the record is the reported player, not the reporter.
        string[] reportedIds = await device.Server.Sql<string>("select owner from record where class = '_Report'");
        Assert.Equal([teamMate.Id], reportedIds);
    });

    /// <summary>Changes expire after a day by the server's clock, whatever the device's clock shows.</summary>
    [Theory]
    [InlineData(0, 365, 1)]
    [InlineData(2, 2, 0)]
    public void Outbox_delivers_changes_after_a_restart_unless_they_are_too_old(int daysPassed, int daysShownByDevice,
        int deliveredCount) =>
        TestDevice.Play(async device =>
    {
        var (other, user) = await device.Server.Enter();
        device.IsOffline = true;
        Outbox.Instance.Post(new AskFriendship(user.Id), "");
        // In the first case no time passes and only the restarted device's clock is wrong, by 365
        // days, so the change must survive. In the second, 2 days have passed, more than the one
        // day allowed.
        if (daysPassed > 0) DateTimeUtil.Clock = new Clock(runs: true) { ElapsedTime = TimeSpan.FromDays(daysPassed) };
        await device.Restart(async device =>
        {
            // The queue empties in both cases, so only the other player's list tells delivery from
            // expiry.
            await device.Until(static () => Outbox.Instance.PendingChanges.Count == 0);
            Assert.Equal(deliveredCount, (await other.Request(new ListFriendRequests(0, 9))).Length);
        }, clock: new Clock(runs: true) { Offset = TimeSpan.FromDays(daysShownByDevice) });
    });

    [Fact]
    public void Outbox_keeps_changes_while_the_server_has_a_wrong_time() => TestDevice.Play(async device =>
    {
        var (other, user) = await device.Server.Enter();
        device.IsOffline = true;
        Outbox.Instance.Post(new AskFriendship(user.Id), "");
        // Must come before the connection returns, or the change might be delivered before the
        // time is wrong, and the test would prove nothing.
        DateTimeUtil.UseServerTime(DateTime.UtcNow.AddYears(1));
        device.IsOffline = false;
        await device.Until(static () => Outbox.Instance.PendingChanges.Count == 0);
        Assert.Single(await other.Request(new ListFriendRequests(0, 9)));
    });

    [Fact]
    public void Ladder_ranks_players_by_their_score() => TestDevice.Run(async device =>
    {
        var ladder = TapLeaderboard.Instance;
        // Null before anyone has signed in, unlike the empty list below for a player without a
        // score.
        Assert.Null(await ladder.GetLeaderboard());
        await device.SignIn.SignInWithNewAccount();
        var (_, user) = await device.Server.Enter();
        Assert.Empty((await ladder.GetOwnerLeaderboard(Player.ObjectId))!);
        await device.Server.ChangeRow(user.Id, (PlayerProfile profile) => (profile.score, profile.win) = (5, 1));
        await device.Server.ChangeRow(Player.ObjectId, (PlayerProfile profile) =>
        {
            profile.score = 3;
            profile.win = 1;
            profile.fail = 1;
        });
        var rows = await ladder.GetLeaderboard();
        // Ranks count from 0, the highest score first.
        Assert.Equal([(0, user.Id, 5), (1, Player.ObjectId, 3)],
            rows!.Select(row => (row.Rank, row.User.Id, (int)row.Value)));
        var ownRow = (await ladder.GetOwnerLeaderboard(Player.ObjectId))!.Single();
        Assert.Equal((1, 1, 1), (ownRow.Rank, ownRow.Statistics["win"], ownRow.Statistics["fail"]));
        // Ranks only the given players: alone in the group, the player gets 0 instead of 1.
        Assert.Equal(0, (await ladder.GetGroupLeaderboard([Player.ObjectId]))!.Single().Rank);
    });
}
