/*
 * Tests how rows are stored, changed, listed and hidden, through requests of real connections to a
 * test server. xUnit creates a new instance of the class for each test, so InitializeAsync gives
 * each one its own server with the signed-in player mimi, and no test sees rows of another. Tests
 * prepare rows with server.ChangeRow, which writes for any owner, and then check what players may
 * read or write with their own requests.
 */
using System.Text.Json;

namespace Velmora.Server.Tests.Rows;

public sealed class RowStoreTests : IAsyncLifetime
{
    TestServer server = null!;
    Connection mimi = null!;
    User user = null!;

    public async Task InitializeAsync()
    {
        server = await TestServer.Start();
        (mimi, user) = await server.Enter();
    }

    public async Task DisposeAsync() => await server.DisposeAsync();

    /// <summary>
    /// Turns an object into fields by way of CloudJson, so that the values have the same form as in
    /// other requests. The member names of an anonymous object become the field names.
    /// </summary>
    static Dictionary<string, JsonElement> Fields(object values) =>
        CloudJson.Write(values).EnumerateObject().ToDictionary(p => p.Name, p => p.Value);

    /// <summary>
    /// Wraps the row that the server returns after the change, so tests can compare its ID, owner
    /// and times with a later read.
    /// </summary>
    static async Task<Row> Save(Connection connection, object settings) =>
        new(await connection.Request(new SaveSettings(PlayerSettings.Class, Fields(settings))));

    /// <summary>
    /// Uses the class name of PlayerSettings because players may write fields of any name and type
    /// there, as the tests below do.
    /// </summary>
    public sealed class RowWithAllTypes : IRow
    {
        public static string Class => PlayerSettings.Class;

        public long large;
        public float small;
        public bool flag;
        public string text = "";
        public DateTime time;
        public Dictionary<string, int> map = [];
        public List<int>? list;
    }

    [Fact]
    public async Task Row_is_read_as_it_was_written()
    {
        // Adds 1234567 ticks, which is 0.1234567 seconds, so the test fails if a time is cut to
        // milliseconds or microseconds.
        var time = new DateTime(2026, 5, 1, 23, 59, 58).AddTicks(1234567);
        // The large number is 2^53 + 1, which a double can't hold: it would come back as
        // 9007199254740992. The text has characters that JSON or SQL must escape and one outside
        // the 16-bit range. The empty list must not come back as null.
        var savedRow = await Save(mimi, new
        {
            large = 9007199254740993, small = 0.1f, flag = true, text = "a\"+'\\ 猫🐈", time,
            map = new Dictionary<string, int> { ["圣女"] = 3 }, list = new int[0]
        });
        // The row is requested again, because the response to the save alone wouldn't show what
        // the database holds.
        var readRow = new Row((await mimi.Request(new GetPlayersRows(PlayerSettings.Class, user.Id))).Single());
        var values = readRow.As<RowWithAllTypes>();
        Assert.Equal((9007199254740993, 0.1f, true), (values.large, values.small, values.flag));
        Assert.Equal(("a\"+'\\ 猫🐈", time), (values.text, values.time));
        Assert.Equal((3, 0), (values.map["圣女"], values.list!.Count));
        Assert.Matches("^[0-9a-f]{24}$", readRow.Id);
        Assert.Equal((savedRow.Id, savedRow.CreatedAt, savedRow.UpdatedAt),
            (readRow.Id, readRow.CreatedAt, readRow.UpdatedAt));
    }

    /// <summary>
    /// Each of the eight writes sets a different field. Single fails if two writes each created a
    /// row, and a missing field would show that one write replaced the result of another.
    /// </summary>
    [Fact]
    public async Task Row_of_a_player_is_created_once_by_simultaneous_writes()
    {
        var writes = Enumerable.Range(0, 8)
            .Select(i => Save(mimi, new Dictionary<string, int> { ["field" + i] = i }));
        await Task.WhenAll(writes);
        var row = new Row((await mimi.Request(new GetPlayersRows(PlayerSettings.Class, user.Id))).Single());
        Assert.All(Enumerable.Range(0, 8), i => Assert.Equal(i, row.GetValue("field" + i)?.GetInt32()));
    }

