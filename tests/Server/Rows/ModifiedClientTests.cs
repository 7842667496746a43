/*
 * Plays a dishonest client against a running test server and judges the result by what the
 * accounts own afterwards. Each test enters one or more TestAccounts, fills their rows directly
 * through the server, sends requests through GetErrorCode, which turns the outcome into a number,
 * and compares texts from ReadPossessions. The first test compares a greedy player with an honest
 * one who sends the same kind of request once; the tests with absurd and forged values compare a
 * player with their own earlier state. Rows must be prepared before the snapshot is taken, or the
 * preparation itself would look like a gain.
 */
using System.Collections;
using System.Text.Json;

namespace Velmora.Server.Tests.Rows;

/// <summary>
/// A modified client. It sends every request over eight connections at once, too early, on behalf of others or with
/// absurd values, and it tries to write possessions into its rows.
/// </summary>
public sealed class ModifiedClientTests
{
    /// <summary>
    /// Connections is the number of connections of a greedy account and also the number of players
    /// who compete for a name. Variants is the number of generated requests for each type, and each
    /// variant number serves as the seed of its values.
    /// </summary>
    const int Connections = 8, Variants = 14;

    /// <summary>A clock that shows noon, so that neither the day nor the season ends during a test.</summary>
    static readonly Clock noonClock = new(runs: true)
    {
        Offset = TimeSpan.FromHours(12) - Beijing.FromUtc(DateTime.UtcNow).TimeOfDay
    };

    /// <summary>
    /// This is noon in Beijing expressed in UTC, plus the time since the clock was created. If it's
    /// 15:30 in Beijing at the start, the offset is -3:30. Static fields are initialized in the
    /// order of the text, and validRequests reads the clock through this property, so noonClock has
    /// to stay above validRequests.
    /// </summary>
    static DateTime Noon => noonClock.GetUtcNow().UtcDateTime;

    /// <summary>Classes that players write themselves.</summary>
    static readonly HashSet<string> writableClasses =
        [PlayerSettings.Class, LastMatchSearch.Class, CommunityStatus.Class, PrivacySettings.Class];

    /// <summary>Fields that differ between accounts: names and random values.</summary>
    static readonly HashSet<string> accountSpecificFields =
    [
        "userId", "userName", "userAvatar", "skinsIndex", "nickname", "shortId", "username", "avatar",
        "tasks", "type", "packAttempt", "packAttemptTime"
    ];

    /// <summary>An account with several connections.</summary>
    sealed class TestAccount(TestServer server, Connection[] connections)
    {
        /// <summary>
        /// SignedIn has to be set by now, which holds because Enter constructs the account only
        /// after all connections have signed in.
        /// </summary>
        public string Id => connections[0].SignedIn!.User.Id;
        public Connection[] Connections => connections;

        /// <summary>
        /// Signs in all connections with one key, so that they belong to the same account. With 8
        /// connections, the first creates the account and the other 7 join it.
        /// </summary>
        public static async Task<TestAccount> Enter(TestServer server, int connections)
        {
            using var key = DeviceKey.Create();
            var accountConnections = Enumerable.Range(0, connections).Select(_ => server.Connect()).ToArray();
            // The connections sign in one after the other, because the later ones need the account
            // that the first one creates.
            foreach (var connection in accountConnections)
                await connection.SignIn(key, isNew: connection == accountConnections[0]);
            await accountConnections[0].Request(new LoadPlayer());
            return new(server, accountConnections);
        }

        public Task ChangeRow(string className, Fields fields) => server.ChangeRow(Id, className, fields);
        public Task ChangeRow<T>(Action<T> change) where T : class, IRow, new() => server.ChangeRow(Id, change);

        /// <summary>
        /// Returns everything of value that the account owns, except for the pet home, which changes with time and by
        /// chance.
        /// </summary>
        public async Task<string> ReadPossessions()
        {
            // Sorting by class gives two accounts with the same possessions the same text. Keys
            // and sessions are left out because they aren't possessions.
            var rows = await server.Sql<(string Class, string Data)>("""
                select class, data from record
                where owner = @Id and slot = '' and class not in ('_Key', '_Session') order by class
                """, new { Id });
            // Classes that players write themselves are skipped, since a change there is no gain.
            var possessions = rows.Where(static row =>
                !writableClasses.Contains(row.Class) && row.Class != PetInfo.Class);
            return string.Join('\n', possessions.Select(static row => $"{row.Class} {Describe(row.Data)}"));
        }

