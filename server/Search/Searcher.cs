using System.Net;
using System.Net.NetworkInformation;
using System.Text.Json;
using Dapper;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>Somebody who looks for a match, as his account has him: that decides whom he meets, and how long he waits.</summary>
/// <param name="TeamRoom">in which he and his friends have begun it; empty: he is by himself</param>
/// <param name="Level">from 1 to 4, see <see cref="MatchLevel"/></param>
/// <param name="NewFriends">who have hardly played yet</param>
/// <param name="IsApart">the player or a friend has missed matches lately: while many players search, they only meet others who have, too</param>
/// <param name="IsLetDown">others have called off match after match for him, or for a friend</param>
/// <param name="House">where a rank is won, the address from which he comes; empty: nobody knows it</param>
[GenerateSerializer, Immutable]
sealed record Searcher(MatchModeType Mode, string TeamRoom, string[] Friends, int Level, int Played, int Rank,
    int LadderScore, bool IsStreamer, bool IsTester, int NewFriends = 0, bool IsApart = false, bool IsLetDown = false, string House = "")
{
    const int NewcomersMatches = 3;

    public Pool Pool => new(Mode, IsApart);

    /// <summary>
    /// Newcomers and who was let down play with bots alone, and so do their friends, where bots can take the seats. For a rank all of them have to be
    /// new: somebody else would climb by it, with a new friend each day.
    /// </summary>
    public bool MeetsNobody => Mode switch
    {
        MatchModeType.LadderMatching => false,
        _ when IsLetDown => true,
        MatchModeType.Qualifying => IsNewcomer(Played) && NewFriends == Friends.Length,
        _ => IsNewcomer(Played) || NewFriends > 0
    };

    /// <summary>Hardly any matches.</summary>
    public static bool IsNewcomer(int played) => played < NewcomersMatches;

    public bool HasFriends => Friends.Length > 0;

    /// <summary>Three friends who play for their ranks meet only others like them.</summary>
    public bool IsTrio => Mode == MatchModeType.Qualifying && Friends.Length == 2 && !IsStreamer;
}

/// <summary>Knows searching players by their accounts.</summary>
/// <param name="testers">the row that names them, and the streamers</param>
sealed class Searchers(Database database, string testers, ServerOptions options)
{
    /// <summary>Seconds: his own game has seen first that he wasn't ready.</summary>
    const int Ahead = 5;

    /// <summary>A program on this machine may bring all players, and not say from where. To a container its gateway brings them, or its own address.</summary>
    static readonly HashSet<string> here = [.. NetworkInterface.GetAllNetworkInterfaces().Select(static network => network.GetIPProperties())
        .SelectMany(static way => way.GatewayAddresses.Select(static at => at.Address).Concat(way.UnicastAddresses.Select(static at => at.Address)))
        .Append(IPAddress.Loopback).Select(Lines.HouseOf)];

    /// <summary>Returns the address by which players belong together; empty: this one tells nothing about them.</summary>
    public static string HouseOf(string address) => here.Contains(address) ? "" : address;

    sealed record Found(string Class, string Data);

    /// <summary>The match of a room was played, or called off. Whoever wasn't ready for it has to wait from then on.</summary>
    /// <param name="room">its key</param>
    public Task<bool> IsDecided(string room) => database.Read(c => c.ExecuteScalarAsync<bool>($"""
        select exists (select 1 from record where class = '{RunningMatch.Class}' and owner = @room and slot = ''
            and cast(data->>'{nameof(RunningMatch.IsDecided)}' as text) in ('1', 'true'))
        """, new { room }));

    /// <param name="house">from which he comes</param>
    public async Task<Searcher> Of(string who, MatchModeType mode, string teamRoom, string[] friends, string house)
    {
        var rows = (await database.Read(c => c.QueryAsync<Found>($"""
            select class, data from record
            where class in ('{Account.Class}', '{Battles.Class}', '{PlayerRank.Class}', '{Suspension.Class}', '{Credit.Class}') and owner = @who and slot = ''
            union all select class, data from record where class = '{Person.Class}' and id = @who
            union all select class, data from record where class = '{Testers.Class}' and id = @testers
            """, new { who, testers }))).ToDictionary(static found => found.Class, static found => found.Data);
        var row = MatchMode.Of(mode);
        var now = options.Clock.GetUtcNow().UtcDateTime;
        if (row.Foes == Foes.Strangers && !rows.ContainsKey(Account.Class))             // then nothing that he spoils could cost him anything
            throw new CloudException((int)JoinFailure.InvalidOperation, "he hasn't come in yet");
        var suspension = Of<Suspension>();
        if (row.Foes == Foes.Strangers && (suspension.Left(Beijing.Time(now)) > Ahead || !row.Admits(Of<Credit>().At(now))))
            throw new CloudException((int)JoinFailure.InvalidOperation, "he has to wait, or to behave, before he meets others again");
        if (mode == MatchModeType.LadderMatching && Of<Account>() is var account
            && (LadderGate.Missing(account.unlockHero) > 0 || !LadderGate.CanPay(account.cash)))
            throw new CloudException((int)JoinFailure.InvalidOperation, "he has too few heroes or tickets for the ladder");
        Found[] theirs = friends.Length == 0 ? [] : await OfFriends();
        var (own, listed, battles) = (Of<Battles>(), Of<Testers>(), All<Battles>());
        var played = own.matchData;
        // For a rank bots play in their place once a day, and not for a friend's sake: else he climbs by whoever calls off matches for him.
        bool isLetDown = row.IsForRank ? battles.Append(own).All(one => one.IsLetDown && one.letDown != Beijing.Day(now))
            : battles.Append(own).Any(static one => one.IsLetDown);
        // On the ladder no bots play: he would wait for his like for ever.
        bool isApart = row.Foes == Foes.Strangers && mode != MatchModeType.LadderMatching
            && All<Suspension>().Append(suspension).Any(one => one.IsApart(Beijing.Time(now)));
        return new(mode, teamRoom, friends, row.Bots == Minds.Strong ? MatchLevel.Highest : played.Skill, Math.Max(played.Played, options.PlayedBefore),
            Of<PlayerRank>().level, Of<Person>().score ?? 0, listed.anchors.Contains(who), listed.testUsers.Contains(who),
            Searcher.IsNewcomer(options.PlayedBefore) ? friends.Length - battles.Count(static one => !Searcher.IsNewcomer(one.matchData.Played)) : 0,
            isApart, isLetDown, row.IsForRank ? HouseOf(house) : "");

        async Task<Found[]> OfFriends()
        {
            var values = new DynamicParameters();
            string these = Query.List(values, "friends", friends);
            return [.. await database.Read(c => c.QueryAsync<Found>($"""
                select class, data from record where class in ('{Battles.Class}', '{Suspension.Class}') and slot = '' and owner in {these}
                """, values))];
        }

        T[] All<T>() where T : class, IRow, new() => [.. theirs.Where(static found => found.Class == T.Class).Select(static found => As<T>(found.Data))];

        T Of<T>() where T : class, IRow, new() => As<T>(rows.GetValueOrDefault(T.Class) ?? "{}");
        static T As<T>(string data) where T : class, IRow, new() =>
            new Row(new(T.Class, "", 0, 0, JsonSerializer.Deserialize<Dictionary<string, JsonElement>>(data, CloudJson.Options)!)).As<T>();
    }
}