    /// <summary>Clients request these rows again after the server has refused an action.</summary>
    [Fact]
    public async Task Players_can_request_all_rows_that_the_server_sends_them()
    {
        // There is no assertion, because a refusal throws. An empty result is fine, as a new
        // player doesn't have all of these rows.
        foreach (string name in RowPolicy.SyncedClasses) await mimi.Request(new GetPlayersRows(name, user.Id));
        Assert.Single(await mimi.Request(new GetPlayersRows(PlayerProfile.Class, user.Id)));
    }

    [Fact]
    public async Task Rows_and_fields_that_arent_the_players_cant_be_written()
    {
        var (otherPlayer, otherUser) = await server.Enter();
        // This mail belongs to mimi, while the requests below are sent by the other player.
        string mail = await server.ChangeRow(user.Id, PlayerMail.Class, new() { ["type"] = PlayerMail.New });
        SaveSettings[] forbiddenChanges =
        [
            new(Account.Class, new Fields { ["userAvatar"] = "" }),             // the server creates it, with a name
            new(Account.Class, new Fields { ["voucher"] = 1 }),
            new(PetInfo.Class, new Fields { ["diamond"] = 1 }),
            new(PlayerMail.Class, new Fields { ["type"] = 1 }),
            new(MatchHistoryDetails.Class, new Fields { ["winTeam"] = 0 }),
            new(MatchHistoryEntry.Class, new Fields { ["isFinish"] = true }),
            new(Mute.Class, new Fields { ["endTime"] = DateTime.MinValue }),
            new(RankLevel.Class, new Fields { ["maxStars"] = 0 }),
            new(RewardForPlayer.Class, new Fields { ["rewardType"] = 1 }),
            new(PlayerProfile.Class, new Fields { ["score"] = 9000 })
        ];
        foreach (var change in forbiddenChanges)
            await Assert.ThrowsAsync<CloudException>(() => otherPlayer.Request(change));
        // Creates the account row without changing a field, so that the next refusals concern the
        // fields and not a missing row.
        await server.ChangeRow(otherUser.Id, Account.Class, []);
        foreach (string field in (string[])["voucher", "unlockHero/圣女"])
            await Assert.ThrowsAsync<CloudException>(() =>
                otherPlayer.Request(new SaveSettings(Account.Class, new Fields { [field] = 1 })));
        // A userId among the settings is stored like any other field at most. The owner comes from
        // the connection, so nobody can write into another player's row this way.
        var savedRow = await Save(otherPlayer, new { userId = user.Id });
        Assert.Equal(otherUser.Id, savedRow.Owner);
        // Someone else's mail isn't reported as an error: the request simply changes 0 rows. The
        // last line of the test confirms that the mail is still new.
        int deletedCount = await otherPlayer.Request(new SetMailType(PlayerMail.Deleted, mail));
        Assert.Equal(0, deletedCount);
        // The owner can't set just any type either, so 7 is refused even for mimi.
        await Assert.ThrowsAsync<CloudException>(() => mimi.Request(new SetMailType(7, mail)));
        Assert.Equal(PlayerMail.New, (await server.GetRows<PlayerMail>(user.Id)).Single().type);
    }

    /// <summary>
    /// Other players' clients read these rows. They drop their connection if a response has more than 64 levels.
    /// </summary>
    [Fact]
    public async Task Settings_with_too_many_levels_or_of_a_wrong_type_are_refused()
    {
        await mimi.Request(new LoadPlayer());
        // 55 levels are below the limit of 64, so the test itself can parse the value. It has to
        // be refused nevertheless, because a response puts further levels around it.
        string nestedLists = new string('[', 55) + new string(']', 55);
        (string Class, string Field, string Value)[] invalidSettings =
        [
            (PrivacySettings.Class, "note", nestedLists),
            (PrivacySettings.Class, nameof(PrivacySettings.hideRecord), "[true]"),
            (Account.Class, nameof(Account.userAvatar), "7"),
            (Account.Class, nameof(Account.packAttemptTime), "7"),
            (Account.Class, nameof(Account.userAvatar) + "/x", "\"cat\""),
            (Account.Class, nameof(Account.skinsIndex) + "/圣女", "\"Lily\"")
        ];
        foreach (var (className, field, value) in invalidSettings)
            await mimi.AssertRefused(CloudError.BadRequest, CreateRequest(className, field, value));
        // The same two fields accept a number and null, which shows that the refusals above were
        // due to the values and not to the fields.
        await mimi.Request(CreateRequest(Account.Class, nameof(Account.skinsIndex) + "/圣女", "1"));
        await mimi.Request(CreateRequest(Account.Class, nameof(Account.userAvatar), "null"));

        // Takes the value as JSON text, so that a test can send types that the field doesn't have.
        static SaveSettings CreateRequest(string className, string field, string value) =>
            new(className, new() { [field] = JsonDocument.Parse(value).RootElement });
    }

