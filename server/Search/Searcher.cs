using System.Net;
using System.Net.NetworkInformation;
using System.Text.Json;
using Dapper;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// A player who searches for a match, with the account data that decides whom they meet and how long they wait.
/// </summary>
/// <param name="TeamRoom">the room in which the player waits, alone or with friends</param>
/// <param name="Level">from 1 to 4, see <see cref="MatchLevel"/></param>
/// <param name="NewFriends">the number of friends who are newcomers</param>
/// <param name="IsLowPriority">
/// whether the player or a friend has missed matches lately; in a crowd, such players only meet each other
/// </param>
/// <param name="IsOwedBotMatch">
/// whether several matches in a row of the player or a friend were called off, because other players weren't ready
/// </param>
/// <param name="IpAddress">
/// the player's IP address in ranked modes; empty if many players may share it, such as that of a proxy
/// </param>
[GenerateSerializer, Immutable]
sealed record Searcher(MatchModeType Mode, string TeamRoom, string[] Friends, int Level, int Played, int Rank,
    int LadderScore, bool IsStreamer, bool IsTester, int NewFriends = 0, bool IsLowPriority = false,
    bool IsOwedBotMatch = false, string IpAddress = "")
{
    const int MaxNewcomerMatches = 3;

    public SearchPool Pool => new(Mode, IsLowPriority);

    /// <summary>
    /// Newcomers, players who are owed a match with bots, and their friends only play with bots, in all modes that have
    /// them. In ranked matches, all friends must be newcomers: otherwise a player could climb with a new friend each
    /// day.
    /// </summary>
    public bool PlaysBotsOnly => Mode switch
    {
        MatchModeType.LadderMatching => false,
        _ when IsOwedBotMatch => true,
        MatchModeType.Qualifying => IsNewcomer(Played) && NewFriends == Friends.Length,
        _ => IsNewcomer(Played) || NewFriends > 0
    };

    /// <summary>Returns whether a player with this many matches is a newcomer.</summary>
    public static bool IsNewcomer(int played) => played < MaxNewcomerMatches;

    public bool HasFriends => Friends.Length > 0;

    /// <summary>Whether these are three friends in a ranked search. They only meet other such groups.</summary>
    public bool IsGroupOfThree => Mode == MatchModeType.Qualifying && Friends.Length == 2 && !IsStreamer;
}

/// <summary>Reads the account data that matters for a match search.</summary>
/// <param name="testers">the ID of the row that lists testers and streamers</param>
sealed class SearcherReader(Database database, string testers, ServerOptions options)
{
    /// <summary>
    /// Seconds by which a suspension may end earlier for the client than for the server. The client notices first that
    /// its player wasn't ready.
    /// </summary>
    const int ClockTolerance = 5;

    /// <summary>
    /// IP addresses that don't identify a player, because everybody may connect through them: a proxy on this machine,
    /// or a container's gateway.
    /// </summary>
    static volatile HashSet<string> sharedAddresses = FindSharedAddresses();

    // These addresses change, for example if the server has started before the network, or beside a new container.
    static SearcherReader() => NetworkChange.NetworkAddressChanged += static (_, _) =>
    {
        try { sharedAddresses = FindSharedAddresses(); }
        catch (NetworkInformationException) { }                     // the network has changed again, and will report it
    };

    static HashSet<string> FindSharedAddresses() =>
    [
        .. NetworkInterface.GetAllNetworkInterfaces().Select(static network => network.GetIPProperties())
            .SelectMany(static ip => ip.GatewayAddresses.Select(static gateway => gateway.Address)
                .Concat(ip.UnicastAddresses.Select(static unicast => unicast.Address)))
            .Append(IPAddress.Loopback).Select(ConnectionLimiter.GetAddressKey)
    ];

    /// <summary>
    /// Returns the IP address if players who share it probably know each other, otherwise an empty string.
    /// </summary>
    public static string GetPersonalAddress(string address) => sharedAddresses.Contains(address) ? "" : address;

    sealed record FoundRow(string Class, string Data);

    /// <summary>
    /// Returns whether a room's match was played or called off. By then, players who weren't ready have been suspended.
    /// </summary>
    /// <param name="room">the key of the room</param>
    public Task<bool> IsDecided(string room) => database.Read(c => c.ExecuteScalarAsync<bool>($"""
        select exists (select 1 from record where class = '{RunningMatch.Class}' and owner = @room and slot = ''
            and {SqlQuery.IsTrue(nameof(RunningMatch.IsDecided))})
        """, new { room }));

    /// <summary>Returns the matches in which the player has a seat that they haven't left.</summary>
    public Task<IEnumerable<StoredRow>> GetCurrentMatches(string accountId) =>
        database.Read(c => MatchSeats.GetCurrent(c, accountId));

