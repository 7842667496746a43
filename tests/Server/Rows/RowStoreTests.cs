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

    static Dictionary<string, JsonElement> Fields(object values) =>
        CloudJson.Write(values).EnumerateObject().ToDictionary(p => p.Name, p => p.Value);

    static async Task<Row> Save(Connection connection, RowChange change) =>
        new((await connection.Request(new SaveRows(change)))[0]!);

    public sealed class Everything : IRow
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
        var time = new DateTime(2026, 5, 1, 23, 59, 58).AddTicks(1234567);
        var made = await Save(mimi, new(PlayerSettings.Class)
        {
            InitialFields = Fields(new { large = 9007199254740993, small = 0.1f, flag = true, text = "a\"+'\\ 猫🐈",
                time,
                map = new Dictionary<string, int> { ["圣女"] = 3 }, list = new int[0] })
        });
        var read = new Row((await mimi.Request(new FindRows(new RowQuery(PlayerSettings.Class).Where("userId",
            user.Id)))).Single());
        var all = read.As<Everything>();
        Assert.Equal((9007199254740993, 0.1f, true, "a\"+'\\ 猫🐈", time, 3, 0),
            (all.large, all.small, all.flag, all.text, all.time, all.map["圣女"], all.list!.Count));
        Assert.Matches("^[0-9a-f]{24}$", read.Id);
        Assert.Equal((made.Id, read.CreatedAt), (read.Id, read.UpdatedAt));
    }

    [Fact]
    public async Task Row_of_a_player_is_created_once_by_simultaneous_writes()
    {
        var writes = Enumerable.Range(0, 8).Select(i => Save(mimi, new(PlayerSettings.Class)
        {
            Set = Fields(new Dictionary<string, int> { ["field" + i] = i }),
            InitialFields = Fields(new { first = true })
        }));
        await Task.WhenAll(writes);
        var row = await Save(mimi, new(PlayerSettings.Class) { InitialFields = Fields(new { first = false }) });
        Assert.Equal((1, true),
            (await mimi.Request(new CountRows(new RowQuery(PlayerSettings.Class).Where("userId", user.Id))),
            row.GetValue("first")?.GetBoolean()));
        Assert.Equal(Enumerable.Range(0, 8).Cast<int?>(), Enumerable.Range(0, 8)
            .Select(i => row.GetValue("field" + i)?.GetInt32()));
    }

    [Fact]
    public async Task Rows_and_fields_that_arent_the_players_cant_be_written()
    {
        var (other, guest) = await server.Enter();
        string match = await server.ChangeRow("", MatchHistoryDetails.Class, new() { ["winTeam"] = 0 });
        string mail = await server.ChangeRow(user.Id, PlayerMail.Class, new() { ["title"] = "secret" });
        RowChange[] refused =
        [
            new(Account.Class) { InitialFields = Fields(new { voucher = 1 }) },
            new(Account.Class) { InitialFields = Fields(new { userId = user.Id }) },
            new(Account.Class, Owner: user.Id) { Set = Fields(new { coin = 1 }) },
            new(PlayerMail.Class, mail) { Set = Fields(new { type = 1 }) },
            new(MatchHistoryDetails.Class, match) { Set = Fields(new { winTeam = 1 }) },
            new(PetInfo.Class) { InitialFields = Fields(new { diamond = 1 }) },
            new(MatchHistoryDetails.Class) { InitialFields = Fields(new { winTeam = 0 }) },
            new(MatchHistoryEntry.Class) { InitialFields = Fields(new { isFinish = true }) },
            new(Mute.Class, Owner: user.Id) { InitialFields = Fields(new { endTime = DateTime.MaxValue }) },
            new(RankLevel.Class, 0.ToString("x24")) { Set = Fields(new { maxStars = 0 }) },
            new(RewardForPlayer.Class) { InitialFields = Fields(new { rewardType = 1 }) },
            new(PlayerProfile.Class, guest.Id) { Set = Fields(new { score = 9000 }) }
        ];
        foreach (var change in refused)
            await Assert.ThrowsAsync<CloudException>(() => other.Request(new SaveRows(change)));
        await server.ChangeRow(guest.Id, Account.Class, []);
        foreach (string field in (string[])["voucher", "unlockHero/圣女"])
            await Assert.ThrowsAsync<CloudException>(() =>
                other.Request(new SaveRows(new RowChange(Account.Class) { Set = new Fields { [field] = 1 } })));
        Assert.Equal(guest.Id, (await Save(other, new(PlayerSettings.Class) { InitialFields = [],
            Set = Fields(new { userId = user.Id }) })).Owner);
        Assert.Empty(await other.Request(new FindRows(new RowQuery(PlayerMail.Class).Where("userId", user.Id))));
    }

    [Fact]
    public async Task Row_search_compares_sorts_and_pages()
    {
        for (int i = 0; i < 12; i++)
            await server.ChangeRow(user.Id, MatchHistoryEntry.Class,
                new() { ["number"] = i, ["isFinish"] = i % 2 == 0, ["score"] = i / 2f, ["kda"] = "1/2/" + i });
        // values of another type never match, and cause no error
        await server.ChangeRow(user.Id, MatchHistoryEntry.Class,
            new() { ["number"] = 12, ["isFinish"] = "yes", ["score"] = "five" });
        RowQuery All() => new RowQuery(MatchHistoryEntry.Class).Where("userId", user.Id);
        async Task<int[]> Find(RowQuery search) =>
            [.. (await mimi.Request(new FindRows(search))).Select(static row => row.Fields["number"].GetInt32())];

        Assert.Equal((int[])[10, 8, 6],
            await Find((All() with { Limit = 3 }).Where("isFinish", true).OrderBy("number", descending: true)));
        Assert.Equal((int[])[4, 6], await Find((All() with { Limit = 2, Skip = 2 }).Where("isFinish", true)
            .OrderBy(RowQuery.UpdatedAt)));
        Assert.Equal((int[])[9, 10, 11], await Find(All().AtLeast("score", 4.5).OrderBy("number")));
        Assert.Equal((int[])[2, 7], await Find(All().OneOf("kda", ["1/2/7", "1/2/2", "'"]).OrderBy("number")));
        Assert.Empty(await Find(All().OneOf("userId", [])));
        Assert.Equal(6, await mimi.Request(new CountRows(All().Where("isFinish", false).Where("userId", user.Id))));
        await Assert.ThrowsAsync<CloudException>(() => Find(All().Where("a' or 'a", 1)));
    }

    [Fact]
    public async Task Server_has_ranks_and_prices_and_keeps_what_operators_write()
    {
        await server.Sql<int>("""update record set data = '{"administrators":["mimi"]}' where class = 'ChatManageForm' returning 1""");
        await server.Restart();
        var prices = new Row((await mimi.Request(new FindRows(new(Prices.Class)))).Single()).As<Prices>();
        Assert.Equal(2888, prices.heroPrice["电猫"]);
        Assert.Equal(Enumerable.Range(1, 25),
            (await mimi.Request(new FindRows(new RowQuery(RankLevel.Class).OrderBy("level")))).Select(static row =>
                new Row(row).As<RankLevel>().level));
        Assert.Equal(["mimi"], new Row((await mimi.Request(new FindRows(new("ChatManageForm")))).Single()).As<ChatModerators>().administrators);
    }

    [Fact]
    public async Task Long_mail_to_everybody_doesnt_prevent_sign_in()
    {
        await server.RunCommand("give", "everybody", "0", "News", new('a', 10_000));
        await mimi.Request(new LoadPlayer());
        var mail = (await mimi.Request(new FindRows(new(PlayerMail.Class)))).Single(static mail =>
            new Row(mail).As<PlayerMail>().content.Length == 10_000);
        Assert.Equal(1, (await Save(mimi,
            new(PlayerMail.Class, mail.Id) { Set = Fields(new { type = 1 }) })).As<PlayerMail>().type);
    }

    /// <summary>A modified client may request them anyway.</summary>
    [Fact]
    public async Task Rows_that_are_hidden_or_for_friends_reach_nobody_else()
    {
        var (tom, _) = await server.Enter();
        var (stranger, _) = await server.Enter();
        await mimi.Request(new LoadPlayer());
        await tom.Request(new RequestFriendship(user.Id));
        await mimi.Request(new AnswerFriendRequest((await mimi.Request(new ListFriendRequests(0, 10))).Single().Id,
            FriendAnswer.Accept));
        await mimi.Request(new SetPresence(true, new() { ["status"] = "here" }));
        await server.ChangeRow(user.Id, MatchHistoryEntry.Class, new() { ["isFinish"] = true, ["isWin"] = true });

        RowQuery Matches() => new RowQuery(MatchHistoryEntry.Class).Where("userId", user.Id).Where("isFinish", true);
        Assert.Equal((1, 1), await CountVisible(stranger, Matches()));
        await mimi.Request(new SaveRows(new RowChange(PrivacySettings.Class) { Set =
            new Fields { [nameof(PrivacySettings.hideRecord)] = true } }));
        // Everybody may know how many matches a player has played.
        Assert.Equal((0, 1), await CountVisible(stranger, Matches()));
        Assert.Equal(0, await stranger.Request(new CountRows(Matches().Where("isWin", true))));
        Assert.Equal((1, 1), await CountVisible(mimi, Matches()));
        string ended = await server.ChangeRow("", MatchHistoryDetails.Class, new() { ["TeamA"] = user.Id });
        // Others have played in this match, too.
        Assert.Equal((1, 1), await CountVisible(stranger,
            new RowQuery(MatchHistoryDetails.Class).Where(RowQuery.Id, ended)));
        Assert.Equal((0, 0), await CountVisible(stranger, new RowQuery(MatchHistoryDetails.Class).Where("userId", "")));

        var home = new RowQuery(PetInfo.Class).Where("userId", user.Id);
        int[] homes = await Task.WhenAll(new[] { mimi, tom,
            stranger }.Select(connection => connection.Request(new CountRows(home))));
        Assert.Equal([1, 1, 0], homes);
        var read = (await tom.Request(new FindRows(home))).Single();
        // Friends can read the stories, but not the balance.
        Assert.DoesNotContain(nameof(PetInfo.diamond), read.Fields.Keys);
        var told = await Task.WhenAll(new[] { mimi, tom,
            stranger }.Select(connection => connection.Request(new FindPlayers(Id: user.Id))));
        Assert.Equal([1, 1, 0], told.Select(static found => found.Single().RichPresence!.Count));
        Assert.Equal(0,
            await tom.Request(new CountRows(new RowQuery(HeirloomInventory.Class).Where("userId", user.Id))));

        static async Task<(int, int)> CountVisible(Connection connection, RowQuery search) =>
            ((await connection.Request(new FindRows(search))).Length, await connection.Request(new CountRows(search)));
    }
}
