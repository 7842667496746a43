using System.Collections.Concurrent;

namespace Velmora.Server;

/// <summary>Matches that will never have a result, because their server has failed or can't simulate them.</summary>
sealed class LostMatches(Silo silo, TimeProvider clock)
{
    /// <summary>
    /// How long the result of a match stays open after its server has failed. In this time the server may restart and
    /// continue the match, or players may continue it on another server.
    /// </summary>
    static readonly TimeSpan recoveryTime = TimeSpan.FromMinutes(1);

    /// <summary>
    /// Matches whose server had stopped when a player needed the result, with the timestamp of the first such request.
    /// </summary>
    readonly ConcurrentDictionary<string, long> matchesWithoutServer = [];

    /// <summary>
    /// Returns whether a match without a result is lost. If another server continues it later, all players get their
    /// result. The caller must not hold locks that others wait for, because the match's server may be slow to respond.
    /// </summary>
    /// <param name="row">The row of the match; null if it has been deleted.</param>
    public async Task<bool> IsLost(string matchId, StoredRow? row)
    {
        if (row?.Read<RunningMatch>() is not { IsLost: false } runningMatch) return true;
        if (!runningMatch.IsDecided && !await silo.IsRunning(runningMatch.Machine))
        {
            long firstRequest = matchesWithoutServer.GetOrAdd(matchId, clock.GetTimestamp());
            return clock.GetElapsedTime(firstRequest) >= recoveryTime;
        }
        matchesWithoutServer.TryRemove(matchId, out _);
        return false;
    }
}
