using System.Collections.Concurrent;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>Handles the room requests of players who are connected to this server.</summary>
sealed class RoomService(Silo silo, ConnectedPlayers players, QuotaTracker quotas, Lazy<Task<Sim.Content>> content,
    TimeProvider clock)
{
    /// <summary>Milliseconds for which the list of rooms is cached.</summary>
    const long ListingLifetime = 250;

    /// <summary>
    /// Maximum number of simultaneous searches for a room. With more searches, each would take longer than clients
    /// wait. A search that exceeds <see cref="searchTime"/> no longer counts, because it may wait for a server that
    /// hangs.
    /// </summary>
    const int MaxSearches = 100;
    static readonly TimeSpan searchTime = TimeSpan.FromSeconds(0.25);

    /// <summary>In order of preference: clients choose the first among equally near regions.</summary>
    static readonly string[] regions = ["asia", "eu", "us", "sa", "cn"];

    sealed record CachedListing(long LoadedAt, Task<RoomListing> Rooms);

    /// <summary>The latest list of rooms; null until a player has requested it.</summary>
    volatile CachedListing? latestListing;

    /// <summary>The rooms of players who are connected to this server, by account ID.</summary>
    readonly ConcurrentDictionary<string, (string Room, RoomCaller Caller)> currentRooms = [];

    readonly FairSemaphore searches = new(MaxSearches);

    public string GetIpAddress(string player) => players.GetIpAddress(player);

    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        players.LastConnectionClosed += accountId =>
        {
            if (currentRooms.TryRemove(accountId, out var lastRoom))
                _ = ReportDisconnect(lastRoom.Room, lastRoom.Caller);
        };
        dispatcher.HandleAnonymous<AskRegions, string[]>((_, _) => Task.FromResult(regions));
        dispatcher.Handle<PollRooms, RoomPollResult>(async (accountId, request) =>
        {
            var caller = await CreateCaller(accountId, request.Guest);
            RoomState? state = null;
            if (request.Room != null)
            {
                string key = RememberRoom(await GetClientRules(request.Guest), request.Room, caller);
                state = await RunInRoom(key, room => room.Poll(caller, request.After));
            }
            var listing = await GetListing();
            bool isListingNew = request.List != null && request.List != listing.Number;
            return new(listing.Lobbies, state, listing.Number, isListingNew ? listing.Rooms : null);
        });
        dispatcher.Handle<JoinRoom, RoomState>((accountId, request) =>
            searches.Run(accountId, searchTime, () => Join(accountId, request)));
        dispatcher.Handle<LeaveRoom, string>(async (accountId, request) =>
        {
            var caller = await CreateCaller(accountId, request.Guest);
            string key = ServerRoom.GetKey(await GetClientRules(request.Guest), request.Room);
            string match = await RunInRoom(key, room => room.Leave(caller, request));
            if (match == "") currentRooms.TryRemove(accountId, out _);
            return match;
        });
        dispatcher.Handle<UpdateRoom, bool>(async (accountId, request) =>
        {
            var caller = await CreateCaller(accountId, request.Guest);
            string key = RememberRoom(await GetClientRules(request.Guest), request.Room, caller);
            return await RunInRoom(key, room => room.Update(caller, [.. request.Updates.Take(Limits.MaxRoomUpdates)]));
        });
        // This server only knows its own players. With several servers, it assumes that there are enough for a match.
        dispatcher.Handle<CountPlayers, int>(async (_, _) =>
            await silo.HasOtherServers() ? MatchMode.Of(MatchModeType.LadderMatching).Seats
                : SidePlanner.CountThatFit(players.Addresses.Select(SearcherReader.GetPersonalAddress)));
    }

    /// <summary>Returns the players and properties for a room's match, or null if the match hasn't started.</summary>
    public async Task<MatchLineUp?> Find(RoomClientIdentity client, string name) =>
        await RunInRoom(await GetRoomKey(client, name), static room => room.GetMatchLineUp());

    public async Task<string> GetRoomKey(RoomClientIdentity client, string name) =>
        ServerRoom.GetKey(await GetClientRules(client), CheckName(name));

    static string CheckName(string room) => Limits.CheckText(room, Limits.MaxRoomNameLength, "a room's name");

    /// <summary>
    /// Returns the fingerprint of the client's rules. Players with the same rules meet, whatever region they have
    /// chosen.
    /// </summary>
    async Task<string> GetClientRules(RoomClientIdentity client)
    {
        if (!regions.Contains(client.Region))
            throw new CloudException(CloudError.NotFound, "there is no region " + client.Region);
        if (client.Rules == "") return await GetServerRules();
        return Limits.CheckText(client.Rules, Limits.MaxRoomNameLength, "a fingerprint");
    }

    /// <summary>Returns whether the client has the same rules as this server.</summary>
    public async Task<bool> HasServerRules(RoomClientIdentity client) =>
        await GetClientRules(client) == await GetServerRules();

    /// <summary>Returns the fingerprint of this server's rules.</summary>
    async Task<string> GetServerRules() => (await content.Value).Fingerprint;

    /// <summary>Checks a request for a room.</summary>
    /// <returns>the request with only the fields that it needs</returns>
    static JoinRoom Check(JoinRoom request)
    {
        // Older clients looked for search rooms themselves.
        if (!Enum.IsDefined(request.How))
            throw new CloudException(CloudError.Outdated, "this request no longer exists");
        bool isRandom = request.How == JoinMethod.JoinRandomOrCreate;
        bool canCreate = isRandom || request.How is JoinMethod.Create or JoinMethod.JoinOrCreate;
        bool needsName = request.How is JoinMethod.Join or JoinMethod.Rejoin or JoinMethod.JoinOrCreate;
        if (isRandom && request.Search == null) throw CreateError("the search conditions are missing");
        bool isNameWrong = request.Name == null ? needsName : isRandom;
        if (isNameWrong)
            throw CreateError("a random room can't have a name, and other rooms need one");
        if (request.Name != null) CheckName(request.Name);
        if (!canCreate) return request with { Options = null };
        if (request.Options is not { } options) throw CreateError("the options for a new room are missing");
        bool isForAll = options.IsVisible
            && options.Properties.Get(RoomProperties.RoomType) != RoomProperties.TeamRoomType;
        if (request.Name != null && !isForAll
            && !RoomProperties.IsNameForCode(request.Name) && !RoomProperties.IsPrivateName(request.Name))
            throw new CloudException(CloudError.Outdated, "others could guess this name and create the room first");
        if (options.MaxPlayers is < 1 or > Limits.MaxRoomPlayers)
            throw CreateError($"a room has 1 to {Limits.MaxRoomPlayers} players");
        if (options.Properties.Size > Properties.MaxCharacters
            || options.LobbyProperties.Sum(p => p.Length) > Limits.MaxListingCharacters
            || options.GetListedProperties(options.Properties).Size > Limits.MaxListingCharacters)
            throw CreateError("the room's properties are too large");
        return request;
    }

    static CloudException CreateError(string reason) => new((int)JoinFailure.InvalidOperation, reason);

    async ValueTask<RoomCaller> CreateCaller(string accountId, RoomClientIdentity client) =>
        new(accountId, players.GetNickname(accountId), players.GetIpAddress(accountId), client,
            await silo.GetAddress(), IsOutdated: !await HasServerRules(client));

    /// <summary>Remembers the player's current room, and returns its key.</summary>
    string RememberRoom(string rules, string room, RoomCaller caller)
    {
        string key = ServerRoom.GetKey(rules, room);
        currentRooms[caller.AccountId] = (key, caller);
        return key;
    }

    /// <summary>
    /// Enters a room by its access code. The number of attempts is limited, so that nobody can guess codes. Players who
    /// have a seat in the room need no attempt, and a correct code doesn't count.
    /// </summary>
    async Task<RoomState> EnterByCode(RoomCaller caller, string rules, JoinRoom request)
    {
        bool isReturning = rules == await GetServerRules()
            && await CallDirectory(rules, directory => directory.HasSeat(caller.AccountId, request.Name!));
        if (!isReturning) quotas.Reserve(Limits.RoomKeyAttempts, caller.AccountId, caller.IpAddress);
        var room = await FindSeat(caller, rules, request);
        // If the attempt has created a room, it counts, because it shows that no other room has this code.
        if (!isReturning && !room.IsNew)
            quotas.AddUsage(Limits.RoomKeyAttempts, caller.AccountId, caller.IpAddress, -1);
        return room;
    }

    async Task<RoomState> Join(string accountId, JoinRoom request)
    {
        string rules = await GetClientRules(request.Guest);
        // After an update, players may return to their match. Nobody can start a new one with outdated or modified
        // rules.
        if (request.How != JoinMethod.Rejoin && !await HasServerRules(request.Guest))
            throw new CloudException(CloudError.Outdated, "the client's rules differ from this server's");
        // Check the request after the rules. Requests of older clients may be invalid, but the players must read that
        // their client is outdated.
        request = Check(request);
        var caller = await CreateCaller(accountId, request.Guest);
        return request.Name != null && RoomProperties.IsNameForCode(request.Name)
            ? await EnterByCode(caller, rules, request)
            : await FindSeat(caller, rules, request);
    }

    async Task<RoomState> FindSeat(RoomCaller caller, string rules, JoinRoom request)
    {
        string[] refusedRooms = [];
        while (true)
        {
            // Players with other rules than the server's can only return to a room that they know.
            var route = rules != await GetServerRules() ? new(request.Name!, [], null, IsThere: true)
                : await CallDirectory(rules, directory => directory.FindRoom(caller.AccountId, request, refusedRooms));
            // The new room counts, too. Above the limit, the player gives up their oldest seats.
            long excessSeats = route.OtherRooms.Length + 1 - Limits.Seats.PerAccount;
            var leaveTask = Task.WhenAll(route.OtherRooms.Select((other, i) =>
                RunInRoom(ServerRoom.GetKey(rules, other),
                    room => room.LeaveForOtherRoom(caller, isPermanent: i < excessSeats))));
            try
            {
                string key = RememberRoom(rules, route.Room, caller);
                var enterTask = Enter(caller, key, request, route);
                await Task.WhenAll(enterTask, leaveTask);
                return await enterTask;
            }
            catch (CloudException exception) when (request.Name == null
                && refusedRooms.Length < RoomDirectory.MaxRefusals
                && (JoinFailure)exception.Code is JoinFailure.GameFull or JoinFailure.GameClosed
                    or JoinFailure.GameDoesNotExist or JoinFailure.AlreadyJoined)
            {
                // The room has changed in the meantime, or the player was still in it.
                refusedRooms = [.. refusedRooms, route.Room];
                if ((JoinFailure)exception.Code == JoinFailure.AlreadyJoined)
                    await RunInRoom(ServerRoom.GetKey(rules, route.Room),
                        room => room.LeaveForOtherRoom(caller, isPermanent: false));
            }
        }
    }

    /// <summary>Enters a room. Only the creation of a room counts towards the limit for new rooms.</summary>
    async Task<RoomState> Enter(RoomCaller caller, string key, JoinRoom request, RoomRoute route)
    {
        // A hidden room for one player doesn't count, because it ends with the player's search.
        if (route.Creation is null or { MaxPlayers: 1, IsVisible: false }) return await EnterRoom(route.Creation);
        if (route.IsThere || request.Name != null)
        {
            try { return await EnterRoom(null); }
            catch (CloudException exception) when (exception.Code == (int)JoinFailure.GameDoesNotExist) { }
        }
        await Task.Delay(quotas.Reserve(Limits.NewRooms, caller.AccountId, caller.IpAddress));
        bool isNew = false;
        try
        {
            var state = await EnterRoom(route.Creation);
            isNew = state.IsNew;
            return state;
        }
        finally
        {
            if (!isNew) quotas.AddUsage(Limits.NewRooms, caller.AccountId, caller.IpAddress, -1);
        }

        Task<RoomState> EnterRoom(RoomOptions? creation) =>
            RunInRoom(key, room => room.Enter(caller, request, creation));
    }

    /// <summary>
    /// Returns the list of rooms, which is cached for a moment. While the directory is unavailable, the last list is
    /// returned.
    /// </summary>
    async Task<RoomListing> GetListing()
    {
        long now = (long)clock.GetElapsedTime(0).TotalMilliseconds;
        var lastListing = latestListing;
        if (lastListing != null && (!lastListing.Rooms.IsCompleted || now - lastListing.LoadedAt <= ListingLifetime))
            return await lastListing.Rooms;
        var newListing = new CachedListing(now, Load(lastListing?.Rooms));
        latestListing = newListing;
        if (lastListing == null) return await newListing.Rooms;
        // If the directory is slow, players get the last list.
        await Task.WhenAny(newListing.Rooms, Task.Delay((int)ListingLifetime));
        return await (newListing.Rooms.IsCompleted ? newListing : lastListing).Rooms;

        async Task<RoomListing> Load(Task<RoomListing>? lastRooms)
        {
            string rules = await GetServerRules();
            try { return await CallDirectory(rules, static directory => directory.GetListing()); }
            catch (CloudException) when (lastRooms is { IsCompletedSuccessfully: true }) { return await lastRooms; }
        }
    }

    Task<T> CallDirectory<T>(string rules, Func<IRoomDirectory, Task<T>> call) => silo.CallGrain(rules, call);

    /// <summary>
    /// Calls a room. What the room has stored and sent for the request counts towards the player's quota.
    /// </summary>
    async Task<T> RunInRoom<T>(string key, Func<IRoomHost, Task<RoomResponse<T>>> call)
    {
        var response = await silo.CallGrain(key, call);
        return response.Unwrap();
    }

    /// <summary>
    /// Tells the room at once that a player's connection was lost. If the room's server can't be reached, the room
    /// notices it a few seconds later.
    /// </summary>
    async Task ReportDisconnect(string key, RoomCaller caller)
    {
        try
        {
            await silo.CallGrain<IRoomHost, bool>(key, async room =>
            {
                await room.ReportDisconnect(caller);
                return true;
            });
        }
        catch (CloudException) { }
    }
}
