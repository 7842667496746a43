using System.Net;
using System.Net.NetworkInformation;
using System.Text.Json;
using Dapper;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>A player who looks for a match. What their account says decides whom they meet, and how long they wait.</summary>
/// <param name="TeamRoom">in which the player and their friends began the search; empty: the player is alone</param>
/// <param name="Level">from 1 to 4, see <see cref="MatchLevel"/></param>
/// <param name="NewFriends">how many of the friends have hardly played yet</param>
/// <param name="IsLowPriority">the player or a friend has missed matches lately: while many players search, they only meet others who have, too</param>
/// <param name="IsOwedBotMatch">others have called off several matches in a row for the player, or for a friend</param>
/// <param name="IpAddress">in ranked modes, the address from which the player comes; empty: it says nothing</param>
[GenerateSerializer, Immutable]
sealed record Searcher(MatchModeType Mode, string TeamRoom, string[] Friends, int Level, int Played, int Rank,
    int LadderScore, bool IsStreamer, bool IsTester, int NewFriends = 0, bool IsLowPriority = false, bool IsOwedBotMatch = false, string IpAddress = "")
{
    const int NewcomersMatches = 3;

    public SearchPool Pool => new(Mode, IsLowPriority);

    /// <summary>
    /// Newcomers, players who were let down, and their friends play with bots alone, where bots can take the seats. In ranked matches all friends have to
    /// be new: otherwise a player could climb with a new friend each day.
    /// </summary>
    public bool PlaysBotsOnly => Mode switch
    {
        MatchModeType.LadderMatching => false,
        _ when IsOwedBotMatch => true,
        MatchModeType.Qualifying => IsNewcomer(Played) && NewFriends == Friends.Length,
        _ => IsNewcomer(Played) || NewFriends > 0
    };

    /// <summary>Returns whether that is hardly any matches.</summary>
    public static bool IsNewcomer(int played) => played < NewcomersMatches;

    public bool HasFriends => Friends.Length > 0;

    /// <summary>Three friends in a ranked search. They only meet other such groups.</summary>
    public bool IsGroupOfThree => Mode == MatchModeType.Qualifying && Friends.Length == 2 && !IsStreamer;
}

/// <summary>Reads from the accounts what counts for a search.</summary>
/// <param name="testers">the row that names testers and streamers</param>
sealed class SearcherReader(Database database, string testers, ServerOptions options)
{
    /// <summary>Seconds by which a client may be ahead of the server: it sees first that its player wasn't ready.</summary>
    const int ClockTolerance = 5;

    /// <summary>Addresses that say nothing about a player: a proxy on this machine or the gateway of a container may bring all of them.</summary>
    static readonly HashSet<string> sharedAddresses = [.. NetworkInterface.GetAllNetworkInterfaces().Select(static network => network.GetIPProperties())
        .SelectMany(static way => way.GatewayAddresses.Select(static at => at.Address).Concat(way.UnicastAddresses.Select(static at => at.Address)))
        .Append(IPAddress.Loopback).Select(ConnectionLimiter.GetAddressKey)];

    /// <summary>Returns the address by which players belong together; empty: this one tells nothing about them.</summary>
    public static string GetPersonalAddress(string address) => sharedAddresses.Contains(address) ? "" : address;

    sealed record Found(string Class, string Data);

    /// <summary>Returns whether the match of a room was played, or called off. From then on a player who wasn't ready has to wait.</summary>
    /// <param name="room">the key of the room</param>
    public Task<bool> IsDecided(string room) => database.Read(c => c.ExecuteScalarAsync<bool>($"""
        select exists (select 1 from record where class = '{RunningMatch.Class}' and owner = @room and slot = ''
            and cast(data->>'{nameof(RunningMatch.IsDecided)}' as text) in ('1', 'true'))
        """, new { room }));

