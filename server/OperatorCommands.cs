using System.Data.Common;
using System.Globalization;

namespace Velmora.Server;

/// <summary>
/// The commands with which operators give rewards and roles. They change the database directly, even while servers run.
/// </summary>
sealed class OperatorCommands
{
    const string Everybody = "everybody";

    /// <summary>The word after a number of vouchers, as in "80vouchers". A number alone means coins.</summary>
    const string Vouchers = "vouchers";

    /// <summary>How long after the end of a day in UTC the day ends in the last time zone.</summary>
    static readonly TimeSpan latestTimeZone = TimeSpan.FromHours(12);

    /// <summary>The roles of players, with the row and the field that list them.</summary>
    static readonly Dictionary<string,
        (string Class, Func<Edition, string> Id, string Field, Func<StoredRow, List<string>> Read)> roles = new()
    {
        ["helper"] = (ChatModerators.Class, static edition => edition.ChatManagers,
            nameof(ChatModerators.administrators), static row => row.As<ChatModerators>().administrators),
        ["tester"] = (Testers.Class, static edition => edition.TestUsers, nameof(Testers.testUsers),
            static row => row.As<Testers>().testUsers),
        ["streamer"] = (Testers.Class, static edition => edition.TestUsers, nameof(Testers.anchors),
            static row => row.As<Testers>().anchors)
    };

    const string RoleUsage = "velmora-server helper|tester|streamer PLAYER [no]\n"
        + "  gives a player a role, or with \"no\" removes it: "
        + "helpers can mute others in the chat, testers can start matches without waiting,\n"
        + "  and players of any experience can join the matches of streamers";

    const string CodeUsage = "velmora-server code CODE REWARD [MAX [UNTIL]]\n"
        + "  a gift code for coins (500) or vouchers (80vouchers), which MAX players can use. "
        + "The last half is reserved for players\n"
        + "  who have played a match. It expires when the day UNTIL, such as 2027-01-31, has ended in all time zones. "
        + "The same command\n"
        + "  changes an existing code.";

    public const string Usage = $"""
        velmora-server status
          players, rooms, matches, delays and log entries of each running server
        velmora-server give PLAYER REWARD TITLE [TEXT]
          mail with a reward for a player, or for "everybody": coins (500), vouchers (80vouchers), a hero ("Lady Halo"),
          a skin ("Lady Halo Lily") or nothing (0)
        {RoleUsage}
        {CodeUsage}
        PLAYER is a name, or the ID in the player's settings. The commands use the same database as the server.
        """;

    /// <summary>Maximum attempts of a command on a busy machine, where the database may end a transaction.</summary>
    const int MaxAttempts = 5;

    readonly RowStore store;
    readonly IdGenerator ids = new(TimeProvider.System);
    readonly Transaction transaction;

    OperatorCommands(Database database, Transaction transaction)
    {
        this.transaction = transaction;
        store = new(database, ids, TimeProvider.System);
    }

    /// <summary>Runs a command and returns what it has done.</summary>
    public static async Task<string> Run(string[] arguments, string address)
    {
        var command = Parse(arguments);
        if (!address.Contains('=') && !File.Exists(address))
            throw new FileNotFoundException($"there is no database {address}. "
                + "Run the command in the folder where you started the server, or add --database with the file's path");
        await using var database = Database.Create(address);
        return await database.RunOrExplain(() => Retry.Run(
            () => database.RunTransaction(transaction =>
                command(new(database, transaction))),
            MaxAttempts, canRetry: IsUndone));

        // If the exception has an error code, the database has undone the command, so it can be repeated. Without a
        // code, the command may have been stored, and a repeated one would give a reward twice.
        bool IsUndone(Exception exception) =>
            exception is DbException { SqlState: not null } && database.IsTransient(exception);
    }

    /// <summary>Returns what a command does. Throws if there is no such command.</summary>
    static Func<OperatorCommands, Task<string>> Parse(string[] arguments) => arguments switch
    {
        ["status"] => static run => ServerMetrics.Read(run.transaction, DateTimeOffset.UtcNow),
        ["give", var player, var reward, var title, .. { Length: <= 1 } text] =>
            run => run.SendReward(player, reward, title, text.FirstOrDefault("")),
        [var role, var player] when roles.ContainsKey(role) => run => run.SetRole(role, player, hasRole: true),
        [var role, var player, "no"] when roles.ContainsKey(role) => run => run.SetRole(role, player, hasRole: false),
        ["code", var code, var coins, .. { Length: <= 2 } limits] => run => run.SetGiftCode(code, coins, limits),
        _ => throw new FormatException($"no such command: {string.Join(' ', arguments)}. These exist:\n{Usage}")
    };