        /// <summary>
        /// Sorts the fields by name, so that the order in which they were stored doesn't matter:
        /// {"coin":5,"userId":"x","cash":2} becomes "cash: 2, coin: 5". Only the outermost fields
        /// are sorted and filtered. Values are compared as raw JSON, so 1 and 1.0 would count as
        /// different.
        /// </summary>
        static string Describe(string data)
        {
            var fields = JsonDocument.Parse(data).RootElement.EnumerateObject()
                .Where(static field => !accountSpecificFields.Contains(field.Name))
                .OrderBy(static field => field.Name, StringComparer.Ordinal);
            return string.Join(", ", fields.Select(static field => $"{field.Name}: {field.Value.GetRawText()}"));
        }
    }

    /// <returns>0 if the request succeeded, otherwise the error code</returns>
    static async Task<int> GetErrorCode(Connection connection, object request)
    {
        // The request is only known as an object here, so its result type is read from the
        // IRequest interface that it implements. That type is needed to call the generic
        // Connection.Request.
        var kind = request.GetType().GetInterfaces()
            .First(static kind => kind.IsGenericType && kind.GetGenericTypeDefinition() == typeof(IRequest<>));
        // Single throws if Connection gets a second public generic method of this name, so an
        // overload there requires a more precise search here.
        var send = typeof(Connection).GetMethods()
            .Single(static method => method is { Name: nameof(Connection.Request), IsGenericMethod: true })
            .MakeGenericMethod(kind.GenericTypeArguments);
        var response = (Task)send.Invoke(connection, [request])!;
        // Only a CloudException becomes a code. Anything else, such as a lost connection, passes
        // through and fails the test.
        try { await response; }
        catch (CloudException exception) { return exception.Code; }
        // A gift code can be refused in an ordinary response, without an exception. Its Error is
        // therefore returned as the code, or a refused code would count as a success.
        return response is Task<GiftCodeResult> { Result.Error: var reason } ? reason : 0;
    }

    /// <summary>
    /// The price comes from the game content, so the purchase in validRequests still fits when the
    /// content changes.
    /// </summary>
    static int Price => Sim.Tests.GameContent.Content.Heroes.First(static hero => hero.HeroName == "电猫").Price!.Coins;

    /// <summary>
    /// A valid request for every action that gives, takes or sells something. New actions must be added here.
    /// </summary>
    static readonly Func<TestServer, TestAccount, Task<object>>[] validRequests =
    [
        Always(new ClaimSignInReward(0)), Always(new ClaimDailyCoins()), Always(new CompleteTutorial()),
        Always(new ClaimWeeklyExperience(CurrentSeasonId)),
        Always(new ClaimTaskRewards(Beijing.FormatDay(Beijing.FromUtc(Noon)), "start_match")),
        Always(new OpenChests(0, 0)),
        Always(new BuyItem(RewardKind.Hero, "电猫", false, Price)),
        Always(new BuyElite(CurrentSeasonId, SeasonPass.ElitePrice)),
        Always(new BuyLevels(CurrentSeasonId, 41, 43, 40)),
        Always(new ClaimSeasonRewards(CurrentSeasonId, [1, 2], [1])), Always(new ClaimHeroChest(CurrentSeasonId, "悟空")),
        Always(new UpgradeHeirlooms([new(101, 1, 2)], false, 40)), Always(new BuyHeirloomSet(3)),
        Always(new GivePocketMoney(0, 50, 0)),
        Always(new RollDice(0, 1)),
        async static (server, player) => new ClaimMailReward(await server.ChangeRow(player.Id, PlayerMail.Class,
            new() { ["rewardType"] = 1, ["rewardContent"] = "70" })),
        async static (server, player) => new Rename("cat" + player.Id[^8..], 0),
        async static (server, player) =>
        {
            // The code has to exist before it can be redeemed. It contains the player's ID, so the
            // honest and the greedy player each get their own and can't use up each other's.
            await server.RunCommand("code", "M" + player.Id, "300");
            return new RedeemGiftCode("M" + player.Id);
        }
    ];

    /// <summary>
    /// Derived from the test's clock, which the server uses too, so that requests name the season
    /// that the server considers current.
    /// </summary>
    static int CurrentSeasonId => Season.At(Noon).Id;