    /// <param name="ipAddress">the address from which the player comes</param>
    public async Task<Searcher> Read(string accountId, MatchModeType mode, string teamRoom, string[] friends, string ipAddress)
    {
        var rows = (await database.Read(c => c.QueryAsync<Found>($"""
            select class, data from record
            where class in ('{Account.Class}', '{MatchStatistics.Class}', '{PlayerRank.Class}', '{Suspension.Class}', '{Credit.Class}')
                and owner = @who and slot = ''
            union all select class, data from record where class = '{PlayerProfile.Class}' and id = @who
            union all select class, data from record where class = '{Testers.Class}' and id = @testers
            """, new { who = accountId, testers }))).ToDictionary(static found => found.Class, static found => found.Data);
        var row = MatchMode.Of(mode);
        var now = options.Clock.GetUtcNow().UtcDateTime;
        if (row.Opponents == Opponents.Strangers && !rows.ContainsKey(Account.Class))             // this account has nothing to lose
            throw new CloudException((int)JoinFailure.InvalidOperation, "this player hasn't come in yet");
        var suspension = Of<Suspension>();
        if (row.Opponents == Opponents.Strangers
            && (suspension.SecondsLeft(Beijing.FromUtc(now)) > ClockTolerance || !row.AcceptsCredit(Of<Credit>().ScoreAt(now))))
            throw new CloudException((int)JoinFailure.InvalidOperation, "this player has to wait, or has too little credit");
        if (mode == MatchModeType.LadderMatching && Of<Account>() is var account
            && (LadderRequirements.CountMissingHeroes(account.unlockHero) > 0 || !LadderRequirements.CanPay(account.cash)))
            throw new CloudException((int)JoinFailure.InvalidOperation, "this player has too few heroes or tickets for the ladder");
        Found[] theirs = friends.Length == 0 ? [] : await OfFriends();
        var (own, listed, battles) = (Of<MatchStatistics>(), Of<Testers>(), All<MatchStatistics>());
        var played = own.matchData;
        // In ranked modes bots take their place once a day, and not for a friend's sake: otherwise friends could call off matches to let a player climb.
        bool isLetDown = row.IsRanked ? battles.Append(own).All(one => one.IsOwedBotMatch && one.letDown != Beijing.FormatDay(now))
            : battles.Append(own).Any(static one => one.IsOwedBotMatch);
        // On the ladder no bots play: the player would wait for ever.
        bool isApart = row.Opponents == Opponents.Strangers && mode != MatchModeType.LadderMatching
            && All<Suspension>().Append(suspension).Any(one => one.IsLowPriority(Beijing.FromUtc(now)));
        return new(mode, teamRoom, friends, row.Bots == BotSkill.Strong ? MatchLevel.MaxLevel : played.EffectiveLevel,
            Math.Max(played.Played, options.AssumedMatchesPlayed),
            Of<PlayerRank>().level, Of<PlayerProfile>().score ?? 0, listed.anchors.Contains(accountId), listed.testUsers.Contains(accountId),
            Searcher.IsNewcomer(options.AssumedMatchesPlayed) ? friends.Length - battles.Count(static one => !Searcher.IsNewcomer(one.matchData.Played)) : 0,
            isApart, isLetDown, row.IsRanked ? GetPersonalAddress(ipAddress) : "");

        async Task<Found[]> OfFriends()
        {
            var values = new DynamicParameters();
            string these = SqlQuery.AddInClause(values, "friends", friends);
            return [.. await database.Read(c => c.QueryAsync<Found>($"""
                select class, data from record where class in ('{MatchStatistics.Class}', '{Suspension.Class}') and slot = '' and owner in {these}
                """, values))];
        }

        T[] All<T>() where T : class, IRow, new() => [.. theirs.Where(static found => found.Class == T.Class).Select(static found => As<T>(found.Data))];

        T Of<T>() where T : class, IRow, new() => As<T>(rows.GetValueOrDefault(T.Class) ?? "{}");
        static T As<T>(string data) where T : class, IRow, new() =>
            new Row(new(T.Class, "", 0, 0, JsonSerializer.Deserialize<Dictionary<string, JsonElement>>(data, CloudJson.Options)!)).As<T>();
    }
}
