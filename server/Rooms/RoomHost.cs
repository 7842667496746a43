using System.Data.Common;
using System.Text;
using System.Text.Json;
using Orleans.Concurrency;
using Orleans.Placement;

namespace Velmora.Server;

/// <summary>The player who sends a request to a room.</summary>
/// <param name="ServerAddress">the address of the server to which the player is connected</param>
/// <param name="IsOutdated">whether the client has other rules than that server</param>
[GenerateSerializer, Immutable]
readonly record struct RoomCaller(string AccountId, string Nickname, string IpAddress, RoomClientIdentity Client,
    string ServerAddress, bool IsOutdated = false);

/// <summary>A room. The grain's key consists of the fingerprint of its members' rules and the room's name.</summary>
/// <remarks>The version must grow whenever a call changes, see <see cref="IRoomDirectory"/>.</remarks>
[Orleans.CodeGeneration.Version(2)]
interface IRoomHost : IGrainWithStringKey
{
    /// <param name="creation">
    /// how to create the room if it doesn't exist; null to refuse the player in that case
    /// </param>
    Task<RoomResponse<RoomState>> Enter(RoomCaller caller, [Immutable] JoinRoom request,
        [Immutable] RoomOptions? creation);

    /// <summary>Removes a player who goes to another room, or marks them as away if they may come back.</summary>
    /// <param name="isPermanent">
    /// whether the player loses the seat in any case, because they have seats in too many rooms
    /// </param>
    Task<RoomResponse<bool>> LeaveForOtherRoom(RoomCaller caller, bool isPermanent);

    /// <returns>see <see cref="LeaveRoom"/></returns>
    Task<RoomResponse<string>> Leave(RoomCaller caller, [Immutable] LeaveRoom request);

    Task<RoomResponse<bool>> Update(RoomCaller caller, [Immutable] RoomUpdate[] updates);

    /// <summary>Records that the player is present.</summary>
    /// <param name="knownState">the number of the state that the client has received last</param>
    /// <returns>the current state; null if the client has it already</returns>
    Task<RoomResponse<RoomState?>> Poll(RoomCaller caller, long knownState);

    /// <summary>Returns the players and properties for the room's match, or null if the match hasn't started.</summary>
    Task<RoomResponse<MatchLineUp?>> GetMatchLineUp();

    /// <summary>Records that the player's connection was lost.</summary>
    [OneWay] Task ReportDisconnect(RoomCaller caller);

    // ---- requests of team rooms to search rooms, and back

    /// <summary>Seats a team in this search room, which is created if it doesn't exist.</summary>
    /// <param name="team">the players, their leader first</param>
    /// <param name="searchStart">when they began to search, in Unix milliseconds</param>
    /// <returns>null if the team doesn't suit this search</returns>
    Task<RoomResponse<SearchStatus?>> SeatTeam([Immutable] SearchingPlayer[] team, long searchStart);

    /// <summary>Renews a team's seats in this search room.</summary>
    /// <param name="presentPlayers">the players whose clients respond</param>
    /// <returns>null if the team has no seats here</returns>
    Task<RoomResponse<SearchStatus?>> RenewTeam(string teamRoom, [Immutable] string[] presentPlayers);

    /// <summary>Removes a team from this search room.</summary>
    /// <returns>false if its match has started</returns>
    Task<RoomResponse<bool>> RemoveTeam(string teamRoom);

    /// <summary>Tells this team room at once that its search has found a match.</summary>
    [OneWay] Task ReportMatch(string searchRoom);

    /// <summary>
    /// Ends the search of this team room if it includes one of these players, because they search in another team room
    /// now.
    /// </summary>
    [OneWay] Task EndSearchOf([Immutable] string[] players);
}