    async Task<string> SendReward(string player, string reward, string title, string text)
    {
        var (kind, content) = ParseReward(reward);
        if (player == Everybody)
        {
            await store.Add(transaction, "",
                new RewardForAllPlayers { title = title, describe = text, rewardType = kind, rewardContent = content });
            return "everybody gets the mail when they next start the game";
        }
        var (id, name) = await Find(player);
        await store.Add(transaction, id, new RewardForPlayer { title = title, describe = text, rewardType = kind,
            rewardContent = content });
        return $"{name} gets the mail when they next start the game";
    }

    /// <summary>
    /// Returns a reward: 0 nothing, 1 coins, 2 a hero, 3 a skin, 4 vouchers. Throws if the game has no such hero or
    /// skin.
    /// </summary>
    static (int Kind, string Content) ParseReward(string reward)
    {
        if (reward == "0") return (0, reward);
        if (ParseMoney(reward) is { } money) return (money.AreVouchers ? 4 : 1, $"{money.Count}");
        string key = new HeroAndSkinNames(new(Sim.DataFolder.Find())).Find(reward);
        return (Rules.Reward.HeroOrSkin(key).Kind == RewardKind.Hero ? 2 : 3, key);
    }

    static (int Count, bool AreVouchers)? ParseMoney(string amount)
    {
        bool areVouchers = amount.EndsWith(Vouchers, StringComparison.Ordinal);
        string number = areVouchers ? amount[..^Vouchers.Length] : amount;
        if (!int.TryParse(number, NumberStyles.None, CultureInfo.InvariantCulture, out int count)) return null;
        return (count, areVouchers);
    }

    async Task<string> SetRole(string role, string player, bool hasRole)
    {
        var (className, id, field, read) = roles[role];
        var (accountId, name) = await Find(player);
        string rowId = id(Edition.Read(Sim.DataFolder.Find()));
        var row = await store.Lock(transaction, className, rowId, "") ?? throw NotReady;
        var others = read(row).Where(other => other != accountId);
        await store.Write(transaction, row, new Fields { [field] = others.Concat(hasRole ? [accountId] : []) });
        return $"{name} is {(hasRole ? "a" : "no longer a")} {role} when they next start the game";
    }

    async Task<string> SetGiftCode(string code, string amount, string[] limits)
    {
        int ParseNumber(string text) =>
            int.TryParse(text, NumberStyles.None, CultureInfo.InvariantCulture, out int number) ? number
                : throw new FormatException($"{text} isn't a number");
        DateTime ParseDay(string text) =>
            DateTime.TryParseExact(text, "yyyy-MM-dd", CultureInfo.InvariantCulture, DateTimeStyles.None, out var day)
                ? day
                : throw new FormatException($"{text} isn't a date such as 2027-01-31");
        var (count, areVouchers) = ParseMoney(amount)
            ?? throw new FormatException($"{amount} isn't a number of coins or {Vouchers}");
        var gift = new GiftCode([new(areVouchers ? GiftCodes.Vouchers : GiftCodes.Coins, count)],
            limits.Length > 1 ? ParseDay(limits[1]).AddDays(1) + latestTimeZone : null,
            limits.Length > 0 ? ParseNumber(limits[0]) : null);
        // Players may type codes in any way, but the server only looks for them as typed and in capitals.
        var row = await store.Lock<GiftCode>(transaction, code);
        if (row == null)
        {
            code = code.ToUpperInvariant();
            await store.Add(transaction, "", gift, code);
            row = await store.Lock<GiftCode>(transaction, code);
        }
        await store.Replace(transaction, row!, gift);
        return gift.until < DateTime.UtcNow ? $"{code} has expired, so players can't use it"
            : $"{code} gives {count} {(areVouchers ? Vouchers : "coins")}";
    }

    /// <summary>Finds a player by ID or name. Several players may have the same name.</summary>
    async Task<(string Id, string Name)> Find(string player)
    {
        string profiles = StoredRow.SelectFrom<PlayerProfile>();
        var rows =
            await transaction.QueryAll<StoredRow>($"{profiles} and {Accounts.HasShortIdSql}", new { shortId = player });
        if (rows.Length == 0)
            rows = await transaction.QueryAll<StoredRow>($"{profiles} and {Accounts.HasNicknameSql}",
                new { name = player });
        var users = rows.Select(Accounts.ToUser).Where(user => user.ShortId == player || user.Nickname == player)
            .ToArray();
        return users switch
        {
            [var user] => (user.Id, user.Nickname),
            [] => throw new FormatException("there is no player " + player),
            _ => throw new FormatException($"several players are called {player}. Use one of these IDs: "
                + string.Join(", ", users.Select(user => user.ShortId)))
        };
    }

    static FormatException NotReady => new("no server has used this database yet");
}
