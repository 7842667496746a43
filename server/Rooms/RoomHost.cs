using System.Data.Common;
using System.Text;
using System.Text.Json;
using Orleans.Concurrency;
using Orleans.Placement;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>A player who asks something of a room.</summary>
/// <param name="Nickname">the nickname of the account</param>
/// <param name="IpAddress">the address from which the player comes</param>
/// <param name="ServerAddress">the address of the server to which the player is connected</param>
[GenerateSerializer, Immutable]
readonly record struct RoomCaller(string AccountId, string Nickname, string IpAddress, RoomClientIdentity Client, string ServerAddress);

/// <summary>A room. Its key is the fingerprint of its members' rules, and its name. See <see cref="RoomResponse{T}"/> for its answers.</summary>
interface IRoomHost : IGrainWithStringKey
{
    /// <param name="made">how to open the room if there is none; null: the player isn't let in then</param>
    /// <param name="searcher">null unless the player looks for a match</param>
    Task<RoomResponse<RoomState>> Enter(RoomCaller caller, [Immutable] SeekRoom seek, RoomCreation? made, Searcher? searcher);

    /// <summary>Removes a player who goes to another room, or marks them as away if they may come back.</summary>
    /// <param name="isForGood">the player has seats in too many rooms</param>
    Task<RoomResponse<bool>> LeaveForOtherRoom(RoomCaller caller, bool isForGood);

    /// <returns>whether the match has begun, and others wait for the player there</returns>
    Task<RoomResponse<bool>> Leave(RoomCaller caller, [Immutable] LeaveRoom leave);

    Task<RoomResponse<bool>> Update(RoomCaller caller, [Immutable] RoomUpdate[] writes);

    /// <summary>Notes that the player is there.</summary>
    /// <returns>the room as it is now; null: it has the same number</returns>
    Task<RoomResponse<RoomState?>> Poll(RoomCaller caller, long after);

    /// <summary>Returns what a match has to know of its room; null: the match hasn't begun.</summary>
    Task<RoomResponse<MatchLineUp?>> GetMatchLineUp();

    /// <summary>Notes that the player's connection has broken.</summary>
    [OneWay] Task ReportDisconnect(RoomCaller caller);

    /// <summary>Returns the friends who search together with a player; null: they don't search, or for another mode.</summary>
    Task<RoomResponse<string[]?>> GetSearchParty(string accountId, MatchModeType mode);

    /// <summary>Notes in which room the friends of this one search.</summary>
    [OneWay] Task SetSearchRoom(string room);

    /// <summary>Ends the search that the player's friends began here, or that goes on here.</summary>
    [OneWay] Task StopSearch(string accountId);
}

/// <summary>
/// Holds a room: everything in it happens here, in one order. A change is stored first, then told to the members who are there. Players who look for a
/// room know of it before the answer is out. The room lives on the machine to which its first player is connected.
/// </summary>
[PreferLocalPlacement]
sealed class RoomHost(RoomStore store, QuickStart quickStart, ConnectedPlayers players, Blocks blocks, IClusterMembershipService machines) : Grain, IRoomHost
{
    /// <summary>Milliseconds from one notice to the next. Changes that come meanwhile go out together.</summary>
    const int NotificationInterval = 100;

    /// <summary>Milliseconds after which a room with members is stored again, even if nothing has changed.</summary>
    public const long Heartbeat = 30_000;

    /// <summary>Seconds after which a search asks again how many players search, and a room whether its match is over.</summary>
    const int CheckInterval = 5;

    static readonly TimeSpan pause = TimeSpan.FromSeconds(1), directoryTimeout = TimeSpan.FromSeconds(0.2);

    ServerRoom? room;

    /// <summary>When the room was stored last; null: unknown, so it has to be read again.</summary>
    long? storedAt;

    /// <summary>How many players search for the same mode.</summary>
    int searcherCount = 1;
    int seconds;

    /// <summary>The room whose match is over, and the members whom its leader has blocked. The room doesn't wait while the database looks that up.</summary>
    Guid endedMatch;
    string[] blockedMembers = [];
    Task blockedCheck = Task.CompletedTask;

