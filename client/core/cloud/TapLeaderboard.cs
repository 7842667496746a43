namespace Velmora.Client.Core;

/// <summary>The rankings of the ladder.</summary>
public sealed class TapLeaderboard
{
    /// <summary>
    /// The ladder score with which each player starts. Leaderboard entries don't include it: add it to their values.
    /// </summary>
    public const int FirstScore = 400;

    static readonly PerGame<TapLeaderboard> instance = new(static () => new());

    public static TapLeaderboard Instance => instance.Value;

    static bool IsSignedIn => UserManager.Instance.ObjectId.Length > 0;

    /// <summary>Returns the best players; null if the request fails, as in the methods below.</summary>
    public Task<RankingRow[]?> GetLeaderboard() => Read(new ListLeaderboard(0, ListLeaderboard.MaxEntries));

    /// <summary>Returns the entries of these players, ranked among each other.</summary>
    public async Task<RankingRow[]?> GetGroupLeaderboard(IEnumerable<string> ids)
    {
        var responses = await Task.WhenAll(ids.Chunk(ListLeaderboard.MaxEntries)
            .Select(static players => Read(new ListGroupLeaderboard(players))));
        if (responses.Contains(null)) return null;
        return [.. responses.SelectMany(static rows => rows!).OrderByDescending(static row => row.Value)
            .Select(static (row, place) => row with { Rank = place })];
    }

    /// <summary>Returns the entry of one player.</summary>
    public Task<RankingRow[]?> GetOwnerLeaderboard(string userId) => Read(new FindOnLeaderboard(userId));

    static async Task<RankingRow[]?> Read(IRequest<RankingRow[]> request) =>
        IsSignedIn ? await Cloud.TryRequest(() => Cloud.Connection.Request(request)) : null;
}