/// <summary>
/// Runs a room, and applies all its changes in order. Each change is first stored, then sent to the members, and the
/// directory learns of it before the caller gets the response. The room runs on the server to which its first player is
/// connected.
/// </summary>
[PreferLocalPlacement]
sealed partial class RoomHost(RoomStore store, QuickStart quickStart, ConnectedPlayers players, Blocks blocks,
    SearcherReader searchers, Silo silo, IClusterMembershipService membership) : Grain, IRoomHost
{
    /// <summary>Minimum milliseconds between two notifications. Changes in between are sent together.</summary>
    const int NotificationMilliseconds = 100;

    /// <summary>Milliseconds after which a room with members is stored again, even if nothing has changed.</summary>
    public const long HeartbeatMilliseconds = 30_000;

    /// <summary>
    /// Seconds between checks that need the directory or the database, such as whether the room's match has ended.
    /// </summary>
    const int CheckSeconds = 5;

    static readonly TimeSpan updateInterval = TimeSpan.FromSeconds(1), directoryTimeout = TimeSpan.FromSeconds(0.2);

    ServerRoom? room;

    /// <summary>When the room was last stored; null if that is unknown, so that it must be loaded again.</summary>
    long? storedAt;

    /// <summary>The number of players who search in the same pool.</summary>
    int searcherCount = 1;

    /// <summary>Seconds since this server runs the room.</summary>
    int seconds;

    /// <summary>
    /// The latest check that needs the database. The room doesn't wait for it. The next two fields are its results.
    /// </summary>
    Task backgroundCheck = Task.CompletedTask;

    /// <summary>The ID of this room if its match has ended.</summary>
    Guid roomWithEndedMatch;

    /// <summary>Members blocked by the leader.</summary>
    string[] blockedMembers = [];

    /// <summary>Bytes that were stored and sent for the current request.</summary>
    int movedBytes;

    /// <summary>
    /// Notifications that haven't been sent yet, one or more for each server; null if there are none.
    /// </summary>
    List<(string ServerAddress, string[] Players, string Notification)>? pendingNotifications;
    long lastNotification;
    bool isNotifying;

    string Key => field ??= this.GetPrimaryKeyString();
    string Rules => field ??= Key[..Key.IndexOf('\n')];

    public override Task OnActivateAsync(CancellationToken end)
    {
        this.RegisterGrainTimer(OnSecond,
            new() { DueTime = updateInterval, Period = updateInterval, KeepAlive = true });
        Interlocked.Increment(ref store.RoomCount);
        return Task.CompletedTask;
    }

    public override Task OnDeactivateAsync(DeactivationReason why, CancellationToken end)
    {
        Interlocked.Decrement(ref store.RoomCount);
        return Task.CompletedTask;
    }

    async Task Load()
    {
        if (storedAt != null) return;
        var row = await store.Load(Key);
        room = row?.Data == null ? null : JsonSerializer.Deserialize<ServerRoom>(row.Data, CloudJson.Options);
        storedAt = row?.Changed ?? 0;
        if (room == null) return;
        bool wasDown = store.Now - storedAt > 2 * HeartbeatMilliseconds;   // no server has run the room since then
        foreach (var member in room.PresentMembers.ToArray())
            if (wasDown && room.Search == null) room.MarkAway(member, storedAt.Value);
            else member.AwaitReconnect(store.Now);
    }

    Task<RoomResponse<T>> Handle<T>(Func<T> handler) => Handle(() => Task.FromResult(handler()));

    /// <summary>
    /// Handles a request, and stores the room if it has changed. Errors are returned, not thrown, because rejected
    /// requests also count towards the caller's quota.
    /// </summary>
    async Task<RoomResponse<T>> Handle<T>(Func<Task<T>> handler)
    {
        movedBytes = 0;
        try
        {
            await Load();
            T result;
            try { result = await handler(); }
            finally { await Save(); }                       // the handler may have changed the room before it failed
            return new(result, null, movedBytes);
        }
        catch (CloudException exception)
        {
            return new(default, new(exception.Code, exception.Message), movedBytes);
        }
        catch (DbException)
        {
            return new(default, new(CloudError.TryLater, "the database is temporarily unavailable"), movedBytes);
        }
    }

    async Task Save()
    {
        // If the time is unknown, the last change couldn't be stored. The next request loads the room again.
        if (room is not { IsChanged: true } currentRoom || storedAt is not { } lastStored) return;
        bool isClosed = currentRoom.IsExpired(store.Now);
        storedAt = null;                                    // unknown until the database has confirmed the change
        string? data = isClosed ? null : JsonSerializer.Serialize(currentRoom, CloudJson.Options);
        movedBytes += Encoding.UTF8.GetByteCount(data ?? "");
        storedAt = await store.Save(Key, lastStored, data)
            ?? throw new CloudException(CloudError.TryLater, "the room has moved to another server");
        currentRoom.IsChanged = false;
        if (isClosed) room = null;
        QueueNotifications(currentRoom);
        ReportMatch(currentRoom);
        if (currentRoom.IsListingOutdated) await UpdateDirectory(currentRoom, isClosed);
    }

    /// <summary>
    /// Updates the directory, so that players find the room in its new state once the caller has the response. Doesn't
    /// wait long if the directory is slow.
    /// </summary>
    async Task UpdateDirectory(ServerRoom currentRoom, bool isClosed)
    {
        var update = GrainFactory.Get<IRoomDirectory>(Rules).UpdateRoom(currentRoom.CreateSummary(isClosed));
        await ((Task)update).WaitAsync(directoryTimeout)
            .ConfigureAwait(ConfigureAwaitOptions.ContinueOnCapturedContext | ConfigureAwaitOptions.SuppressThrowing);
        if (!update.IsCompletedSuccessfully) return;
        currentRoom.IsListingOutdated = false;
        searcherCount = update.Result.SearcherCount;
        // The teams then search again, and fill the older room first.
        if (update.Result.HasOlderRoom) currentRoom.Search!.RemoveAll(currentRoom, store.Now);
    }

    void QueueNotifications(ServerRoom currentRoom)
    {
        // No client is in a search room: its players are in their team rooms, which notify them.
        if (currentRoom.Search != null || currentRoom.StateNumber == lastNotification) return;
        lastNotification = currentRoom.StateNumber;
        pendingNotifications = [];
        foreach (var group in currentRoom.GroupMembersByView())
        {
            var notification = new RoomNotification(currentRoom.CreateState(group.First()));
            string json = JsonSerializer.Serialize(notification, CloudJson.Options);
            string[] members = [.. group.Select(static member => member.User)];
            movedBytes += Encoding.UTF8.GetByteCount(json) * players.CountDevices(members);
            pendingNotifications.Add((group.Key.ServerAddress, members, json));
        }
        if (!isNotifying) _ = SendNotifications();
    }

    /// <summary>
    /// Sends pending notifications until there are none. Each one replaces those before it, so only the newest is sent.
    /// </summary>
    async Task SendNotifications()
    {
        isNotifying = true;
        var grainFactory = GrainFactory;            // the property throws if the room moves to another server meanwhile
        while (pendingNotifications is { } notifications)
        {
            pendingNotifications = null;
            foreach (var (serverAddress, members, json) in notifications)
                _ = grainFactory.Get<IServerMessenger>(serverAddress)
                    .NotifyPlayers(members, nameof(RoomNotification), json);
            await Task.Delay(NotificationMilliseconds);
        }
        isNotifying = false;
    }

    public Task<RoomResponse<RoomState>> Enter(RoomCaller caller, JoinRoom request, RoomOptions? creation) =>
        Handle(async () =>
    {
        if (room is { Search: not null }) throw CreateError(JoinFailure.GameClosed, "players can't enter this room");
        if (IsTooOutdated(caller))
        {
            FindMember(caller)?.MarkDisconnected(store.Now);
            throw new CloudException(CloudError.Outdated, "the client's rules differ from this server's");
        }
        var existingMember = room?.Find(caller.AccountId);
        if (existingMember is { HasLeft: false } && existingMember.IsSameClient(caller.Client))
        {
            // The client repeats a request whose response was lost with the connection. The player may have been marked
            // as away since then.
            if (existingMember.LastRequest >= request.Number)
            {
                MarkPresent(existingMember);
                return room!.CreateState(existingMember, isNew: existingMember.Number == 1);
            }
            if (!existingMember.IsAway)
                throw CreateError(JoinFailure.AlreadyJoined, "this client is in the room already");
        }
        if (room == null && creation == null) throw CreateError(JoinFailure.GameDoesNotExist, "there is no such room");
        if (room != null && request.Listed is { } expectedName && expectedName != room.PublicName)
            throw CreateError(JoinFailure.GameDoesNotExist, "the access code belongs to another room");
        // The client that has created the room may repeat the request, because it never got the response.
        if (room != null && request.How == JoinMethod.Create
            && (existingMember is null or { HasLeft: true } || existingMember.Program != caller.Client.Program))
            throw CreateError(JoinFailure.GameIdAlreadyExists, "a room with this name exists already");
        if (existingMember == null && await IsBlocked(caller.AccountId))
            throw CreateError(JoinFailure.GameClosed, "the room isn't open for this player");
        bool isNew = room == null;
        var currentRoom = room ?? CreateRoom(creation!, caller.Nickname);
        var member = Join(currentRoom, caller, request, isNew);
        return currentRoom.CreateState(member, isNew);
    });

    ServerRoom CreateRoom(RoomOptions creation, string creator) => new()
    {
        Invited = [.. creation.Properties.Get(RoomProperties.InvitedPlayers)],
        Name = ServerRoom.GetName(Key),
        Rules = Rules,
        StateNumber = Math.Max(store.Now, storedAt!.Value),         // above the numbers of an earlier room
        IsVisible = creation.IsVisible,
        Properties = RoomWritePolicy.GetInitialProperties(creation.Properties, creator),
        Options = creation with
        {
            Properties = [],
            MaxPlayers = RoomWritePolicy.GetSeatCount(creation),
            PlayerTtl = Math.Clamp(creation.PlayerTtl, 0, Limits.MaxRoomWaitMilliseconds),
            EmptyRoomTtl = creation is { MaxPlayers: 1, IsVisible: false } ? 0
                : Math.Clamp(creation.EmptyRoomTtl, 0, Limits.MaxRoomWaitMilliseconds)
        }
    };

    RoomOccupant Join(ServerRoom currentRoom, RoomCaller caller, JoinRoom request, bool isNew)
    {
        string accountId = caller.AccountId;
        var member = currentRoom.Find(accountId);
        if (member is { IsAway: false } && IsConnectionOver(member, caller))
        {
            MarkAway(member);
            member = currentRoom.Find(accountId);                   // null if this room reserves no seats
        }
        if (member is { IsAway: false })
            throw CreateError(JoinFailure.JoinFailedFoundActiveJoiner, "this player is still in the room");
        if (member == null && request.How == JoinMethod.Rejoin)
            throw CreateError(JoinFailure.JoinFailedWithRejoinerNotFound, "this player has no seat in the room");
        if (member != null && request.Name != null && request.How != JoinMethod.Rejoin)
            throw CreateError(JoinFailure.JoinFailedFoundInactiveJoiner,
                "this player has a seat in the room already, and must rejoin");
        if (member == null && currentRoom.Members.Count >= currentRoom.Options.MaxPlayers)
            throw CreateError(JoinFailure.GameFull, "the room is full");
        // The room may have closed or become invisible while the player was on the way.
        bool isOpen = currentRoom.MayEnter(accountId) && (request.Search == null
            || currentRoom is { IsVisible: true, IsLocked: false }
                && request.Search.Matches(currentRoom.ListedProperties));
        if (!isNew && member == null && !isOpen)
            throw CreateError(JoinFailure.GameClosed, "the room isn't open for this player");
        member ??= new() { User = accountId, SeatedAt = store.Now };
        member.AssignClient(caller);
        member.RecordContact(store.Now);
        member.LastRequest = request.Number;
        currentRoom.AddMember(member);
        room = currentRoom;                         // a new room doesn't exist before its creator has been let in
        return member;
    }

    public Task<RoomResponse<bool>> LeaveForOtherRoom(RoomCaller caller, bool isPermanent) => Handle(() =>
    {
        if (FindMember(caller) is not { } member) return false;
        if (isPermanent || !member.IsAway && member.IsSameClient(caller.Client)) Remove(member);
        else if (!member.IsAway && IsConnectionOver(member, caller))
        {
            MarkAway(member);
            member.HasLeft = true;
        }
        return true;
    });

    public Task<RoomResponse<string>> Leave(RoomCaller caller, LeaveRoom request) => Handle(async () =>
    {
        var member = FindMember(caller);
        if (member?.IsSameClient(caller.Client) != true) return "";
        if (request.KeepsSeat) MarkAway(member);
        else
        {
            if (room!.IsSearchingFor(caller.AccountId)) await EndSearch(caller.AccountId);
            string match = room.Properties.Get(RoomProperties.Match);
            if (match != request.KnownMatch && room.IsPlaying(caller.AccountId)) return match;
            room.ReturnFromMatch(caller.AccountId);
            Remove(member);
        }
        member.HasLeft = true;
        await ReportAbsence();
        return "";
    });

    /// <summary>
    /// Returns the caller's seat, even if another client of the player has it. Null if there is none, or if this is a
    /// search room, whose seats belong to teams.
    /// </summary>
    RoomOccupant? FindMember(RoomCaller caller) => room is { Search: null } ? room.Find(caller.AccountId) : null;

    /// <summary>Returns whether the room's leader has blocked the player.</summary>
    async Task<bool> IsBlocked(string accountId) =>
        room is { Leader: var leader } && leader != accountId && await blocks.HasBlocked(leader, accountId);

    public Task<RoomResponse<bool>> Update(RoomCaller caller, RoomUpdate[] updates) => Handle(async () =>
    {
        var member = RequireMember(caller);
        bool isSilenced = Array.Exists(updates, RoomWritePolicy.HasMessage) && await IsBlocked(caller.AccountId);
        foreach (var update in updates)
        {
            if (update.Number <= member.LastRequest) continue;
            if (RoomWritePolicy.EndsSearch(room!, member, update)) await EndSearch(caller.AccountId);
            room!.ApplyUpdate(member, update, store.Now, isSilenced);
            member.LastRequest = update.Number;
        }
        return true;
    });

    public Task<RoomResponse<RoomState?>> Poll(RoomCaller caller, long knownState) => Handle(() =>
    {
        var member = RequireMember(caller);
        return room!.StateNumber > knownState ? room.CreateState(member) : null;
    });

    public Task<RoomResponse<MatchLineUp?>> GetMatchLineUp() => Handle(() =>
    {
        if (room?.Properties.Get(RoomProperties.HasStarted) != true) return null;
        var members = room.Search?.MatchMembers ?? [.. room.MembersAfterMaster
            .Select(static m => new MatchMember(m.User, m.Properties.Copy(), HasFriends: false))];
        return new MatchLineUp(Key, room.Id, room.Properties.Copy(), members, IsFromMatchmaking: room.Search != null);
    });

    public Task ReportDisconnect(RoomCaller caller) => Handle(async () =>
    {
        if (FindMember(caller) is not { } member || member.ServerAddress != caller.ServerAddress) return false;
        member.MarkDisconnected(store.Now);
        await ReportAbsence();
        return true;
    });

    /// <summary>
    /// Records that the caller is present, and returns their seat. Throws if they have left the room, or if their
    /// client is too old for it.
    /// </summary>
    RoomOccupant RequireMember(RoomCaller caller)
    {
        var member = FindMember(caller);
        bool isOutdated = IsTooOutdated(caller);
        if (isOutdated) member?.MarkDisconnected(store.Now);
        if (isOutdated || member is not { HasLeft: false } || !member.IsSameClient(caller.Client))
            throw new CloudException(CloudError.Gone, "this player isn't in the room any more");
        MarkPresent(member);
        if (member.ServerAddress != caller.ServerAddress)
        {
            member.ServerAddress = caller.ServerAddress;
            room!.IsChanged = true;
        }
        return member;
    }

    /// <summary>
    /// Returns whether the caller's client is too old for this room. Players may finish their match, but nobody with
    /// the current rules would meet them in the next one. Their client then looks for a server without the update, or
    /// asks them to update. Meanwhile, they must keep their seat, so mark them as disconnected.
    /// </summary>
    bool IsTooOutdated(RoomCaller caller) => caller.IsOutdated && room?.IsInMatch(caller.AccountId) != true;

    /// <summary>Records that the member is present, even if they counted as away.</summary>
    void MarkPresent(RoomOccupant member)
    {
        member.RecordContact(store.Now);
        if (member.IsAway) room!.AddMember(member);
    }

    /// <summary>
    /// Returns whether the member's connection was lost, or the member's server has failed and can't report that.
    /// </summary>
    bool IsLost(RoomOccupant member) =>
        member.IsDisconnected || !membership.CurrentSnapshot.Contains(member.ServerAddress);

    /// <summary>
    /// Returns whether the member's last connection is over, even if the room hasn't noticed: it was lost, or the same
    /// program now calls over a new one.
    /// </summary>
    bool IsConnectionOver(RoomOccupant member, RoomCaller caller) =>
        member.Program == caller.Client.Program || IsLost(member);

    void MarkAway(RoomOccupant member) => room!.MarkAway(member, store.Now);
    void Remove(RoomOccupant member) => room!.Remove(member, store.Now);

    /// <summary>Handles timeouts and regular checks, once a second.</summary>
    async Task OnSecond()
    {
        seconds++;
        bool isCheckDue = seconds % CheckSeconds == 0;
        var response = await Handle(() =>
        {
            if (room == null) return false;
            long now = store.Now;
            if (room.Search == null) room.RemoveSilentMembers(now);
            foreach (string accountId in blockedMembers)
                if (!room.Properties.Get(RoomProperties.HasStarted) && room.Find(accountId) is { } member)
                    Remove(member);
            blockedMembers = [];
            room.Search?.Update(room, now, searcherCount, quickStart);
            room.RemoveKicked(now);
            if (roomWithEndedMatch == room.Id) room.CloseAfterMatch(now);
            roomWithEndedMatch = default;
            if (isCheckDue && backgroundCheck.IsCompleted && room.Search == null)
            {
                if (room.Properties.Get(RoomProperties.HasStarted)) backgroundCheck = CheckMatchEnd(room.Id);
                else if (!room.IsTeamRoom) backgroundCheck = FindBlockedMembers();
            }
            if (room.IsExpired(now)) room.IsChanged = true;         // so that Save deletes it
            if (room.PresentMembers.Any() && now - storedAt > HeartbeatMilliseconds)
            {
                room.IsChanged = true;
                room.IsListingOutdated = true;
            }
            return true;
        });
        if (room is { IsSearching: true }) await Handle(() => ContinueSearch(isCheckDue));
        else if (room is { IsTeamRoom: true } && isCheckDue) await Handle(ForgetLostPlayers);
        // After an error, the next call tries again.
        if (response.Error == null
            && (room is { IsListingOutdated: true } || room is { Search: not null } && isCheckDue))
            await UpdateDirectory(room, isClosed: false);
        if (room == null) DeactivateOnIdle();
    }

    /// <summary>
    /// Finds members whom the leader has blocked, so that they can be removed. In rooms that are open to strangers, the
    /// leader has no other way to remove a player.
    /// </summary>
    async Task FindBlockedMembers()
    {
        var blockedIds = new List<string>();
        try
        {
            foreach (var member in room!.Members.ToArray())
                if (await IsBlocked(member.User)) blockedIds.Add(member.User);
            blockedMembers = [.. blockedIds];
        }
        catch (DbException) { }                                 // checked again soon
    }

    async Task CheckMatchEnd(Guid id)
    {
        try
        {
            if (await store.IsOver(Key, id)) roomWithEndedMatch = id;
        }
        catch (DbException) { }                                 // checked again soon
    }

    static CloudException CreateError(JoinFailure reason, string message) => new((int)reason, message);
}