    /// <summary>Bytes that were stored and told for the caller.</summary>
    int charactersMoved;

    /// <summary>What the members on each machine have yet to hear; null: nothing.</summary>
    List<(string Machine, string[] Players, string Notice)>? pendingNotifications;
    long lastNotification;
    bool isNotifying;

    string Key => field ??= this.GetPrimaryKeyString();
    string Rules => field ??= Key[..Key.IndexOf('\n')];

    public override Task OnActivateAsync(CancellationToken end)
    {
        this.RegisterGrainTimer(OnSecond, new() { DueTime = pause, Period = pause, KeepAlive = true });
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
        bool wasAlone = store.Now - storedAt > 2 * Heartbeat;         // no machine has run since then
        foreach (var member in room.Present.ToArray())
            if (wasAlone) room.MarkAway(member, storedAt.Value);
            else member.AwaitReconnect(store.Now);
    }

    Task<RoomResponse<T>> Handle<T>(Func<T> answer) => Handle(() => Task.FromResult(answer()));

    async Task<RoomResponse<T>> Handle<T>(Func<Task<T>> answer)
    {
        charactersMoved = 0;
        try
        {
            await Load();
            T result;
            try { result = await answer(); }
            finally { await Save(); }
            return new(result, null, charactersMoved);
        }
        catch (CloudException refusal) { return new(default, new(refusal.Code, refusal.Message), charactersMoved); }
        catch (DbException) { return new(default, new(CloudError.TryLater, "nothing can be stored for a moment"), charactersMoved); }
    }

    async Task Save()
    {
        if (room is not { IsChanged: true } held) return;
        bool isClosed = held.IsExpired(store.Now);
        long? old = storedAt;
        storedAt = null;
        string? data = isClosed ? null : JsonSerializer.Serialize(held, CloudJson.Options);
        charactersMoved += Encoding.UTF8.GetByteCount(data ?? "");
        storedAt = await store.Save(Key, old!.Value, data)
            ?? throw new CloudException(CloudError.TryLater, "the room has gone on elsewhere");
        held.IsChanged = false;
        if (isClosed) room = null;
        NotifyMembers(held);
        foreach (var (other, accountId) in held.StoppedSearches) _ = GrainFactory.Get<IRoomHost>(ServerRoom.KeyOf(Rules, other)).StopSearch(accountId);
        held.StoppedSearches.Clear();
        if (held.IsListingOutdated) await UpdateDirectory(held, isClosed);
    }

    /// <summary>Tells the directory, so that a player who has their answer finds the room as it is now. Doesn't wait long for it.</summary>
    async Task UpdateDirectory(ServerRoom held, bool isClosed)
    {
        var seen = GrainFactory.Get<IRoomDirectory>(Rules).UpdateRoom(held.CreateSummary(isClosed));
        await ((Task)seen).WaitAsync(directoryTimeout).ConfigureAwait(ConfigureAwaitOptions.ContinueOnCapturedContext | ConfigureAwaitOptions.SuppressThrowing);
        if (!seen.IsCompletedSuccessfully) return;
        (held.IsListingOutdated, (searcherCount, bool isHalf)) = (false, seen.Result);
        if (isHalf) held.Search!.SendToOtherRoom(held, [.. held.Members.Select(static m => m.User)]);
    }

    void NotifyMembers(ServerRoom held)
    {
        if (held.StateNumber == lastNotification) return;
        (lastNotification, pendingNotifications) = (held.StateNumber, []);
        foreach (var there in held.GroupMembersByView())
        {
            string notice = JsonSerializer.Serialize(new RoomNotification(held.CreateState(there.First())), CloudJson.Options);
            string[] members = [.. there.Select(static member => member.User)];
            charactersMoved += Encoding.UTF8.GetByteCount(notice) * players.CountDevices(members);
            pendingNotifications.Add((there.Key.Machine, members, notice));
        }
        if (!isNotifying) _ = NotifyMembers();
    }