    /// <summary>
    /// Reads a player's data. For players who may not play in this mode, it throws one of the
    /// <see cref="SearchObstacles"/>.
    /// </summary>
    public async Task<Searcher> Read(string accountId, MatchModeType mode, string teamRoom, string[] friends,
        string ipAddress)
    {
        var foundRows = await database.Read(c => c.QueryAsync<FoundRow>($"""
            select class, data from record
            where class in ('{Account.Class}', '{MatchStatistics.Class}', '{PlayerRank.Class}', '{Suspension.Class}',
                    '{Credit.Class}')
                and owner = @accountId and slot = ''
            union all select class, data from record where class = '{PlayerProfile.Class}' and id = @accountId
            union all select class, data from record where class = '{Testers.Class}' and id = @testers
            """, new { accountId, testers }));
        var rows = foundRows.ToDictionary(static row => row.Class, static row => row.Data);
        var matchMode = MatchMode.Of(mode);
        var now = options.Clock.GetUtcNow().UtcDateTime;
        // An account without this row has never entered the game, so penalties wouldn't affect it.
        if (matchMode.Opponents == Opponents.Strangers && !rows.ContainsKey(Account.Class))
            throw CreateError(SearchObstacles.IsNotReady);
        var suspension = GetRow<Suspension>();
        long suspendedSeconds = suspension.SecondsLeft(Beijing.FromUtc(now));
        if (matchMode.Opponents == Opponents.Strangers && suspendedSeconds > ClockTolerance)
            throw CreateError($"{SearchObstacles.IsSuspended}/{suspendedSeconds}");
        if (matchMode.Opponents == Opponents.Strangers && !matchMode.AcceptsCredit(GetRow<Credit>().ScoreAt(now)))
            throw CreateError(SearchObstacles.HasLittleCredit);
        if (mode == MatchModeType.LadderMatching)
        {
            var account = GetRow<Account>();
            if (LadderRequirements.CountMissingHeroes(account.unlockHero) > 0
                || !LadderRequirements.CanPay(account.cash))
                throw CreateError(SearchObstacles.IsNotReady);
        }
        FoundRow[] friendRows = friends.Length == 0 ? [] : await ReadFriends();
        var statistics = GetRow<MatchStatistics>();
        var friendStatistics = GetFriendRows<MatchStatistics>();
        var party = friendStatistics.Append(statistics);
        // In ranked modes, players are owed a match with bots once a day at most, and only if all their friends are,
        // too. Otherwise friends could call off matches to let a player climb.
        bool isOwedBotMatch = matchMode.IsRanked
            ? party.All(player => player.IsOwedBotMatch && !player.letDown.Includes(now))
            : party.Any(static player => player.IsOwedBotMatch);
        // Low-priority players may be too few for a ladder match, which has no bots.
        bool isLowPriority = matchMode.Opponents == Opponents.Strangers && mode != MatchModeType.LadderMatching
            && GetFriendRows<Suspension>().Append(suspension).Any(entry => entry.IsLowPriority(Beijing.FromUtc(now)));
        int level = matchMode.BotStrength == BotSkill.Strong ? MatchLevel.MaxLevel
            : statistics.matchData.EffectiveLevel;
        int played = Math.Max(statistics.matchData.Played, options.AssumedMatchesPlayed);
        // Friends without statistics are newcomers, too.
        int experiencedFriends = friendStatistics.Count(static row => !Searcher.IsNewcomer(row.matchData.Played));
        int newFriends = Searcher.IsNewcomer(options.AssumedMatchesPlayed) ? friends.Length - experiencedFriends : 0;
        var testersAndStreamers = GetRow<Testers>();
        return new(mode, teamRoom, friends, level, played, GetRow<PlayerRank>().level,
            GetRow<PlayerProfile>().score ?? 0,
            testersAndStreamers.anchors.Contains(accountId), testersAndStreamers.testUsers.Contains(accountId),
            newFriends, isLowPriority, isOwedBotMatch, matchMode.IsRanked ? GetPersonalAddress(ipAddress) : "");

        static CloudException CreateError(string obstacle) => new((int)JoinFailure.InvalidOperation, obstacle);

        async Task<FoundRow[]> ReadFriends()
        {
            var values = new DynamicParameters();
            string friendList = SqlQuery.AddInClause(values, "friends", friends);
            return [.. await database.Read(c => c.QueryAsync<FoundRow>($"""
                select class, data from record
                where class in ('{MatchStatistics.Class}', '{Suspension.Class}') and slot = '' and owner in {friendList}
                """, values))];
        }

        T[] GetFriendRows<T>() where T : class, IRow, new() =>
            [.. friendRows.Where(static row => row.Class == T.Class)
                .Select(static row => As<T>(row.Data))];

        T GetRow<T>() where T : class, IRow, new() => As<T>(rows.GetValueOrDefault(T.Class) ?? "{}");

        static T As<T>(string data) where T : class, IRow, new()
        {
            var fields = JsonSerializer.Deserialize<Dictionary<string, JsonElement>>(data, CloudJson.Options)!;
            return new Row(new(T.Class, "", 0, 0, fields)).As<T>();
        }
    }
}
