namespace Velmora.Online;

/// <summary>A request for the leaderboard, from the top.</summary>
public sealed record ListLeaderboard([MaxSize(1_000_000)] int Skip, [MaxSize(1_000_000)] int Limit)
    : IRequest<RankingRow[]>
{
    /// <summary>Maximum entries per response, and of the whole list.</summary>
    public const int MaxEntries = 200;
}

/// <summary>A request for a leaderboard of these players only.</summary>
public sealed record ListGroupLeaderboard([MaxSize(500, Each = MaxSize.Id)] string[] Players) : IRequest<RankingRow[]>;

/// <summary>A request for a player's place on the whole leaderboard. The response is empty if they have none.</summary>
public sealed record FindOnLeaderboard([MaxSize(MaxSize.Id)] string Player) : IRequest<RankingRow[]>;

/// <param name="Rank">Counts from 0.</param>
public sealed record RankingRow(int Rank, User User, double Value, Dictionary<string, double> Statistics);