    /// <summary>Only the newest state is told: it replaces all before.</summary>
    async Task NotifyMembers()
    {
        isNotifying = true;
        while (pendingNotifications is { } now)
        {
            pendingNotifications = null;
            foreach (var (machine, members, notice) in now)
                _ = GrainFactory.Get<IServerMessenger>(machine).NotifyPlayers(members, nameof(RoomNotification), notice);
            await Task.Delay(NotificationInterval);
        }
        isNotifying = false;
    }

    public Task<RoomResponse<RoomState>> Enter(RoomCaller caller, SeekRoom seek, RoomCreation? made, Searcher? searcher) => Handle(async () =>
    {
        var own = room?.Find(caller.AccountId);
        if (own is { HasLeft: false } there && there.IsSameClient(caller.Client))
        {
            // The client asks again: the answer was lost with its connection, and the player may count as gone by now.
            if (there.LastRequest >= seek.Number) return room!.CreateState(MarkPresent(there), isNew: there.Number == 1);
            if (there.AwaySince == 0) throw CreateError(JoinFailure.AlreadyJoined, "this client is in the room");
        }
        if (room == null && made == null) throw CreateError(JoinFailure.GameDoesNotExist, "there is no such room");
        if (room != null && seek.Listed is { } meant && meant != room.PublicName)
            throw CreateError(JoinFailure.GameDoesNotExist, "this is the key of another room");
        // A player who has opened the room, and never had the answer, has a seat there.
        if (room != null && seek.How == JoinMethod.Create && (own is null or { HasLeft: true } || own.Program != caller.Client.Program))
            throw CreateError(JoinFailure.GameIdAlreadyExists, "there is such a room already");
        if (own == null && await IsBlocked(caller.AccountId)) throw CreateError(JoinFailure.GameClosed, "the room isn't open for this player");
        bool isNew = room == null;
        var member = Join(room ?? CreateRoom(made!, caller.Nickname), caller, seek, searcher, isNew);
        return room!.CreateState(member, isNew);
    });

    ServerRoom CreateRoom(RoomCreation made, string maker) => new()
    {
        Invited = [.. made.Options.Properties.Get(RoomProperties.Invited)],
        Name = Key[(Rules.Length + 1)..], Rules = Rules, StateNumber = Math.Max(store.Now, storedAt!.Value),
        Search = made.FirstSearcher == null ? null : Matchmaker.For(made.FirstSearcher, Random.Shared), IsVisible = made.Options.IsVisible,
        Properties = RoomWritePolicy.GetInitialProperties(made.Options.Properties, maker),
        Options = made.Options with
        {
            Properties = [], MaxPlayers = RoomWritePolicy.GetSeatCount(made.Options),
            PlayerTtl = Math.Clamp(made.Options.PlayerTtl, 0, Limits.MaxRoomWaitMilliseconds),
            EmptyRoomTtl = Math.Clamp(made.Options.EmptyRoomTtl, 0, Limits.MaxRoomWaitMilliseconds)
        }
    };

    RoomOccupant Join(ServerRoom held, RoomCaller caller, SeekRoom seek, Searcher? searcher, bool isNew)
    {
        var (accountId, friends) = (caller.AccountId, searcher?.Friends ?? []);
        var member = held.Find(accountId);
        // The connection has broken, and the room hasn't noticed yet.
        if (member is { AwaySince: 0 } && (member.Program == caller.Client.Program || IsLost(member)))
        {
            MarkAway(member);
            member = held.Find(accountId);
        }
        if (member is { AwaySince: 0 }) throw CreateError(JoinFailure.JoinFailedFoundActiveJoiner, "this player is still in the room");
        if (member == null && seek.How == JoinMethod.Rejoin)
            throw CreateError(JoinFailure.JoinFailedWithRejoinerNotFound, "this player has no seat in the room");
        if (member != null && searcher != null && member.Searcher?.TeamRoom != searcher.TeamRoom)
            throw CreateError(JoinFailure.GameClosed, "this player has searched with others");
        if (member != null && seek.Name != null && seek.How != JoinMethod.Rejoin)
            throw CreateError(JoinFailure.JoinFailedFoundInactiveJoiner, "this player has a seat in the room, to which he can come back");
        if (member == null && !held.HasSeats(accountId, friends)) throw CreateError(JoinFailure.GameFull, "the room is full");
        // The room may have been taken off the list while the player was on the way.
        bool isOpen = held.Search is { } search ? search.MayEnter(held, accountId, searcher, searcherCount)
            : held.MayEnter(accountId) && (seek.Search == null || held is { IsVisible: true, IsLocked: false } && seek.Search.Matches(held.ListedProperties));
        if (!isNew && member == null && !isOpen) throw CreateError(JoinFailure.GameClosed, "the room isn't open for him");
        member ??= new() { User = accountId, SeatedAt = store.Now };
        member.Searcher = searcher ?? member.Searcher;
        member.AssignClient(caller);
        member.RecordContact(store.Now);
        member.LastRequest = seek.Number;
        held.AddMember(member);
        held.AddFriends(member, store.Now);
        held.Search?.Update(held, store.Now, searcherCount, quickStart);
        if (searcher is { HasFriends: true }) _ = GrainFactory.Get<IRoomHost>(ServerRoom.KeyOf(Rules, searcher.TeamRoom)).SetSearchRoom(held.Name);
        room = held;
        return member;
    }