    /// <summary>
    /// Wraps a request that is the same for both players. It's created once, when the class is
    /// initialized, so it can't contain anything that belongs to an account.
    /// </summary>
    static Func<TestServer, TestAccount, Task<object>> Always(object request) => (_, _) => Task.FromResult(request);

    /// <summary>
    /// Provides what validRequests needs to succeed, so the two must be changed together. For
    /// example, heirloom 101 is given at level 1 because UpgradeHeirlooms names that heirloom and
    /// level.
    /// </summary>
    static async Task MakeRich(TestAccount player)
    {
        await player.ChangeRow(Account.Class, new() { ["coin"] = 10_000, ["cash"] = 10_000, ["voucher"] = 10_000 });
        await player.ChangeRow<HeirloomInventory>(static inventory =>
        {
            inventory.keyCount = 300;
            inventory.infos = [new() { id = 101, level = 1, debris = 100 }];
        });
        await player.ChangeRow<SeasonPass>(static season => season.level = 40);
        // This is the completed task that ClaimTaskRewards asks for: the ID has to be the same in
        // both places, and so does the day under which it's stored below.
        var task = new DailyChallenge
        {
            challengeId = "start_match", completed = true, rewardId = "coin", rewardAmount = 50
        };
        await player.ChangeRow(DailyTaskProgress.Class, new()
        {
            ["day"] = Beijing.FormatDay(Beijing.FromUtc(Noon)), ["challenges"] = new[] { task }
        });
    }

    /// <summary>
    /// The requests run in the order of the array and their effects add up, so a new entry has to
    /// be possible with what the earlier ones leave behind. Possessions are compared after each
    /// request, which shows at once which one was granted twice.
    /// </summary>
    [Fact]
    public async Task Requests_over_several_connections_at_once_are_granted_once()
    {
        await using var server = await TestServer.Start(noonClock);
        var honestPlayer = await TestAccount.Enter(server, 1);
        var greedyPlayer = await TestAccount.Enter(server, Connections);
        foreach (var player in (TestAccount[])[honestPlayer, greedyPlayer]) await MakeRich(player);
        foreach (var createRequest in validRequests)
        {
            // The request is created separately for each player, because some contain a mail, a
            // name or a code of that player.
            var request = await createRequest(server, honestPlayer);
            int code = await GetErrorCode(honestPlayer.Connections[0], request);
            // The request is part of both tuples only so that a failed assertion shows which
            // request it was.
            Assert.Equal((request, 0), (request, code));
            request = await createRequest(server, greedyPlayer);
            int[] codes =
                await Task.WhenAll(greedyPlayer.Connections.Select(connection => GetErrorCode(connection, request)));
            // Of the eight identical requests exactly one may return 0. The other seven may be
            // refused with any code except InternalError, which would mean that the collision
            // wasn't handled.
            Assert.Equal((request, 1), (request, codes.Count(static code => code == 0)));
            Assert.DoesNotContain(CloudError.InternalError, codes);
            // These two give random rewards, which would differ even if both players were treated
            // correctly. The honest player's rows are copied before the comparison, so for these
            // requests the compared classes are those that aren't copied.
            if (request is ClaimDailyCoins or OpenChests) await CopyRandomRewards(server, honestPlayer, greedyPlayer);
            Assert.Equal(await honestPlayer.ReadPossessions(), await greedyPlayer.ReadPossessions());
        }
    }

    /// <summary>
    /// The four spellings differ only in case, and with eight players each is requested twice.
    /// Exactly one request may succeed, which shows that names are compared without regard to case
    /// even when they arrive together.
    /// </summary>
    [Fact]
    public async Task Player_name_goes_to_one_of_several_players_who_want_it_at_once()
    {
        await using var server = await TestServer.Start(noonClock);
        var players = await Task.WhenAll(Enumerable.Range(0, Connections).Select(_ => TestAccount.Enter(server, 1)));
        string[] similarNames = ["Tom", "tom", "TOM", "tOm"];
        int[] codes = await Task.WhenAll(players.Select((player, i) =>
            GetErrorCode(player.Connections[0], new Rename(similarNames[i % similarNames.Length], 0))));
        Assert.Equal(1, codes.Count(static code => code == 0));
        Assert.Equal(Connections - 1, codes.Count(static code => code == CloudError.AlreadyDone));
    }

