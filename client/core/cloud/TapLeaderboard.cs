namespace Velmora.Client.Core;

/// <summary>The rankings of the ladder.</summary>
public sealed class TapLeaderboard
{
    /// <summary>The ladder score with which each player starts. The board only counts the changes since then.</summary>
    public const int FirstScore = 400;

    static readonly PerGame<TapLeaderboard> own = new(static () => new());

    public static TapLeaderboard Instance => own.Value;

    static bool IsSignedIn => UserManager.Instance.ObjectId.Length > 0;

    public Task<RankingRow[]?> GetLeaderboard() => Read(new ReadBoard(0, ReadBoard.Top));
    public async Task<RankingRow[]?> GetGroupLeaderboard(IEnumerable<string> ids)
    {
        var some = await Task.WhenAll(ids.Chunk(ReadBoard.Top).Select(static some => Read(new ReadGroup(some))));
        return some.Contains(null) ? null
            : [.. some.SelectMany(static rows => rows!).OrderByDescending(static row => row.Value).Select(static (row, place) => row with { Rank = place })];
    }
    public Task<RankingRow[]?> GetOwnerLeaderboard(string userId) => Read(new ReadPlace(userId));

    static async Task<RankingRow[]?> Read(IRequest<RankingRow[]> request) => IsSignedIn ? await Cloud.OrNone(() => Cloud.Connection.Ask(request)) : null;
}
