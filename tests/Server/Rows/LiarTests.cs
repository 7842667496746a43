/*
 * Plays greedy and dishonest clients against a real test server and checks that they gain nothing.
 * Ask sends any request and turns the outcome into a number, 0 for done; Books writes an account's
 * valuable rows as text, so two accounts, or one before and after, can be compared. The tests send
 * honest deeds through eight connections at once, let eight players want one name, build random
 * requests by reflection, and try to save stored fields directly. All of them run on one clock set
 * to noon.
 */
using System.Collections;
using System.Text.Json;

namespace Velmora.Server.Tests.Rows;

/// <summary>
/// A program that asks for everything: at eight doors at once, too early, for others, with numbers that make no sense; and that writes down
/// itself what it would like to own.
/// </summary>
public sealed class LiarTests
{
    /// <summary>
    /// Variants is the number of random wishes made for each type of change; with more variants
    /// than doors, some doors carry two at once.
    /// </summary>
    const int Doors = 8, Variants = 14;

    /// <summary>By which no day and no season ends meanwhile.</summary>
    static readonly Clock noon = new(runs: true) { Ahead = TimeSpan.FromHours(12) - Beijing.Time(DateTime.UtcNow).TimeOfDay };

    /// <summary>
    /// Also read while the list of honest deeds is initialised, so the clock has to be declared
    /// above that list.
    /// </summary>
    static DateTime Noon => noon.GetUtcNow().UtcDateTime;

    /// <summary>What players write themselves; then what an account is called, and what chance has chosen for it.</summary>
    static readonly HashSet<string> taste = [Custom.Class, LastSearch.Class, Community.Class, Permissions.Class],
        own =
        [
            "userId", "userName", "userAvatar", "skinsIndex", "nickname", "shortId", "username", "avatar",
            "tasks", "type", "packAttempt", "packAttemptTime"
        ];

    /// <summary>One account, over several connections.</summary>
    sealed class Player(TestServer server, Connection[] doors)
    {
        public string Id => doors[0].SignedIn!.User.Id;
        public Connection[] Doors => doors;

        public static async Task<Player> Enter(TestServer server, int doors)
        {
            using var key = DeviceKey.Make();
            var all = Enumerable.Range(0, doors).Select(_ => server.Connect()).ToArray();
            // One after the other: the first door creates the account, and the rest sign in to it
            // with the same key.
            foreach (var door in all) await door.SignIn(key, isNew: door == all[0]);
            await all[0].Ask(new ComeIn());
            return new(server, all);
        }

        public Task Have(string className, Fields fields) => server.Give(Id, className, fields);
        public Task Have<T>(Action<T> change) where T : class, IRow, new() => server.Give(Id, change);

        /// <summary>All that has any worth, but for the pet home: there time and chance do what they like.</summary>
        public async Task<string> Books()
        {
            // Reads the table itself, not the server's answers, so a change that the server
            // doesn't report shows too. Keys and sessions are left out, as they differ between
            // accounts anyway.
            var rows = await server.Sql<(string Class, string Data)>(
                "select class, data from record where owner = @Id and slot = '' and class not in ('_Key', '_Session') order by class", new { Id });
            // One line per class with its fields sorted by name, so equal possessions give equal
            // text in whatever order the fields were stored.
            return string.Join('\n',
                rows.Where(static row => !taste.Contains(row.Class) && row.Class != PetInfo.Class)
                    .Select(static row => row.Class + " " + string.Join(", ", JsonDocument.Parse(row.Data).RootElement.EnumerateObject()
                .Where(static field => !own.Contains(field.Name)).OrderBy(static field => field.Name, StringComparer.Ordinal)
                .Select(static field => $"{field.Name}: {field.Value.GetRawText()}"))));
        }
    }