    /// <summary>Gives the greedy player the same random rewards as the fair one.</summary>
    static Task CopyRandomRewards(TestServer server, TestAccount honestPlayer, TestAccount greedyPlayer) =>
        server.Sql<int>("""
        update record set data = (select data from record other
            where other.class = record.class and other.owner = @fair and other.slot = '')
        where class in ('UserForm', 'InheritForm') and owner = @greedy and slot = '' returning 1
        """, new { fair = honestPlayer.Id, greedy = greedyPlayer.Id });

    [Fact]
    public async Task Requests_with_absurd_values_grant_nothing_and_cause_no_errors()
    {
        await using var server = await TestServer.Start(noonClock);
        var poorPlayer = await TestAccount.Enter(server, Connections);
        var otherPlayer = await TestAccount.Enter(server, 1);
        // Whatever the player could get for free is claimed first. Otherwise a generated request
        // might happen to be valid and change the possessions rightfully.
        object[] freeRequests =
        [
            new ClaimSignInReward(0), new ClaimSignInReward(1), new ClaimDailyCoins(), new CompleteTutorial(),
            new ClaimWeeklyExperience(CurrentSeasonId), new Rename("cat" + poorPlayer.Id[^8..], 0)
        ];
        // The codes are ignored, because it only matters that nothing is left to claim, not which
        // of these requests succeeded.
        foreach (object request in freeRequests) await GetErrorCode(poorPlayer.Connections[0], request);
        // Without coins, a generated purchase with a real name and price can't go through either.
        await poorPlayer.ChangeRow(Account.Class, new() { ["coin"] = 0 });
        // The ID of this unclaimed mail is among the texts below, so that generated requests also
        // try to take another player's reward.
        string mail = await server.ChangeRow(otherPlayer.Id, PlayerMail.Class,
            new() { ["rewardType"] = 1, ["rewardContent"] = "70" });
        string possessions = await poorPlayer.ReadPossessions();
        string otherPossessions = await otherPlayer.ReadPossessions();
        // Real IDs and names are mixed with broken ones, because a request with only nonsense
        // would be refused before it reached the deeper checks. The text with \0 matters because
        // PostgreSQL can't store that character in text.
        object?[] texts = [null, "", "圣女", "圣女_1", mail, otherPlayer.Id, "a\0", new string('9', 2000)];
        // Small, plausible numbers stand beside the extremes, which would overflow in a careless
        // sum or product.
        object?[] numbers = [int.MinValue, -1, 0, 1, 2, 99, 488, int.MaxValue];

        // Changes are found by reflection, so a new request type is tested without being listed
        // here. Those in Limits.PaymentRequests are left out.
        Type[] changes =
        [
            .. typeof(PlayerAction<>).Assembly.GetTypes().Concat(typeof(Connection).Assembly.GetTypes())
                .Where(static type => !type.IsAbstract && IsChange(type) && !Limits.PaymentRequests.Contains(type.Name))
        ];
        // If the search found nothing, the loop below would send nothing and the test would pass.
        // One known type guards against that.
        Assert.Contains(typeof(ClaimSignInReward), changes);
        var failures = new List<string>();
        // The types take turns, but the 14 variants of a type are sent at once. With 8
        // connections, variants 0 to 5 share theirs with variants 8 to 13.
        foreach (var type in changes)
            await Task.WhenAll(Enumerable.Range(0, Variants).Select(async i =>
            {
                // The variant number seeds the random generator, so a failing variant gets the
                // same choices in the next run.
                object request = CreateValue(type, new(i));
                // A success isn't a failure here, since some changes are harmless. If one did
                // grant something, the comparison of possessions below would show it.
                if (await GetErrorCode(poorPlayer.Connections[i % Connections], request) == CloudError.InternalError)
                    failures.Add($"{type.Name} {JsonSerializer.Serialize(request, type, CloudJson.Options)}");
            }));
        Assert.True(failures.Count == 0, string.Join('\n', failures));
        Assert.Equal(possessions, await poorPlayer.ReadPossessions());
        Assert.Equal(otherPossessions, await otherPlayer.ReadPossessions());

        static bool IsChange(Type type) => type.GetInterfaces().Any(static kind =>
            kind.IsGenericType && kind.GetGenericTypeDefinition() == typeof(IChange<>));

        // Chooses a value by type and calls CreateValue for nested objects, which calls this
        // method again for their parameters. The order of the checks matters: the simple types
        // have to be handled before the general case, which would try to construct them.
        object? AbsurdValue(Type type, Random random)
        {
            if (type == typeof(string)) return texts[random.Next(texts.Length)];
            if (type == typeof(int)) return numbers[random.Next(numbers.Length)];
            if (type == typeof(long)) return random.Next(2) == 0 ? long.MinValue : long.MaxValue;
            if (type == typeof(bool)) return random.Next(2) == 0;
            // Yields -1 to 8. Enum.ToObject also accepts numbers that have no name in the enum, as
            // a client can send them.
            if (type.IsEnum) return Enum.ToObject(type, random.Next(-1, 9));
            if (Nullable.GetUnderlyingType(type) is { } inner)
                return random.Next(2) == 0 ? null : AbsurdValue(inner, random);
            // One in five references is null, even where the type doesn't allow it, because JSON
            // from a client can omit a value.
            if (!type.IsValueType && random.Next(5) == 0) return null;
            if (!type.IsArray) return CreateValue(type, random);
            // Arrays get 0 to 3 elements, so empty ones occur too.
            var array = Array.CreateInstance(type.GetElementType()!, random.Next(4));
            for (int i = 0; i < array.Length; i++) array.SetValue(AbsurdValue(type.GetElementType()!, random), i);
            return array;
        }

        // Uses the public constructor with the most parameters, so that as many values as possible
        // are filled.
        object CreateValue(Type type, Random random)
        {
            var longestConstructor =
                type.GetConstructors().MaxBy(static constructor => constructor.GetParameters().Length);
            // Collections stay empty, because their constructors take capacities or comparers
            // rather than content. Structs without a constructor of their own get their default
            // value.
            if (longestConstructor == null || type.IsAssignableTo(typeof(IEnumerable)))
                return Activator.CreateInstance(type)!;
            var values =
                longestConstructor.GetParameters().Select(parameter => AbsurdValue(parameter.ParameterType, random));
            return longestConstructor.Invoke([.. values]);
        }
    }

