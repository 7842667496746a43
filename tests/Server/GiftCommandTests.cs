/*
 * Checks the operator's commands for gifts and gift codes, and how players redeem such codes. Name
 * lookups run directly on HeroAndSkinNames, while the other tests mostly start a TestServer, run a
 * command as the operator would, and then redeem as players or read the stored rows. A redeemed
 * code returns an Error number, 0 for success, whereas the rate limit throws a CloudException. For
 * codes of an outside platform, an HttpListener plays the platform and the test supplies its own
 * function that grants the prizes.
 */
using System.Net;
using Microsoft.Extensions.Logging.Abstractions;
using Velmora.Sim;

namespace Velmora.Server.Tests;

public sealed class GiftCommandTests
{
    static string Find(string name) => new HeroAndSkinNames(new(DataFolder.Find())).Find(name);

    /// <summary>
    /// The first four names belong to the hero and the last four to the skin, whose key has the
    /// suffix _1. The cases cover the key itself, traditional characters, two more languages and
    /// lower case.
    /// </summary>
    [Theory]
    [InlineData("圣女", "圣女")]
    [InlineData("聖女", "圣女")]
    [InlineData("lady halo", "圣女")]
    [InlineData("Dama Halo", "圣女")]
    [InlineData("圣女_1", "圣女_1")]
    [InlineData("聖女 麗麗", "圣女_1")]
    [InlineData("Lady Halo Lily", "圣女_1")]
    [InlineData("Dama Halo Lírio", "圣女_1")]
    public void Heroes_and_skins_are_found_by_their_names_in_all_languages(string name, string key) =>
        Assert.Equal(key, Find(name));

    [Fact]
    public async Task Give_command_sends_mail_with_the_named_skin()
    {
        await using var server = await TestServer.Start();
        await server.RunCommand("give", "everybody", "Lady Halo Lily", "Happy new year");
        var rows = await server.Sql<StoredRow>($"{StoredRow.SelectWhere} data->>'title' = 'Happy new year'");
        var mail = rows.Single().As<RewardForAllPlayers>().ToMail();
        // The operator gave an English name, but the mail must carry the key that the lookup
        // returns for it.
        Assert.Equal(new(RewardKind.Skin, 1, "圣女_1"), ClaimMailReward.GetReward(mail));
    }

    [Fact]
    public async Task Misspelt_command_lists_all_commands_even_without_a_database()
    {
        // The database path doesn't exist, so a FormatException shows that the command word was
        // rejected before a missing database could cause another error.
        var exception = await Assert.ThrowsAsync<FormatException>(static () =>
            OperatorCommands.Run(["giv", "Mimi", "500", "Sorry"], "/nowhere/cats.db"));
        Assert.Contains("velmora-server give PLAYER", exception.Message);
    }

    [Fact]
    public async Task Limited_gift_code_keeps_half_for_accounts_that_have_played()
    {
        var clock = new Clock();
        await using var server = await TestServer.Start(clock);
        await server.RunCommand("code", "FOUR", "300", "4", "2026-05-01");
        await server.RunCommand("code", "ONE", "300", "1");
        clock.ElapsedTime = TimeSpan.FromHours(35);                    // the day hasn't ended yet in the last time zone
        var players = new List<Connection>();
        async Task<int> Redeem(Connection player, string code = "FOUR") =>
            (await player.Request(new RedeemGiftCode(code))).Error;
        // Each call creates an account and appends it to the list, so the four calls for FOUR give
        // players 0 to 3 and the call for ONE gives player 4.
        async Task<int> EnterAndRedeem(string code = "FOUR")
        {
            var (player, _) = await server.Enter();
            players.Add(player);
            await player.Request(new LoadPlayer());
            return await Redeem(player, code);
        }
        // None of these accounts has played. Two of the four uses go to them, and the next two
        // accounts get error 1 because the rest is kept back.
        foreach (int error in (int[])[0, 0, 1, 1]) Assert.Equal(error, await EnterAndRedeem());
        // A single use can't be halved, and an account that hasn't played may take it.
        Assert.Equal(0, await EnterAndRedeem("ONE"));
        foreach (var player in players)
        {
            string id = player.SignedIn!.User.Id;
            await server.ChangeRow(id, static (MatchStatistics statistics) => statistics.matchData.totalField = 1);
        }
        // Players 2 and 3 were refused before, which cost no use. Now that they have played, they
        // take the third and fourth, and nothing is left for player 4.
        Assert.Equal(0, await Redeem(players[2]));
        Assert.Equal(0, await Redeem(players[3]));
        Assert.Equal(100025, await Redeem(players[4]));
        // 35 and 37 hours lie on either side of 36, the 24 hours of the last day plus the 12 by
        // which the last time zone is behind UTC. An ended code is reported as such, even if it is
        // also used up.
        clock.ElapsedTime = TimeSpan.FromHours(37);
        Assert.Equal(100008, await Redeem(players[4]));
    }