    /// <returns>0: it was done; else why not</returns>
    static async Task<int> Ask(Connection who, object request)
    {
        // The request is only known as an object here, so its reply type is read from IRequest<>
        // and the generic Ask is closed over it at run time.
        var reply = request.GetType().GetInterfaces()
            .First(static kind => kind.IsGenericType && kind.GetGenericTypeDefinition() == typeof(IRequest<>)).GenericTypeArguments;
        var answer = (Task)typeof(Connection).GetMethods().Single(static method => method is { Name: nameof(Connection.Ask), IsGenericMethod: true })
            .MakeGenericMethod(reply).Invoke(who, [request])!;
        // Only a refusal by the server becomes a number; any other exception goes on and fails the
        // test.
        try { await answer; }
        catch (CloudException refusal) { return refusal.Code; }
        // A CodeAnswer reports its refusal in Error without throwing, so a finished task alone
        // doesn't mean that the deed was done.
        return answer is Task<CodeAnswer> { Result.Error: var why } ? why : 0;
    }

    /// <summary>What gives, takes or sells something, each as an honest game asks for it. A new deed has to come in here.</summary>
    static readonly Func<TestServer, Player, Task<object>>[] honest =
    [
        Says(new ClaimDay(0)), Says(new TakeDailyGift()), Says(new FinishLesson()), Says(new SignInWeek(Now)),
        Says(new TakeTasks(Beijing.Day(Beijing.Time(Noon)), "start_match")), Says(new OpenChests(0, 0)),
        Says(new Buy(GiftKind.Hero, "电猫", false, 2888)), Says(new BuyElite(Now, SeasonPass.ElitePrice)), Says(new BuyLevels(Now, 41, 43, 40)),
        Says(new ClaimLevels(Now, [1, 2], [1])), Says(new ChooseHero(Now, "悟空")),
        Says(new RaiseGear([new(101, 1, 2)], false, 40)), Says(new BuyPage(3)), Says(new GivePocketMoney(0, 50, 0)), Says(new RollDice(0, 1)),
        async static (server, who) => new TakeLetter(await server.Give(who.Id, PlayerMail.Class, new() { ["rewardType"] = 1, ["rewardContent"] = "70" })),
        async static (server, who) => new Rename("cat" + who.Id[^8..], 0),
        async static (server, who) =>
        {
            // The code contains the account's Id, so the fair and the greedy player each exchange
            // one of their own.
            await server.Operate("code", "M" + who.Id, "300");
            return new ExchangeCode("M" + who.Id);
        }
    ];

    static int Now => Season.At(Noon).Id;

    /// <summary>
    /// For deeds that are the same for everyone. Those that need a letter, a name or a code of the
    /// player's own are written out as functions instead.
    /// </summary>
    static Func<TestServer, Player, Task<object>> Says(object deed) => (_, _) => Task.FromResult(deed);

    /// <summary>
    /// Gives what the honest deeds need to succeed: money, keys, debris for gear 101, a season
    /// level, and today's start_match already completed. Without it a refusal would say nothing
    /// about asking twice.
    /// </summary>
    static async Task MakeRich(Player player)
    {
        await player.Have(Account.Class, new() { ["coin"] = 10_000, ["cash"] = 10_000, ["voucher"] = 10_000 });
        await player.Have<Gear>(static gear => (gear.keyCount, gear.infos) = (300, [new() { id = 101, level = 1, debris = 100 }]));
        await player.Have<SeasonPass>(static season => season.level = 40);
        await player.Have(TodaysTasks.Class,
            new() { ["day"] = Beijing.Day(Beijing.Time(Noon)),
                ["challenges"] = new DailyChallenge[] { new() { challengeId = "start_match", completed = true, rewardId = "coin", rewardAmount = 50 } } });
    }

    [Fact]
    public async Task What_is_asked_for_at_eight_doors_at_once_is_had_once()
    {
        await using var server = await TestServer.Start(noon);
        // Both get the same riches and the same deeds in the same order; the fair one asks once,
        // the greedy one through all doors. Whatever the two own differently afterwards was gained
        // or lost by asking at once.
        var (fair, greedy) = (await Player.Enter(server, 1), await Player.Enter(server, Doors));
        foreach (var player in (Player[])[fair, greedy]) await MakeRich(player);
        foreach (var deed in honest)
        {
            var asked = await deed(server, fair);
            // The deed stands on both sides of the comparison only so that a failure names it.
            Assert.Equal((asked, 0), (asked, await Ask(fair.Doors[0], asked)));
            asked = await deed(server, greedy);
            int[] answers = await Task.WhenAll(greedy.Doors.Select(door => Ask(door, asked)));
            // Exactly one of the eight may succeed. The other seven have to be refused properly,
            // which the next line checks: a fault is no refusal.
            Assert.Equal((asked, 1), (asked, answers.Count(static answer => answer == 0)));
            Assert.DoesNotContain(Refused.Fault, answers);
            // These two draw by chance, so the greedy player's rows of two classes are overwritten
            // with the fair one's before comparing. Otherwise the books would differ here and
            // after every later deed.
            if (asked is TakeDailyGift or OpenChests) await Even(server, fair, greedy);
            Assert.Equal(await fair.Books(), await greedy.Books());
        }
    }