    [Fact]
    public async Task Long_lists_continue_where_the_last_page_ended()
    {
        // Each new row gets the counter as its score, so the scores tell in which order the rows
        // were created.
        int addedRows = 0;
        async Task Add()
        {
            await server.ChangeRow(user.Id, MatchHistoryEntry.Class, new() { ["score"] = addedRows });
            await server.ChangeRow(user.Id, PlayerMail.Class,
                new() { ["score"] = addedRows, ["type"] = PlayerMail.New });
            addedRows++;
        }
        while (addedRows < RowPage.Length + 7) await Add();
        // The deleted mail is expected in no list, and the opened one only in the list of mail
        // that isn't new. It's added last, so it comes first there.
        foreach (int type in (int[])[PlayerMail.Deleted, PlayerMail.Opened])
            await server.ChangeRow(user.Id, PlayerMail.Class, new() { ["score"] = 1000 + type, ["type"] = type });

        // Lists start with the newest row. With RowPage.Length + 7 rows, the scores run from
        // RowPage.Length + 6 down to 0, and 7 of them are left for the second page.
        int[] scores = [.. Enumerable.Range(0, addedRows).Reverse()];
        (Func<string?, IRequest<RowData[]>> Request, int[] Expected)[] lists =
        [
            (last => new ListMatches(user.Id, last), scores),
            (static last => new ListMail(IsNew: true, last), scores),
            (static last => new ListMail(IsNew: false, last), [1000 + PlayerMail.Opened, .. scores])
        ];
        var firstPages = await Task.WhenAll(lists.Select(list => mimi.Request(list.Request(null))));
        // If pages were counted by position, this row would push the last one of the first page
        // onto the second, and it would appear twice.
        await Add();                                                // new rows don't shift the second pages
        foreach (var (list, page) in lists.Zip(firstPages))
        {
            // The ID of the last row received tells the server where to continue.
            var secondPage = await mimi.Request(list.Request(page[^1].Id));
            Assert.Equal(list.Expected, page.Concat(secondPage).Select(static row => row.Fields["score"].GetInt32()));
        }
    }

    [Fact]
    public async Task Server_has_ranks_and_prices_and_keeps_what_operators_write()
    {
        // Writes directly into the database, as an operator would. The restart then runs the
        // server's start again, which must not replace the edited row with its own content.
        await server.Sql<int>("""
            update record set data = '{"administrators":["mimi"]}' where class = 'ChatManageForm' returning 1
            """);
        await server.Restart();
        var prices = (await server.GetRows<Prices>()).Single();
        var hero = Sim.Tests.GameContent.Content.Heroes.First(static hero => hero.HeroName == "电猫");
        Assert.Equal(hero.Price!.Coins, prices.heroPrice["电猫"]);
        var ranks = await mimi.Request(new GetPlayersRows(RankLevel.Class, GetPlayersRows.SharedByAll));
        // The levels are sorted before the comparison, so the test doesn't depend on the order in
        // which the server returns them.
        Assert.Equal(Enumerable.Range(1, 25), ranks.Select(static row => new Row(row).As<RankLevel>().level).Order());
        Assert.Equal(["mimi"], (await server.GetRows<ChatModerators>()).Single().administrators);
    }

    [Fact]
    public async Task Long_mail_to_everybody_doesnt_prevent_sign_in()
    {
        // The mail is sent before the player is loaded, so that loading has to cope with it.
        await server.RunCommand("give", "everybody", "0", "News", new('a', 10_000));
        await mimi.Request(new LoadPlayer());
        var mails = await mimi.Request(new ListMail(IsNew: true));
        var longMail = mails.Single(static mail => new Row(mail).As<PlayerMail>().content.Length == 10_000);
        // A count of 1 means that the player could open the mail. It then has to leave the list of
        // new mail.
        int changedCount = await mimi.Request(new SetMailType(PlayerMail.Opened, longMail.Id));
        Assert.Equal(1, changedCount);
        Assert.DoesNotContain(await mimi.Request(new ListMail(IsNew: true)), mail => mail.Id == longMail.Id);
    }