    /// <param name="playedMatches">Without any, an account can't take the second half of the uses.</param>
    [Theory, InlineData(1, 5), InlineData(0, 2)]
    public async Task Gift_code_is_never_used_more_often_than_allowed_however_many_enter_it_at_once(int playedMatches,
        int maxUses)
    {
        const int Players = 12;
        await using var server = await TestServer.Start();
        await server.RunCommand("code", "Summer-8kx", "300", "5");
        var players = await Task.WhenAll(Enumerable.Range(0, Players).Select(async _ =>
        {
            var (player, user) = await server.Enter();
            await player.Request(new LoadPlayer());
            await server.ChangeRow(user.Id,
                (MatchStatistics statistics) => statistics.matchData.totalField = playedMatches);
            return player;
        }));
        // Each player enters the code on two devices, and not as the operator has written it.
        var results = await Task.WhenAll(players.Concat(players).Select(static player =>
            player.Request(new RedeemGiftCode("summer-8kx"))));
        // There are 24 requests from 12 accounts for 5 uses. Accounts that have played get all 5,
        // the others 2.
        Assert.Equal(maxUses, results.Count(static result => result.Error == 0));
        int[] coins = await Task.WhenAll(players.Select(async player =>
            (await server.GetRows<Account>(player.SignedIn!.User.Id)).Single().coin));
        // At most 5 of 12 accounts win, so the minimum is the amount without a prize. An account
        // that was paid twice would have 600 more and wouldn't be counted.
        Assert.Equal(maxUses, coins.Count(amount => amount == coins.Min() + 300));
    }

    /// <summary>
    /// An attacker tries words with many accounts. An honest player with the same IP address has played before, and
    /// redeems a real code.
    /// </summary>
    [Fact]
    public async Task Gift_codes_cannot_be_guessed_with_many_accounts()
    {
        const int Accounts = 20;
        await using var server = await TestServer.Start(new Clock());
        await server.RunCommand("code", "ONE", "300");
        var (honest, user) = await server.Enter();
        await honest.Request(new LoadPlayer());
        await server.ChangeRow(user.Id, static (MatchStatistics statistics) => statistics.matchData.totalField = 1);
        // The restart drops what the server held in memory, so it has to learn from the database
        // that the honest player has played.
        await server.Restart();
        int attempts = 0;
        for (int i = 0; i < Accounts; i++)
        {
            var (connection, _) = await server.Enter();
            var exception = await Assert.ThrowsAsync<CloudException>(async () =>
            {
                // A wrong word returns a result with an error, so the loop goes on until the rate
                // limit throws. The refused request isn't counted, because the increment comes
                // after the await.
                for (; ; attempts++) await connection.Request(new RedeemGiftCode("WORD" + attempts));
            });
            Assert.Equal(CloudError.RateLimited, exception.Code);
        }
        int max = Limits.WrongGiftCodes.PerAddress!.Value.Burst;
        // The accounts together get little more than the burst of their address. Twenty times as
        // many accounts don't bring twenty times as many attempts.
        Assert.InRange(attempts, max, 2 * max);
        var result = await honest.Request(new RedeemGiftCode("ONE"));
        Assert.Equal(0, result.Error);
    }

    /// <summary>If the connection to the database breaks during a commit, the server repeats the change.</summary>
    [Fact]
    public async Task Platform_code_gives_its_prizes_once_if_the_commit_isnt_confirmed()
    {
        await using var server = await TestServer.Start();
        var (connection, user) = await server.Enter();
        await connection.Request(new LoadPlayer());
        using var platform = new HttpListener();
        string address = $"http://127.0.0.1:{TestServer.FreePort()}/";
        platform.Prefixes.Add(address);
        platform.Start();
        await using var database = Database.Create(server.Database);
        var clock = TimeProvider.System;
        var quotas = new QuotaTracker(clock);
        var dispatcher = new RequestDispatcher(database, quotas, clock, new(clock), NullLogger.Instance);
        int grants = 0;
        new PlatformCodes(database, new(database, new(clock), clock), new(new(address, "cats", "MIAOW"), clock),
            GrantPrizes, new(quotas, new(new())), NullLogger.Instance).RegisterHandlers(dispatcher);
        var client = new ClientConnection("", "", "", static () => { }) { Account = user.Id };
        // The request isn't awaited yet, because it waits for the platform, whose answer the test
        // gives below.
        var response = dispatcher.Dispatch(client, new(nameof(RedeemGiftCode), Guid.NewGuid(), user.Id,
            CloudJson.Write(new RedeemGiftCode("PURR"))));
        // The platform answers one request. If the repeated change asked it again, that call would
        // stay unanswered.
        var call = await platform.GetContextAsync();
        call.Response.Close("""{"content_obj":[{"name":"金币","number":5}]}"""u8.ToArray(), willBlock: true);
        Assert.Equal(5, CloudJson.Read<GiftCodeResult>((await response).Result).Prizes.Single().number);
        Assert.Equal(1, grants);

        // The exception comes after the commit, so the prizes are stored although the server sees
        // a failure. It is thrown for the first grant only, so a wrong second grant would succeed
        // and show up in the count.
        Task GrantPrizes(Transaction transaction, string player, GiftCodeReward[] prizes)
        {
            grants++;
            if (grants == 1)
                transaction.AfterCommit(static () =>
                    throw new CloudException(CloudError.TryLater, "the connection to the database broke"));
            return Task.CompletedTask;
        }
    }

    [Theory]
    [InlineData("Ladi Halo", "Lady Halo")]
    [InlineData("lily", "Lady Halo Lily")]
    [InlineData("圣士", "圣女")]
    public void Unknown_hero_or_skin_name_suggests_similar_ones(string name, string suggestion)
    {
        var exception = Assert.Throws<FormatException>(() => Find(name));
        // The message lists the suggestions after a colon, separated by commas. The suggestion
        // must be a whole item, so "Lady Halo Lily" wouldn't do for "Lady Halo".
        Assert.Contains(suggestion, exception.Message.Split(": ")[1].Split(", "));
    }
}
