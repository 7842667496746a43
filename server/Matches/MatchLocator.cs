using System.Data.Common;
using Dapper;

namespace Velmora.Server;

/// <summary>
/// The directory of matches and their servers. A match runs on the server that gets the first request to enter it. If
/// that server stops, the next server that gets such a request continues the match.
/// </summary>
sealed class MatchLocator(Database database, RowStore store, Silo silo, ClusterEvents clusterEvents, RelayPorts relays,
    SavedMatches savedMatches, MatchRulesStore rules, MatchHost matchHost, ServerOptions options, ILogger log)
{
    static readonly TimeSpan retryDelay = TimeSpan.FromSeconds(1);

    /// <summary>
    /// How long a saved match that seems old can still continue. After a reboot, the clock may be wrong until a time
    /// server corrects it.
    /// </summary>
    static readonly TimeSpan clockCorrectionTime = TimeSpan.FromSeconds(30);

    /// <summary>An event for all servers: a match continues on another server.</summary>
    sealed record MatchMoved(string Match, int Moves) : IClusterEvent;

    /// <summary>An event for all servers: a player has left a match for another one.</summary>
    sealed record PlayerLeftMatch(string Match, int Slot) : IClusterEvent;

    public void SubscribeToEvents()
    {
        clusterEvents.Subscribe<MatchMoved>(matchMoved => relays.CloseMovedMatch(matchMoved.Match, matchMoved.Moves));
        clusterEvents.Subscribe<PlayerLeftMatch>(playerLeft => relays.RemovePlayer(playerLeft.Match, playerLeft.Slot));
        clusterEvents.Missed += () => _ = CloseLostMatches();
        relays.Ended += endedMatch => _ = matchHost.UpdateMatch(endedMatch.Id, match =>
        {
            bool hasMoved = match.Machine != database.RunId;
            if (hasMoved) return match;
            return match with { IsOver = true, IsLost = match.IsLost || endedMatch.HasLostHistory };
        });
        silo.TakeOverMatch = id => database.RunTransaction(transaction => TakeOver(transaction, id));
    }

    /// <summary>
    /// Reads a match without locking it, because most requests find none. Throws if the match runs on another server
    /// that hangs. The caller must not hold locks, because others would wait for them.
    /// </summary>
    /// <param name="condition">An SQL condition in which <c>@value</c> stands for the value.</param>
    public async Task<RunningMatch?> Find(string condition, string value)
    {
        string sql = $"{StoredRow.SelectFrom<RunningMatch>()} and {condition}";
        var row = await database.Read(c => c.QueryFirstOrDefaultAsync<StoredRow>(sql, new { value }));
        var match = row?.Read<RunningMatch>();
        if (match is { IsOver: false }) await silo.IsRunning(match.Machine);            // throws if the server hangs
        return match;
    }

    /// <summary>See <see cref="RunningMatch.IsRunning"/>.</summary>
    public bool IsRunning(RunningMatch match) => match.IsRunning(silo);

    /// <summary>
    /// Runs a match. If it is new or its server has left the cluster, it runs on this server from now on. Otherwise it
    /// stays where it is.
    /// </summary>
    /// <param name="accountId">The account that requests the match.</param>
    /// <exception cref="IncompatibleProgramException">
    /// The match's server has stopped, and this server can't continue the match.
    /// </exception>
    /// <exception cref="CloudException">It isn't certain yet whether the match is too old to continue.</exception>
    public async Task<RunningMatch> Run(Transaction transaction, StoredRow row, RunningMatch match, string accountId)
    {
        bool isNew = match.Machine.Length == 0;
        if (isNew || !silo.IsListed(match.Machine))
        {
            if (HasUncertainAge(row.Id)) throw new CloudException(CloudError.TryLater, "the match may be over");
            if (!isNew && !await rules.TryLoad(transaction, match.Rules))
                throw new IncompatibleProgramException(row.Id);
            match = MoveHere(transaction, row, match, isNew);
        }
        if (match.Machine == database.RunId)
            matchHost.StartMatch(transaction, row, match, isMoved: !isNew, starter: isNew ? accountId : null);
        await store.Replace(transaction, row, match);
        return match;
    }

    /// <summary>Removes a player permanently from a match, whichever server runs it.</summary>
    public void RemovePlayer(Transaction transaction, string match, int slot) =>
        clusterEvents.Publish(transaction, new PlayerLeftMatch(match, slot));

    /// <summary>Moves a match to this server.</summary>
    RunningMatch MoveHere(Transaction transaction, StoredRow row, RunningMatch match, bool isNew)
    {
        int moves = isNew ? 0 : match.Moves + 1;
        int port = relays.ChoosePort();
        match = match with { Machine = database.RunId, Host = options.PublicHost, Port = port, Moves = moves };
        if (!isNew) clusterEvents.Publish(transaction, new MatchMoved(row.Id, match.Moves));
        return match;
    }

    /// <summary>
    /// This server can't continue a match, because the match has begun with another version of the program.
    /// </summary>
    public sealed class IncompatibleProgramException(string match) : Exception
    {
        public string Match => match;
    }

    /// <summary>
    /// Looks for another server that can continue a match. While servers are updated one after the other, some have the
    /// version with which the match began. If none of them has it, the match ends without a result.
    /// </summary>
    /// <returns>Whether the match continues.</returns>
    public async Task<bool> HandOverMatch(string id)
    {
        if (await silo.HandOverMatch(id)) return true;
        await matchHost.UpdateMatch(id, static match => match with { IsLost = true, IsOver = true });
        return false;
    }

    /// <summary>Continues a match for another server that can't continue it.</summary>
    /// <returns>Whether the match continues.</returns>
    async Task<bool> TakeOver(Transaction transaction, string id)
    {
        var row = await store.Lock<RunningMatch>(transaction, id);
        if (row?.Read<RunningMatch>() is not { IsOver: false } match) return false;
        if (silo.IsListed(match.Machine)) return true;
        if (!await rules.TryLoad(transaction, match.Rules)) return false;
        await ContinueMatch(transaction, row, match, isAwaited: true);
        return true;
    }

    /// <summary>
    /// Continues the matches that ran here when this server last stopped, unless another server runs them. If the
    /// players don't return, this server determines the results without them.
    /// </summary>
    public Task Resume(CancellationToken shutdownToken) =>
        Task.WhenAll(savedMatches.Find().Select(id => Resume(id, shutdownToken)));

    /// <summary>
    /// Returns whether a saved match seems to be too old to continue, or from the future. Perhaps the clock is wrong.
    /// </summary>
    bool HasUncertainAge(string id) => savedMatches.GetAge(id).Duration() > RoomStore.RoomLifetime;

    async Task Resume(string id, CancellationToken shutdownToken)
    {
        // If the clock is corrected in time, the match can continue.
        long start = options.Clock.GetTimestamp();
        while (HasUncertainAge(id) && options.Clock.GetElapsedTime(start) < clockCorrectionTime
            && !shutdownToken.IsCancellationRequested)
            await Task.Delay(retryDelay, shutdownToken).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
        while (!shutdownToken.IsCancellationRequested)
            try
            {
                if (!await savedMatches.Get(id).IsFree())
                {
                    // Another server on this machine runs the match.
                    await savedMatches.Get(id).Close();
                    return;
                }
                // Throws if the match's server hangs. This must come before the transaction, see Silo.IsListed.
                await Find("id = @value", id);
                await database.RunTransaction(work => Resume(work, id));
                return;
            }
            catch (IncompatibleProgramException)
            {
                await HandOverMatch(id);
                savedMatches.Get(id).Delete();
                return;
            }
            catch (Exception exception) when (exception is DbException or CloudException)
            {
                await Task.Delay(retryDelay, shutdownToken).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
            }
            catch (Exception exception)
            {
                log.LogError(exception, "Match {Match} can't be continued after the restart", id);
                return;
            }
    }

    async Task<bool> Resume(Transaction transaction, string id)
    {
        var row = await store.Lock<RunningMatch>(transaction, id);
        var match = row == null ? null : row.Read<RunningMatch>();
        // A player's request was faster, and has continued the match on this server.
        if (match?.Machine == database.RunId) return true;
        if (match == null || await Settlements.Find(transaction, id) != null || silo.IsListed(match.Machine))
        {
            savedMatches.Get(id).Delete();
            return false;
        }
        if (!await rules.TryLoad(transaction, match.Rules)) throw new IncompatibleProgramException(id);
        bool isOver = match.IsOver || match.IsDecided || savedMatches.GetAge(id) > RoomStore.RoomLifetime;
        await ContinueMatch(transaction, row!, match with { IsOver = isOver }, isAwaited: !isOver);
        return true;
    }

    async Task ContinueMatch(Transaction transaction, StoredRow row, RunningMatch match, bool isAwaited)
    {
        match = MoveHere(transaction, row, match, isNew: false);
        matchHost.StartMatch(transaction, row, match, isMoved: true, isAwaited);
        await store.Replace(transaction, row, match);
    }

    /// <summary>Closes matches that other servers have taken over while this one hung.</summary>
    async Task CloseLostMatches()
    {
        var runningMatches = await relays.GetRunning();
        try
        {
            var matches = await database.Read(c => c.QueryAsync<(string Id, int Moves)>($"""
                select id, cast(coalesce(data->>'{nameof(RunningMatch.Moves)}', '0') as integer) from record
                where class = '{RunningMatch.Class}'
                """));
            var moves = matches.ToDictionary(m => m.Id, m => m.Moves);
            foreach (string match in runningMatches)
                relays.CloseMovedMatch(match, moves.GetValueOrDefault(match, int.MaxValue));
        }
        catch (DbException) { }              // the connection is lost; this runs again when it is back
    }
}