    /// <summary>A modified client may request rows that the real client never requests.</summary>
    [Fact]
    public async Task Rows_that_are_hidden_or_for_friends_reach_nobody_else()
    {
        var (tom, _) = await server.Enter();
        var (stranger, _) = await server.Enter();
        await mimi.Request(new LoadPlayer());
        await tom.Befriend(mimi);
        await mimi.Request(new SetPresence(true, new() { ["status"] = "here" }));
        await server.ChangeRow(user.Id, MatchHistoryEntry.Class, new() { ["isFinish"] = true, ["isWin"] = true });

        var matches = new ListMatches(user.Id);
        // The match is visible before it's hidden, so the empty list later is due to the setting.
        // Its ID is kept to try the direct way with GetRow too, as a client could have remembered
        // it.
        var visibleMatch = (await stranger.Request(matches)).Single();
        await mimi.Request(new SaveSettings(PrivacySettings.Class,
            new Fields { [nameof(PrivacySettings.hideRecord)] = true }));
        Assert.Empty(await stranger.Request(matches));
        Assert.Null(await stranger.Request(new GetRow(MatchHistoryEntry.Class, visibleMatch.Id)));
        Assert.Single(await mimi.Request(matches));
        // Everybody may know how many matches a player has finished. The details of a match stay visible, because other
        // players took part in it.
        await server.ChangeRow(user.Id, MatchHistoryEntry.Class, new() { ["isFinish"] = false });
        // There are two matches by now, but the second isn't finished, so the count is 1. It has
        // to stay correct although the list is hidden from the stranger.
        Assert.Equal(1, await stranger.Request(new CountMatches(user.Id)));
        string detailsId = await server.ChangeRow("", MatchHistoryDetails.Class, new() { ["TeamA"] = user.Id });
        Assert.NotNull(await stranger.Request(new GetRow(MatchHistoryDetails.Class, detailsId)));

        var home = new GetPlayersRows(PetInfo.Class, user.Id);
        var homes = await Task.WhenAll(new[] { mimi, tom, stranger }.Select(connection => connection.Request(home)));
        // The results are in the order player, friend, stranger. The stranger gets an empty list
        // and no error.
        Assert.Equal([1, 1, 0], homes.Select(static found => found.Length));
        // Friends can read the stories, but not the balance.
        Assert.DoesNotContain(nameof(PetInfo.diamond), homes[1].Single().Fields.Keys);
        var find = new FindPlayers(Id: user.Id);
        var foundPlayers = await Task.WhenAll(new[] { mimi, tom, stranger }
            .Select(connection => connection.Request(find)));
        // The stranger does find the player, but with an empty presence instead of the one entry
        // that the player and the friend see.
        Assert.Equal([1, 1, 0], foundPlayers.Select(static found => found.Single().RichPresence!.Count));
        // The friend asks for the account by its ID and receives only part of it: the name is
        // there, the coins are not.
        var account = (await mimi.Request(new GetPlayersRows(Account.Class, user.Id))).Single();
        var publicAccount = await tom.Request(new GetRow(Account.Class, account.Id));
        Assert.Equal((true, false), (publicAccount!.Fields.ContainsKey("userName"),
            publicAccount.Fields.ContainsKey("coin")));

        // Knowing the ID of a mail isn't enough to read it, not even for a friend.
        string mail = await server.ChangeRow(user.Id, PlayerMail.Class, new() { ["type"] = 0 });
        Assert.NotNull(await mimi.Request(new GetRow(PlayerMail.Class, mail)));
        Assert.Null(await tom.Request(new GetRow(PlayerMail.Class, mail)));
        // There are two kinds of refusal: these classes yield an empty list for others, while
        // those in the next loop can't be requested at all. A class that exists but is internal is
        // treated like a name that doesn't exist.
        foreach (string className in (string[])[HeirloomInventory.Class, PlayerProfile.Class])
            Assert.Empty(await tom.Request(new GetPlayersRows(className, user.Id)));
        foreach (string className in (string[])[KnownDevice.Class, "no such rows"])
            await Assert.ThrowsAsync<CloudException>(() => tom.Request(new GetPlayersRows(className, user.Id)));
    }
}
