using System.Security.Cryptography;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// The service that starts the matches of rooms, and gives players a ticket for the match in which they have a seat.
/// </summary>
sealed class MatchService(Database database, RowStore store, RoomService rooms, Lazy<Task<Sim.Content>> content,
    MatchRulesStore rules, MatchPlayerFactory playerFactory,
    MatchLocator locator, MatchLimiter limiter, QuotaTracker quotas, ServerOptions options)
{
    const int KeyBytes = 32;

    static readonly TimeSpan passLifetime = TimeSpan.FromSeconds(30);

    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        dispatcher.Handle<GetCurrentMatch, string>(async (accountId, _) =>
        {
            var matches = await database.Read(c => MatchSeats.GetCurrent(c, accountId));
            return matches.FirstOrDefault(row => locator.IsRunning(row.Read<RunningMatch>()))?.Id ?? "";
        });
        dispatcher.HandleChange<LeaveMatch, bool>(
            (accountId, request, transaction) =>
                MatchSeats.RecordPresence(transaction, store, request.Match, accountId));
        dispatcher.Handle<EnterMatch, MatchTicket>(async (accountId, request) =>
        {
            while (true)
                try { return await Enter(accountId, request); }
                catch (MatchLocator.IncompatibleProgramException exception)
                {
                    if (!await locator.HandOverMatch(exception.Match))
                        throw new CloudException(CloudError.NotFound, EnterMatch.OutdatedMatchMessage);
                }
        });
    }

    async Task<MatchTicket> Enter(string accountId, EnterMatch request)
    {
        string key = await rooms.GetRoomKey(request.Guest, request.Room);
        Guid? roomId = null;
        // Another room may have had the same access code before.
        if (RoomProperties.IsNameForCode(request.Room)) roomId = (await rooms.Find(request.Guest, request.Room))?.Id;
        var lastMatch = await locator.Find("owner = @value and slot = ''", key);
        bool hasMatch = lastMatch != null && (roomId == null || lastMatch.Room == roomId);
        if (hasMatch && !request.IsSpectator)
        {
            var existingTicket = await database.RunTransaction(async work =>
            {
                var row = await Find(work, key, roomId);
                return row == null ? null : await Enter(work, row, accountId, request, mayWatch: false);
            });
            if (existingTicket != null) return existingTicket;
        }
        var room = await rooms.Find(request.Guest, request.Room);
        // Strangers get the same response as if the room didn't exist, so they can't find private rooms by trying keys.
        if (room == null || !room.HasMember(accountId))
        {
            bool hasSameRules = await rooms.HasServerRules(request.Guest);
            throw hasSameRules ? new CloudException(CloudError.NotFound, "there is no such match")
                : new CloudException(CloudError.Outdated, "this server uses other match rules");
        }
        // In this practice mode, players have commands that give them anything, so no server runs it.
        if (room.Mode.Seats == 1)
            throw new CloudException(CloudError.Forbidden, "this mode is only played on the device itself");
        // Players mustn't choose their opponents.
        if (room.Mode.Opponents != Opponents.RoomMembers && !room.IsFromMatchmaking && !options.HasStandIns)
            throw new CloudException(CloudError.Forbidden, "only matchmaking can start this kind of match");
        // Only new matches count, because spectators request the match again each time their connection breaks.
        if (!hasMatch)
        {
            limiter.Check(accountId);
            quotas.Reserve(Limits.NewMatches, accountId, rooms.GetIpAddress(accountId));
        }
        await content.Value;              // load the data first, so that the transaction doesn't wait for it
        var seats = room.AssignSeats();
        var players = await playerFactory.CreateInitial(seats, room.Properties.Get(RoomProperties.Mode));
        bool mayWatch = request.IsSpectator || room.Mode.Opponents == Opponents.RoomMembers;
        var ticket = await database.RunTransaction(async work =>
        {
            var row = await Find(work, key, roomId)
                ?? await CreateMatch(work, room, seats, players, request.Language);
            return await Enter(work, row, accountId, request, mayWatch);
        });
        return ticket ?? throw new CloudException(CloudError.Forbidden, "this player has no seat in the match");
    }

    /// <summary>
    /// Returns the match of a room, or null if it has none. If an earlier room of the same name has a match, changes
    /// the slot of that match's row, so that a row for the new match can be added.
    /// </summary>
    /// <param name="roomId">Null if no other room can have had the same name.</param>
    async Task<StoredRow?> Find(Transaction transaction, string key, Guid? roomId)
    {
        var row = await store.Lock<RunningMatch>(transaction, owner: key);
        if (row == null || roomId == null || row.Read<RunningMatch>().Room == roomId) return row;
        await transaction.Execute($"update record set slot = id where class = '{RunningMatch.Class}' and id = @Id",
            new { row.Id });
        return null;
    }

    /// <returns>Null if the player has no seat in the match.</returns>
    async Task<MatchTicket?> Enter(Transaction transaction, StoredRow row, string accountId, EnterMatch request,
        bool mayWatch)
    {
        var match = row.Read<RunningMatch>();
        int slot = request.IsSpectator ? -1 : match.GetSlot(accountId);
        if (slot < 0 && !mayWatch) return null;
        // Clients that already have ticks may show a decided match to its end.
        if (match.IsOver || match.IsDecided && request.KnownTicks == 0)
        {
            if (match.IsLost) throw new CloudException(CloudError.NotFound, EnterMatch.OutdatedMatchMessage);
            bool? hasLeft = await MatchSeats.HasLeft(transaction, row.Id, accountId);
            throw new CloudException(CloudError.NotFound,
                hasLeft == true ? EnterMatch.JoinedOtherMatchMessage : "this match is over");
        }
        if (request.Guest.Rules.Length > 0 && request.Guest.Rules != match.Rules)
            throw new CloudException(CloudError.Outdated, "this match uses other rules");
        if (slot >= 0) await AssignSeat(transaction, row.Id, accountId, request.AbandonedMatch);
        match = await locator.Run(transaction, row, match, accountId);
        var expiryTime = options.Clock.GetUtcNow() + passLifetime;
        byte[] pass = new MatchPass(row.Id, accountId, slot, expiryTime.ToUnixTimeMilliseconds()).Write(match.Key);
        string host = match.Machine == database.RunId ? "" : match.Host;
        return new(row.Id, host, match.Port, pass, slot, match.Config, MatchPass.DerivePacketKey(pass, match.Key));
    }

    /// <summary>
    /// Gives the player a seat. An account plays one match at a time. Bots take over its seat in the earlier match, and
    /// the player can't return to that match.
    /// </summary>
    /// <param name="abandonedMatch">See <see cref="EnterMatch.AbandonedMatch"/>.</param>
    async Task AssignSeat(Transaction transaction, string match, string accountId, string? abandonedMatch)
    {
        if (await MatchSeats.HasLeft(transaction, match, accountId) is { } hasLeft)
        {
            if (hasLeft) throw new CloudException(CloudError.Forbidden, EnterMatch.JoinedOtherMatchMessage);
            await MatchSeats.RecordPresence(transaction, store, match, accountId, isBack: true);
            return;
        }
        await MatchSeats.LeaveAll(transaction, store, accountId, async seat =>
        {
            string earlierMatchId = seat.match;
            var row = await RowStore.Find<RunningMatch>(transaction, earlierMatchId);
            if (row?.Read<RunningMatch>() is not { IsOver: false } earlierMatch) return false;
            bool isPlaying = locator.IsRunning(earlierMatch) && seat.gone != true;
            if (isPlaying && abandonedMatch != null && abandonedMatch != earlierMatchId)
                throw new CloudException(CloudError.AlreadyDone, earlierMatchId);
            locator.RemovePlayer(transaction, earlierMatchId, earlierMatch.GetSlot(accountId));
            return !earlierMatch.IsDecided;
        });
        await MatchSeats.Assign(transaction, store, match, accountId);
    }

    async Task<StoredRow> CreateMatch(Transaction transaction, MatchLineUp room, MatchSeat[] seats,
        RuntimePlayer[] players, string language)
    {
        var sharedConfig = content.Value.Result.NewConfig();
        var config = await MatchConfigFactory.Create(transaction, sharedConfig, room, seats.Length, language);
        await rules.SaveCurrent(transaction);
        var match = new RunningMatch("", "", 0, RandomNumberGenerator.GetBytes(KeyBytes), config.ToByteArray(), seats,
            content.Value.Result.Fingerprint, People: [.. players.Select(static player => player.ToByteArray())],
            Room: room.Id, Mode: config.MatchModeType);
        var newRow = await store.Add(transaction, room.Key, match);
        if (newRow != null) return newRow;
        var existing = await store.Lock<RunningMatch>(transaction, owner: room.Key);
        return existing!;
    }
}