    public Task<RoomResponse<bool>> LeaveForOtherRoom(RoomCaller caller, bool isForGood) => Handle(() =>
    {
        if (room?.Find(caller.AccountId) is not { } member) return false;
        if (isForGood || (member.AwaySince == 0 && member.IsSameClient(caller.Client))) Remove(member);
        else if (member.AwaySince == 0 && (member.Program == caller.Client.Program || IsLost(member)))
        {
            MarkAway(member);
            member.HasLeft = true;
        }
        return true;
    });

    public Task<RoomResponse<bool>> Leave(RoomCaller caller, LeaveRoom leave) => Handle(() =>
    {
        var member = room?.Find(caller.AccountId);
        if (member?.IsSameClient(caller.Client) == false) return false;
        if (member != null)
        {
            if (leave.KeepsSeat) MarkAway(member);
            else Remove(member);
            member.HasLeft = true;
        }
        // A player who asks again has left already, and the others still wait for them.
        bool isExpected = room?.Members.Count > 0 && room.Search?.MatchMembers.Any(drawn => drawn.Player == caller.AccountId) == true;
        if (leave.EndsFriendsSearch && (isExpected || member != null)) room!.StopSearch(caller.AccountId);
        return isExpected;
    });

    /// <summary>Returns whether the leader of a room that players have opened has blocked the player.</summary>
    async Task<bool> IsBlocked(string accountId) =>
        room is { Search: null, Moderator: var leader } && leader != accountId && await blocks.HasBlocked(leader, accountId);

    public Task<RoomResponse<bool>> Update(RoomCaller caller, RoomUpdate[] writes) => Handle(async () =>
    {
        var member = RequireMember(caller);
        bool isSilenced = Array.Exists(writes, RoomWritePolicy.HasMessage) && await IsBlocked(caller.AccountId);
        foreach (var one in writes)
        {
            if (one.Number <= member.LastRequest) continue;
            room!.ApplyUpdate(member, one, store.Now, isSilenced);
            member.LastRequest = one.Number;
        }
        return true;
    });

    public Task<RoomResponse<RoomState?>> Poll(RoomCaller caller, long after) => Handle(() =>
    {
        var member = RequireMember(caller);
        return room!.StateNumber > after ? room.CreateState(member) : null;
    });

    public Task<RoomResponse<MatchLineUp?>> GetMatchLineUp() => Handle(() =>
    {
        if (room?.Properties.Get(RoomProperties.HasStarted) != true) return null;
        return new MatchLineUp(Key, room.Id, room.Properties.Copy(), room.Search?.MatchMembers
            ?? [.. room.Members.OrderBy(m => m.Number != room.Master).Select(static m => new MatchMember(m.User, m.Properties.Copy(), HasFriends: false))],
            IsFromMatchmaking: room.Search != null);
    });

    public Task<RoomResponse<string[]?>> GetSearchParty(string accountId, MatchModeType mode) => Handle(() =>
        MatchMode.Of(mode).HasTeamRoom && room?.Properties.Get(RoomProperties.RoomType) == RoomProperties.TeamRoomType
            && room.Properties.Get(RoomProperties.Mode) == mode
            && room.Properties.Get(RoomProperties.IsSearching) && room.Properties.Get(RoomProperties.SearchingPlayers) is var all && all.Contains(accountId)
            ? all : null);