    [Fact]
    public async Task Of_eight_who_want_a_name_at_once_one_is_called_so()
    {
        await using var server = await TestServer.Start(noon);
        var all = await Task.WhenAll(Enumerable.Range(0, Doors).Select(_ => Player.Enter(server, 1)));
        // Differ only in case, and eight players share four spellings, so each is asked for twice.
        // One success and seven times Already means that case doesn't make a name different.
        string[] alike = ["Tom", "tom", "TOM", "tOm"];
        int[] answers = await Task.WhenAll(all.Select((player, i) => Ask(player.Doors[0], new Rename(alike[i % alike.Length], 0))));
        Assert.Equal((1, Doors - 1), (answers.Count(static answer => answer == 0), answers.Count(static answer => answer == Refused.Already)));
    }

    /// <summary>Chance has given them different things.</summary>
    static Task Even(TestServer server, Player fair, Player greedy) => server.Sql<int>("""
        update record set data = (select data from record other where other.class = record.class and other.owner = @fair and other.slot = '')
        where class in ('UserForm', 'InheritForm') and owner = @greedy and slot = '' returning 1
        """, new { fair = fair.Id, greedy = greedy.Id });

    [Fact]
    public async Task Odd_wishes_give_nothing_and_break_nothing()
    {
        await using var server = await TestServer.Start(noon);
        var (poor, other) = (await Player.Enter(server, Doors), await Player.Enter(server, 1));
        // Takes what is free beforehand, because a random wish could hit on it rightfully and
        // change the books.
        foreach (object free in (object[])[new ClaimDay(0), new ClaimDay(1), new TakeDailyGift(), new FinishLesson(),
            new SignInWeek(Now), new Rename("cat" + poor.Id[^8..], 0)])
            await Ask(poor.Doors[0], free);
        // With no coins, a wish that costs coins can't be fulfilled either.
        await poor.Have(Account.Class, new() { ["coin"] = 0 });
        // The letter belongs to the other player and its id is among the texts below, so some
        // wishes may reach for it. Both books are written after it was given, so it doesn't count
        // as a change.
        string letter = await server.Give(other.Id, PlayerMail.Class, new() { ["rewardType"] = 1, ["rewardContent"] = "70" }),
            before = await poor.Books(), others = await other.Books();
        // Missing, empty, foreign and overlong texts, one with a zero character inside, and
        // numbers from the lowest int to the highest.
        object?[] texts = [null, "", "圣女", "圣女_1", letter, other.Id, "a\0", new string('9', 2000)],
            numbers = [int.MinValue, -1, 0, 1, 2, 99, 488, int.MaxValue];

        // Found by reflection, so a new type of change is tried out without being entered here.
        var changes = typeof(Deed<>).Assembly.GetTypes().Concat(typeof(Connection).Assembly.GetTypes())
            .Where(static type => !type.IsAbstract && !type.Name.EndsWith("OnTrial")
            && type.GetInterfaces().Any(static kind => kind.IsGenericType && kind.GetGenericTypeDefinition() == typeof(IChange<>))).ToArray();
        // Shows that the search finds something; with an empty list the test would pass without
        // asking anything.
        Assert.Contains(typeof(ClaimDay), changes);
        var faults = new List<string>();
        foreach (var type in changes)
            await Task.WhenAll(Enumerable.Range(0, Variants).Select(async i =>
            {
                // The variant is the seed, so wish number 5 of a type is drawn the same way in
                // each run and a fault can be repeated.
                object wish = Make(type, new(i));
                // Other refusals are fine, and so is success; whether a success gave anything
                // shows in the books at the end.
                if (await Ask(poor.Doors[i % Doors], wish) == Refused.Fault)
                    faults.Add($"{type.Name} {JsonSerializer.Serialize(wish, type, CloudJson.Options)}");
            }));
        Assert.True(faults.Count == 0, string.Join('\n', faults));
        Assert.Equal((before, others), (await poor.Books(), await other.Books()));

        object? Odd(Type type, Random chance)
        {
            if (type == typeof(string)) return texts[chance.Next(texts.Length)];
            if (type == typeof(int)) return numbers[chance.Next(numbers.Length)];
            if (type == typeof(long)) return chance.Next(2) == 0 ? long.MinValue : long.MaxValue;
            if (type == typeof(bool)) return chance.Next(2) == 0;
            // From -1 to 8, as the upper bound is excluded, so values that the enum doesn't define
            // can come up.
            if (type.IsEnum) return Enum.ToObject(type, chance.Next(-1, 9));
            if (Nullable.GetUnderlyingType(type) is { } inner) return chance.Next(2) == 0 ? null : Odd(inner, chance);
            // One in five objects or arrays is missing. Strings and nullable values have been
            // dealt with above, with chances of their own.
            if (!type.IsValueType && chance.Next(5) == 0) return null;
            if (!type.IsArray) return Make(type, chance);
            // Zero to three elements, each drawn anew, so empty arrays and repeated elements
            // occur.
            var all = Array.CreateInstance(type.GetElementType()!, chance.Next(4));
            for (int i = 0; i < all.Length; i++) all.SetValue(Odd(type.GetElementType()!, chance), i);
            return all;
        }

        object Make(Type type, Random chance)
        {
            // The constructor with the most parameters lets chance fill in the most. Collections
            // are created empty instead, as is a type without a public constructor.
            var made = type.IsAssignableTo(typeof(IEnumerable)) ? null : type.GetConstructors().MaxBy(static made => made.GetParameters().Length);
            return made?.Invoke([.. made.GetParameters().Select(parameter => Odd(parameter.ParameterType, chance))]) ?? Activator.CreateInstance(type)!;
        }
    }

