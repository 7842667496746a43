using System.Data.Common;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Server;

/// <summary>The matches on this server. Lets players in, determines the results and records them.</summary>
sealed class MatchHost(Database database, RowStore store, RelayPorts relays, SavedMatches savedMatches,
    MatchRulesStore rules, MatchPlayerFactory playerFactory, Settlements settlements, ConnectedPlayers players,
    MatchLimiter limiter, QuotaTracker quotas, ServerOptions options, ILogger log)
{
    readonly SimulationSchedulers schedulers = new(options.SimulationCores);
    readonly Lazy<ProfanityFilter> profanityFilter =
        new(() => ProfanityFilter.ReadList(options.Data ?? DataFolder.Find()));

    /// <summary>
    /// Seconds that the first tick waits for missing players. If the match has moved to another server, the players
    /// first have to find that server.
    /// </summary>
    const double StartDelay = .5, StartDelayAfterMove = 2;

    /// <param name="isAwaited">
    /// False if the players have been gone for so long that the match only needs a result.
    /// </param>
    /// <param name="starter">
    /// The account that has started the match. Null if the match began on another server or before a restart.
    /// </param>
    public void StartMatch(Transaction transaction, StoredRow row, RunningMatch match, bool isMoved,
        bool isAwaited = true, string? starter = null)
    {
        NetworkMatch networkMatch = null!;              // set below; the simulation's callbacks run later
        var ticks = savedMatches.Get(row.Id);
        string[] accounts = [.. match.Seats.Select(static seat => seat.Player)];
        if (starter != null) accounts = [.. accounts, starter];
        var addresses = new HashSet<string>();
        foreach (string account in accounts)
            if (players.IsConnected(account)) addresses.Add(players.GetIpAddress(account));
        // After a restart, nobody is connected yet. The match is then simulated in turn with others, as if it had an IP
        // address of its own.
        if (addresses.Count == 0) addresses.Add(row.Id);
        var simulation = new ServerSimulation(schedulers, addresses,
            () => rules.Get(match.Rules).NewMatch(match.Config),
            (frame, winner) => RecordResult(row, match, networkMatch, frame, winner),
            frame => CallOff(row.Id, match, networkMatch, frame), HandleFailure)
        {
            ProfanityFilter = profanityFilter.Value
        };
        var mode = RuntimeConfig.FromByteArray(match.Config).MatchModeType;
        var relay = relays.GetByPort(match.Port);
        RuntimePlayer[] initialPlayers =
            [.. (match.People ?? []).Select(static player => RuntimePlayer.FromByteArray(player))];
        double startDelay = isMoved ? StartDelayAfterMove : StartDelay;
        networkMatch = new(row.Id, match.Key, match.Seats.Length, (int)(startDelay * RelayPackets.TicksPerSecond),
            isMoved, relay.Enqueue, log)
        {
            Moves = match.Moves, Simulation = simulation, SavedTicks = ticks, IsAwaited = isAwaited,
            InitialPlayers = initialPlayers,
            TimeUp = () => Task.Run(End),
            ApplyChoices = (client, choices) => ChargeTo(client, () =>
            {
                var player = simulation.GetPlayer(client.Slot) ?? initialPlayers.ElementAtOrDefault(client.Slot);
                return playerFactory.ApplyChoices(match.Seats[client.Slot], mode, choices, player);
            }),
            GetPaidStake = client => ChargeTo(client, () => MatchMode.Of(mode).Rewards.HasFlag(MatchRewards.Pot)
                ? settlements.GetStake(client.AccountId, row.Id) : Task.FromResult(0))
        };
        transaction.AfterCommit(() =>
        {
            relay.AddMatch(networkMatch);
            if (starter != null) limiter.Add(networkMatch, starter);
        });

        void HandleFailure(Exception exception)
        {
            log.LogError(exception, "Match {Match} can't be simulated, so it has no result", row.Id);
            ticks.Delete();
            _ = UpdateMatch(row.Id, static match => match with { IsLost = true });
        }

        // Mark the match as over before its connections are closed. Otherwise the clients would request it again, and
        // the server would continue it.
        async Task End()
        {
            await UpdateMatch(row.Id, static match => match with { IsOver = true });
            relay.Enqueue(networkMatch.Expire);
        }
    }

    /// <summary>Counts the database work against the player's quota, as for any request.</summary>
    Task<T> ChargeTo<T>(MatchClient client, Func<Task<T>> query)
    {
        new CallerContext(quotas, client.AccountId, ConnectionLimiter.GetAddressKey(client.Peer.Address)).MakeCurrent();
        return query();
    }

    void RecordResult(StoredRow row, RunningMatch match, NetworkMatch networkMatch, Frame frame, int winner)
    {
        options.OnMatchSimulated?.Invoke(ServerRoom.GetName(row.Owner), frame.Checksum());
        _ = UpdateMatch(row.Id, match => match with { IsDecided = true });
        // Players who never connected aren't part of the result.
        var seats = match.Seats.Select((seat, slot) => new Rules.MatchParticipant(seat.Player, WasReady: true,
            SawEnd: networkMatch.HasSeen(slot, frame.Tick), CameWithFriends: seat.HasFriends,
            Curses: networkMatch.Simulation!.InsultCounts[slot], Raised: 0));
        var result = MatchResult.Of(frame, row.Id, winner, [.. seats.Where((_, slot) => networkMatch.HasJoined(slot))]);
        if (networkMatch.IsAbandoned) result = result.WithoutIdling();
        _ = Settle(options.TransformResult?.Invoke(result) ?? result);

        async Task Settle(MatchResult result)
        {
            await settlements.RecordResult(result);
            networkMatch.SavedTicks!.Delete();
        }
    }

    /// <summary>
    /// Ends a match that didn't begin because a player refused it, wasn't ready or never connected. These players are
    /// suspended for a while, unless a server failure was the reason.
    /// </summary>
    void CallOff(string id, RunningMatch match, NetworkMatch networkMatch, Frame frame)
    {
        (string Player, bool WasReady)[] seats = networkMatch.IsAbandoned ? [] : [.. match.Seats
            .Select((seat, slot) => (seat.Player, WasReady: !LobbySystem.HasCancelled(frame, slot)))
            .OrderBy(static seat => seat.Player, StringComparer.Ordinal)];
        _ = Record();

        async Task Record()
        {
            await UpdateMatch(id, static match => match with { IsDecided = true },
                transaction => settlements.CallOff(transaction, seats));
            networkMatch.SavedTicks!.Delete();
        }
    }

    /// <param name="onChanged">Runs in the same transaction, but only if the match has changed.</param>
    public async Task UpdateMatch(string id, Func<RunningMatch, RunningMatch> change,
        Func<Transaction, Task>? onChanged = null)
    {
        try
        {
            await database.RunTransactionWithRetry(async transaction =>
            {
                var row = await store.Lock<RunningMatch>(transaction, id);
                if (row == null) return false;
                var match = row.Read<RunningMatch>();
                var newMatch = change(match);
                if (newMatch == match) return false;
                await store.Replace(transaction, row, newMatch);
                if (onChanged != null) await onChanged(transaction);
                return true;
            });
        }
        catch (Exception exception) when (exception is DbException or CloudException)
        {
            log.LogWarning(exception, "The state of match {Match} can't be stored, so it may seem to be running", id);
        }
    }
}