    public Task SetSearchRoom(string where) => Handle(() =>
    {
        if (room != null && room.SearchRoom != where) (room.SearchRoom, room.IsChanged) = (where, true);
        return true;
    });

    public Task StopSearch(string accountId) => Handle(() =>
    {
        room?.StopSearch(accountId);
        return true;
    });

    public Task ReportDisconnect(RoomCaller caller)
    {
        if (room?.Find(caller.AccountId) is { } member && member.ServerAddress == caller.ServerAddress) member.MarkDisconnected(store.Now);
        return Task.CompletedTask;
    }

    /// <summary>Returns the caller as a member of the room.</summary>
    RoomOccupant RequireMember(RoomCaller caller)
    {
        if (room?.Find(caller.AccountId) is not { HasLeft: false } member || !member.IsSameClient(caller.Client))
            throw new CloudException(CloudError.Gone, "this player isn't in the room any more");
        MarkPresent(member);
        if (member.ServerAddress != caller.ServerAddress) (member.ServerAddress, room.IsChanged) = (caller.ServerAddress, true);
        return member;
    }

    /// <summary>Notes that the member is there, even if they counted as gone.</summary>
    RoomOccupant MarkPresent(RoomOccupant member)
    {
        member.RecordContact(store.Now);
        if (member.AwaySince != 0) room!.AddMember(member);
        return member;
    }

    /// <summary>The connection is lost, or the machine is gone that would have reported it.</summary>
    bool IsLost(RoomOccupant member) => member.IsDisconnected || !machines.CurrentSnapshot.Has(member.ServerAddress);

    void MarkAway(RoomOccupant member) => room!.MarkAway(member, store.Now);
    void Remove(RoomOccupant member) => room!.Remove(member, store.Now);

    /// <summary>Does what is due each second.</summary>
    async Task OnSecond()
    {
        bool looksAround = ++seconds % CheckInterval == 0;
        var done = await Handle(() =>
        {
            if (room == null) return false;
            long now = store.Now;
            room.RemoveSilentMembers(now);
            foreach (string accountId in blockedMembers)
                if (!room.Properties.Get(RoomProperties.HasStarted) && room.Find(accountId) is { } member) Remove(member);
            blockedMembers = [];
            room.Search?.Update(room, now, searcherCount, quickStart);
            room.RemoveKicked(now);
            if (endedMatch == room.Id) room.CloseAfterMatch(now);
            endedMatch = default;
            if (looksAround && blockedCheck.IsCompleted && room.Search == null)
            {
                if (room.Properties.Get(RoomProperties.HasStarted)) blockedCheck = CheckMatchEnd(room.Id);
                else if (!room.IsTeamRoom) blockedCheck = FindBlockedMembers();
            }
            if (room.IsExpired(now)) room.IsChanged = true;
            if (room.Present.Any() && now - storedAt > Heartbeat) room.IsChanged = room.IsListingOutdated = true;
            return true;
        });
        // What was refused is done the next time.
        if (done.Error == null && (room is { IsListingOutdated: true } || room is { Search: not null } && looksAround))
            await UpdateDirectory(room, isClosed: false);
        if (room == null) DeactivateOnIdle();
    }

    /// <summary>Finds members whom the leader has blocked. A room that is open to strangers has no other way to remove one.</summary>
    async Task FindBlockedMembers()
    {
        var found = new List<string>();
        try
        {
            foreach (var member in room!.Members.ToArray())
                if (await IsBlocked(member.User)) found.Add(member.User);
            blockedMembers = [.. found];
        }
        catch (DbException) { }                                 // it is asked again soon
    }

    async Task CheckMatchEnd(Guid begun)
    {
        try
        {
            if (await store.IsOver(Key, begun)) endedMatch = begun;
        }
        catch (DbException) { }                                 // it is asked again soon
    }

    static CloudException CreateError(JoinFailure reason, string message) => new((int)reason, message);
}
