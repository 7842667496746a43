/*
 * Tests, against a running server, how rows of the match history are counted, listed and
 * converted, and who may mute a player in the chat. Rows that a client doesn't create itself are
 * put into the database through the device's server, and then read through Store as the client
 * does it.
 */
namespace Velmora.Client.Tests.Core;

/// <summary>Rules for the rows of the match history and of chat mutes.</summary>
[Trait("Needs", "server")]
public sealed class RowRuleTests
{
    static TapDataStorage Store => TapDataStorage.Instance;
    static UserManager Player => UserManager.Instance;

    [Fact]
    public void Match_history_counts_and_lists_finished_matches() => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        Assert.True(await Store.LoadAll());
        for (int i = 0; i < 5; i++)
        {
            // Moves the clock on by 15 minutes per match, so that the rows have distinct times and
            // a definite order.
            DateTimeUtil.Clock = new DateTimeTests.FixedClock($"{DateTime.UtcNow.AddMinutes(15 * i):O}");
            await device.Server.ChangeRow(Player.ObjectId, (MatchHistoryEntry entry) =>
            {
                // The fifth match stays unfinished and mustn't be counted, so the total is 4.
                entry.isFinish = i < 4;
                entry.kda = $"{i}/0/0";
            });
        }
        Assert.Equal(4, await Store.GetTotalField(Player.ObjectId));
        var secondPage = await Store.GetCompetitionRecord(Player.ObjectId, limit: 2, pages: 1);
        // The finished matches are 3, 2, 1 and 0, with the newest first. The call passes over
        // match 3 and returns two rows.
        Assert.Equal(["2/0/0", "1/0/0"], secondPage!.Select(static row => row.As<MatchHistoryEntry>().kda));

        PlayerInfo[] team =
        [
            new() { userName = "a+b\"猫", heroGuid = 1L << 40, score = 9.5f },
            new() { userName = "c", isMvp = true }
        ];
        string detailsId = await device.Server.ChangeRow("", MatchHistoryDetails.Class,
            new() { ["TeamA"] = PlayerInfo.Join(team) });
        var details = (await Store.GetCompetitionInfo(detailsId))!.As<MatchHistoryDetails>();
        var storedTeam = PlayerInfo.Split(details.TeamA);
        // The text form must preserve a separator-like plus, a quote, a number beyond 32 bits and
        // a fraction.
        Assert.Equal(team.Select(p => (p.userName, p.heroGuid, p.score, p.isMvp)),
            storedTeam.Select(p => (p.userName, p.heroGuid, p.score, p.isMvp)));
        Assert.Empty(PlayerInfo.Split(""));
    });

    [Fact]
    public void Chat_mute_needs_an_administrator_and_lasts_two_hours() => TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        await Store.LoadAll();
        var (_, mutedPlayer) = await device.Server.Enter();
        // The player isn't an administrator yet. This call throws nothing, but must not store a
        // mute either, as the check for null below shows.
        await Store.AddChatBanned(mutedPlayer.Id);
        // A modified client could add itself to the administrators in this way.
        Store.GetGlobalRows(ChatModerators.Class).First().As<ChatModerators>().administrators.Add(Player.ObjectId);
        // The local list now names the player, so the request goes out, and the server refuses it
        // by its own list.
        await Assert.ThrowsAsync<CloudException>(() => Store.AddChatBanned(mutedPlayer.Id));
        Assert.Null(await Store.GetChatBanned(mutedPlayer.Id));
        await device.Server.Sql<int>($$"""
            update record set data = '{"administrators":["{{Player.ObjectId}}"]}'
            where class = 'ChatManageForm' returning 1
            """);
        await Store.AddChatBanned(mutedPlayer.Id);
        await Store.AddChatBanned(mutedPlayer.Id);
        var remainingTime = (await Store.GetChatBanned(mutedPlayer.Id))!.endTime - DateTimeUtil.GetBeiJingTime();
        // Leaves two minutes for the time that the test itself takes. The second mute must not add
        // another two hours, nor a second row.
        Assert.InRange(remainingTime!.Value.TotalMinutes, 118, 120);
        Assert.Single(await device.Server.Sql<string>("select id from record where class = 'ChatBannedForm'"));
    });
}