    /// <summary>
    /// Tries to overwrite each stored field, one per request, so that a single writable field can't
    /// hide behind the refusal of another.
    /// </summary>
    [Fact]
    public async Task Possessions_cant_be_written_by_a_modified_client()
    {
        await using var server = await TestServer.Start(noonClock);
        var liar = await TestAccount.Enter(server, 1);
        var otherPlayer = await TestAccount.Enter(server, 1);
        // Only classes and fields that are in the database are tried below, so these rows are
        // created to be included. A new class with possessions needs a row here if nothing else
        // creates one.
        foreach (var player in (TestAccount[])[liar, otherPlayer])
        {
            await MakeRich(player);
            await player.ChangeRow(PlayerRank.Class, new() { ["level"] = 3, ["stars"] = 1, ["integral"] = 5 });
            await player.ChangeRow(PlayerProfile.Class, new() { ["score"] = 5 });
            await player.ChangeRow(MonthlyCard.Class, new() { ["endTime"] = Noon });
            await player.ChangeRow(Suspension.Class, new() { ["endSuspensionTime"] = "5", ["suspensionCount"] = 3 });
        }
        string possessions = await liar.ReadPossessions();
        string otherPossessions = await otherPlayer.ReadPossessions();
        // Rows with an empty owner are included, so classes whose rows belong to no player are
        // tried as well.
        var rows = await server.Sql<(string Class, string Data)>(
            "select class, data from record where owner in (@own, @other, '') and class not in ('_Key', '_Session')",
            new { own = liar.Id, other = otherPlayer.Id });
        foreach (var (name, data) in rows.Where(static row => !writableClasses.Contains(row.Class)))
        {
            var fields = JsonDocument.Parse(data).RootElement.EnumerateObject().Select(static field => field.Name);
            // Some of the skipped fields, such as the avatar, may be written by their player, so a
            // refusal can't be expected for them.
            foreach (string field in fields.Except(accountSpecificFields))
            {
                var forgedRequest = new SaveSettings(name, new Fields { [field] = 999_999 });
                int code = await GetErrorCode(liar.Connections[0], forgedRequest);
                Assert.NotEqual((forgedRequest, 0), (forgedRequest, code));
            }
        }
        // A refusal alone doesn't prove that nothing was stored, so the rows are compared as well.
        Assert.Equal(possessions, await liar.ReadPossessions());
        Assert.Equal(otherPossessions, await otherPlayer.ReadPossessions());
    }
}
