namespace Velmora.Client.Core;

/// <summary>The ladder: what a match is worth, and who stands where.</summary>
public sealed class TapLeaderboard
{
    /// <summary>What everybody has on the ladder before his first match. The board only counts what came after.</summary>
    public const int FirstScore = 400;
    const int Top = 200;

    static readonly Own<TapLeaderboard> own = new(static () => new());

    public static TapLeaderboard Instance => own.Value;

    static bool IsSignedIn => UserManager.Instance.ObjectId.Length > 0;

    /// <summary>What a match adds to the score. The best of a team gets one more, if he was good.</summary>
    public int GetAddLeaderScore(float mvpScore, bool isMvp, bool isWin)
    {
        int change = isWin
            ? mvpScore switch { < 9 => 3, < 11 => 4, < 13 => 5, _ => 6 }
            : mvpScore switch { < 7 => -5, < 9 => -4, < 11 => -3, _ => -2 };
        return isMvp && mvpScore >= (isWin ? 8 : 6) ? change + 1 : change;
    }

    /// <returns>the change, also when it can't be written</returns>
    public int UpdateLeaderboardStatistics(float mvpScore, bool isMvp, bool isWin, bool isTeamMatching)
    {
        int change = GetAddLeaderScore(mvpScore, isMvp, isWin);
        _ = UpdateStatistics(new() { [isWin ? "win" : "fail"] = 1, ["score"] = change });
        return change;
    }

    /// <summary>Adds to the player's statistics.</summary>
    public Task UpdateStatistics(Dictionary<string, double> statistic) =>
        UserManager.Instance.CurrentUser == null ? Task.CompletedTask : Cloud.Alone(() => Cloud.Connection.Ask(new AddStatistics(statistic)));

    public Task<RankingRow[]?> GetLeaderboard() => Read(new ReadBoard(0, Top));
    public Task<RankingRow[]?> GetGroupLeaderboard(IEnumerable<string> ids) => Read(new ReadGroup([.. ids]));
    public Task<RankingRow[]?> GetOwnerLeaderboard(string userId) => Read(new ReadPlace(userId));

    static async Task<RankingRow[]?> Read(IRequest<RankingRow[]> request) => IsSignedIn ? await Cloud.OrNone(() => Cloud.Connection.Ask(request)) : null;
}
