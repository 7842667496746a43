namespace Velmora.Server;

/// <summary>
/// The matches that players have started on this server and that aren't simulated to their end yet. Each costs time and
/// memory, even if nobody plays it.
/// </summary>
sealed class MatchLimiter(ConnectedPlayers players)
{
    /// <summary>
    /// How many matches an account that has played may start before they count for its IP address. Players may have
    /// several running matches, because a match that they have left continues with others, or until bots have finished
    /// it.
    /// </summary>
    public const int GuaranteedMatches = 3;

    /// <param name="IpAddress">Null if the match doesn't count for an IP address.</param>
    readonly record struct StartedMatch(NetworkMatch Match, string Account, string? IpAddress);

    readonly List<StartedMatch> matches = [];

    /// <summary>Checks whether an account may start another match.</summary>
    /// <exception cref="CloudException">Too many matches are running.</exception>
    public void Check(string account)
    {
        var quota = Limits.RunningMatches;
        int matchCount = CountByAccount(account);
        bool countsForAddress = CountsForAddress(account);
        // New accounts at an IP address share its limit.
        int newPlayers = Math.Max(players.NewPlayers.CountAtAddressOf(account), 1);
        var maxRunning = Math.Clamp(quota.PerAddress / newPlayers, 1, quota.PerAccount);
        if (matchCount >= maxRunning
            || countsForAddress && CountByIpAddress(players.GetIpAddress(account)) >= quota.PerAddress)
            throw new CloudException(CloudError.RateLimited,
                "too many matches that this player or others at the same IP address have started are running");
    }

    public void Add(NetworkMatch match, string account)
    {
        string? ipAddress = CountsForAddress(account) ? players.GetIpAddress(account) : null;
        lock (matches)
        {
            matches.RemoveAll(static started => started.Match.IsFinished);
            matches.Add(new(match, account, ipAddress));
        }
    }

    bool CountsForAddress(string account) =>
        players.NewPlayers.CountAtAddressOf(account) > 0 || CountByAccount(account) >= GuaranteedMatches;

    int CountByAccount(string account) => Count(match => match.Account == account);
    int CountByIpAddress(string ipAddress) => Count(match => match.IpAddress == ipAddress);

    int Count(Predicate<StartedMatch> condition)
    {
        lock (matches) return matches.Count(started => !started.Match.IsFinished && condition(started));
    }
}