    [Fact]
    public async Task Nobody_writes_down_what_he_would_like_to_own()
    {
        await using var server = await TestServer.Start(noon);
        var (liar, other) = (await Player.Enter(server, 1), await Player.Enter(server, 1));
        foreach (var player in (Player[])[liar, other])
        {
            await MakeRich(player);
            // More kinds of rows for both, so that the lies below find their fields as well; only
            // fields that are stored get tried.
            await player.Have(PlayerRank.Class, new() { ["level"] = 3, ["stars"] = 1, ["integral"] = 5 });
            await player.Have(Person.Class, new() { ["score"] = 5 });
            await player.Have(MonthlyCard.Class, new() { ["endTime"] = Noon });
            await player.Have(Suspension.Class, new() { ["endSuspensionTime"] = "5", ["suspensionCount"] = 3 });
        }
        var before = (await liar.Books(), await other.Books());
        // An empty owner brings in rows that belong to no player, so the liar tries those too.
        var rows = await server.Sql<(string Class, string Id, string Data)>(
            "select class, id, data from record where owner in (@own, @other, '') and class not in ('_Key', '_Session')",
            new { own = liar.Id, other = other.Id });
        foreach (var (name, id, data) in rows.Where(static row => !taste.Contains(row.Class)))
            foreach (var (i, field) in JsonDocument.Parse(data).RootElement.EnumerateObject().Select(static field => field.Name).Except(own).Index())
            {
                var lie = new Fields { [field] = 999_999 };
                // Three ways to lie, taken in turn by the field's number: 0 names the row by its
                // id, 1 only the class, as if it were new, and 2 the other player as owner. Field
                // 3 starts again with the id.
                Change change = (i % 3) switch { 0 => new(name, id) { Set = lie }, 1 => new(name) { First = lie, Set = lie },
                    _ => new(name, Of: other.Id) { First = [], Set = lie } };
                // Any refusal will do, but 0 would mean that the lie was saved.
                Assert.NotEqual((change, 0), (change, await Ask(liar.Doors[0], new SaveRows(change))));
            }
        // A refusal alone isn't enough: nothing may have been written in spite of it, for the liar
        // or for the other.
        Assert.Equal(before, (await liar.Books(), await other.Books()));
    }
}
