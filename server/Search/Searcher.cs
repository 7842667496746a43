using System.Text.Json;
using Dapper;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>Somebody who looks for a match, as his account has him: that decides whom he meets, and how long he waits.</summary>
/// <param name="TeamRoom">in which he and his friends have begun it; empty: he is by himself</param>
/// <param name="Level">from 1 to 4, see <see cref="MatchLevel"/></param>
[GenerateSerializer, Immutable]
sealed record Searcher(MatchModeType Mode, string TeamRoom, string[] Friends, int Level, int Played, int Rank, int LadderScore, bool IsStreamer, bool IsTester)
{
    const int NewcomersMatches = 3;

    /// <summary>Strangers don't meet him, where bots can take their places.</summary>
    public bool IsNew => Played < NewcomersMatches && Mode != MatchModeType.LadderMatching;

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

    sealed record Found(string Class, string Data);

    public async Task<Searcher> Of(string who, MatchModeType mode, string teamRoom, string[] friends)
    {
        var rows = (await database.Read(c => c.QueryAsync<Found>("""
            select class, data from record where class in ('UserForm', 'BattleData', 'QualifyingForm', 'SuspensionForm', 'CreditScoreForm') and owner = @who and slot = ''
            union all select class, data from record where class = '_User' and id = @who
            union all select class, data from record where class = 'TestUserForm' and id = @testers
            """, new { who, testers }))).ToDictionary(static found => found.Class, static found => found.Data);
        var row = MatchMode.Of(mode);
        if (row.Foes == Foes.Strangers && (Suspension.Left(Of(Suspension.Class), Beijing.Time(options.Clock.GetUtcNow().UtcDateTime)) > Ahead || !row.Admits(Of("CreditScoreForm").Int("creditScore", FairPlay.FullCredit))))
            throw new CloudException((int)JoinFailure.InvalidOperation, "he has to wait, or to behave, before he meets others again");
        if (mode == MatchModeType.LadderMatching && Of(Account.Class).As<Account>() is var account && (LadderGate.Missing(account.unlockHero) > 0 || !LadderGate.CanPay(account.cash)))
            throw new CloudException((int)JoinFailure.InvalidOperation, "he has too few heroes or tickets for the ladder");
        var (played, listed) = (Of("BattleData").As<Dictionary<string, int>>("matchData") ?? [], Of("TestUserForm"));
        return new(mode, teamRoom, friends, row.Bots == Minds.Strong ? MatchLevel.Highest : played.GetValueOrDefault("level", 2), Math.Max(played.GetValueOrDefault("totalField"), options.PlayedBefore),
            Of("QualifyingForm").Int("level"), Of("_User").Int("score"), Lists("anchors"), Lists("testUsers"));

        Row Of(string name) => new(new(name, "", 0, 0, rows.TryGetValue(name, out var data) ? JsonSerializer.Deserialize<Dictionary<string, JsonElement>>(data, CloudJson.Options)! : []));
        bool Lists(string name) => listed.As<List<string>>(name)?.Contains(who) == true;
    }
}
