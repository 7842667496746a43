using System.Data.Common;
using System.Text;
using System.Text.Json;
using Orleans.Concurrency;
using Orleans.Placement;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>A player who asks something of a room.</summary>
/// <param name="Name">the nickname of the account</param>
/// <param name="House">the address from which the player comes</param>
/// <param name="Machine">the address of the server to which the player is connected</param>
[GenerateSerializer, Immutable]
readonly record struct Visit(string Who, string Name, string House, RoomGuest Guest, string Machine);

/// <summary>A room. Its key is the fingerprint of its members' rules, and its name. See <see cref="RoomAnswer{T}"/> for its answers.</summary>
interface IRoomHost : IGrainWithStringKey
{
    /// <param name="made">how to open the room if there is none; null: the player isn't let in then</param>
    /// <param name="searcher">null unless the player looks for a match</param>
    Task<RoomAnswer<RoomState>> Enter(Visit visit, [Immutable] SeekRoom seek, NewRoom? made, Searcher? searcher);

    /// <summary>Removes a player who goes to another room, or marks them as away if they may come back.</summary>
    /// <param name="isForGood">the player has seats in too many rooms</param>
    Task<RoomAnswer<bool>> Yield(Visit visit, bool isForGood);

    /// <returns>whether the match has begun, and others wait for the player there</returns>
    Task<RoomAnswer<bool>> Leave(Visit visit, [Immutable] LeaveRoom leave);

    Task<RoomAnswer<bool>> Write(Visit visit, [Immutable] RoomWrite[] writes);

    /// <summary>Notes that the player is there.</summary>
    /// <returns>the room as it is now; null: it has the same number</returns>
    Task<RoomAnswer<RoomState?>> Hear(Visit visit, long after);

    /// <summary>Returns what a match has to know of its room; null: the match hasn't begun.</summary>
    Task<RoomAnswer<Gathering?>> Gather();

    /// <summary>Notes that the player's connection has broken.</summary>
    [OneWay] Task Lose(Visit visit);

    /// <summary>Returns the friends who search together with a player; null: they don't search, or for another mode.</summary>
    Task<RoomAnswer<string[]?>> LineUp(string who, MatchModeType mode);

    /// <summary>Notes in which room the friends of this one search.</summary>
    [OneWay] Task SearchIn(string room);

    /// <summary>Ends the search that the player's friends began here, or that goes on here.</summary>
    [OneWay] Task Stop(string who);
}

/// <summary>
/// Holds a room: everything in it happens here, in one order. A change is stored first, then told to the members who are there. Players who look for a
/// room know of it before the answer is out. The room lives on the machine to which its first player is connected.
/// </summary>
[PreferLocalPlacement]
sealed class RoomHost(RoomStore store, QuickStart quick, Players players, Blocks blocks, IClusterMembershipService machines) : Grain, IRoomHost
{
    /// <summary>Milliseconds from one notice to the next. Changes that come meanwhile go out together.</summary>
    const int BetweenNotices = 100;

    /// <summary>Milliseconds after which a room with members is stored again, even if nothing has changed.</summary>
    public const long Heartbeat = 30_000;

    /// <summary>Seconds after which a search asks again how many players search, and a room whether its match is over.</summary>
    const int LooksAround = 5;

    static readonly TimeSpan pause = TimeSpan.FromSeconds(1), longestNews = TimeSpan.FromSeconds(0.2);

    HeldRoom? room;

    /// <summary>When the room was stored last; null: unknown, so it has to be read again.</summary>
    long? stored;

    /// <summary>How many players search for the same mode.</summary>
    int about = 1;
    int seconds;

    /// <summary>The room whose match is over, and the members whom its leader has blocked. The room doesn't wait while the database looks that up.</summary>
    Guid played;
    string[] unwanted = [];
    Task looking = Task.CompletedTask;

    /// <summary>Bytes that were stored and told for the caller.</summary>
    int moved;

    /// <summary>What the members on each machine have yet to hear; null: nothing.</summary>
    List<(string Machine, string[] Players, string Notice)>? news;
    long told;
    bool isTelling;

    string Key => field ??= this.GetPrimaryKeyString();
    string Rules => field ??= Key[..Key.IndexOf('\n')];

    public override Task OnActivateAsync(CancellationToken end)
    {
        this.RegisterGrainTimer(Tidy, new() { DueTime = pause, Period = pause, KeepAlive = true });
        Interlocked.Increment(ref store.Held);
        return Task.CompletedTask;
    }

    public override Task OnDeactivateAsync(DeactivationReason why, CancellationToken end)
    {
        Interlocked.Decrement(ref store.Held);
        return Task.CompletedTask;
    }

    async Task Load()
    {
        if (stored != null) return;
        var row = await store.Load(Key);
        room = row?.Data == null ? null : JsonSerializer.Deserialize<HeldRoom>(row.Data, CloudJson.Options);
        stored = row?.Changed ?? 0;
        if (room == null) return;
        bool wasAlone = store.Now - stored > 2 * Heartbeat;         // no machine has run since then
        foreach (var member in room.Present.ToArray())
            if (wasAlone) room.Drop(member, stored.Value);
            else member.Expect(store.Now);
    }

    Task<RoomAnswer<T>> Ask<T>(Func<T> answer) => Ask(() => Task.FromResult(answer()));

    async Task<RoomAnswer<T>> Ask<T>(Func<Task<T>> answer)
    {
        moved = 0;
        try
        {
            await Load();
            T result;
            try { result = await answer(); }
            finally { await Save(); }
            return new(result, null, moved);
        }
        catch (CloudException refusal) { return new(default, new(refusal.Code, refusal.Message), moved); }
        catch (DbException) { return new(default, new(Refused.Later, "nothing can be stored for a moment"), moved); }
    }

    async Task Save()
    {
        if (room is not { IsChanged: true } held) return;
        bool isClosed = held.IsOver(store.Now);
        long? old = stored;
        stored = null;
        string? data = isClosed ? null : JsonSerializer.Serialize(held, CloudJson.Options);
        moved += Encoding.UTF8.GetByteCount(data ?? "");
        stored = await store.Save(Key, old!.Value, data)
            ?? throw new CloudException(Refused.Later, "the room has gone on elsewhere");
        held.IsChanged = false;
        if (isClosed) room = null;
        Tell(held);
        foreach (var (other, who) in held.Stops) _ = GrainFactory.Get<IRoomHost>(HeldRoom.KeyOf(Rules, other)).Stop(who);
        held.Stops.Clear();
        if (held.IsSeenAnew) await Show(held, isClosed);
    }

    /// <summary>Tells the directory, so that a player who has their answer finds the room as it is now. Doesn't wait long for it.</summary>
    async Task Show(HeldRoom held, bool isClosed)
    {
        var seen = GrainFactory.Get<IRoomDirectory>(Rules).See(held.See(isClosed));
        await ((Task)seen).WaitAsync(longestNews).ConfigureAwait(ConfigureAwaitOptions.ContinueOnCapturedContext | ConfigureAwaitOptions.SuppressThrowing);
        if (!seen.IsCompletedSuccessfully) return;
        (held.IsSeenAnew, (about, bool isHalf)) = (false, seen.Result);
        if (isHalf) held.Search!.SendOn(held, [.. held.Members.Select(static m => m.User)]);
    }

    void Tell(HeldRoom held)
    {
        if (held.Number == told) return;
        (told, news) = (held.Number, []);
        foreach (var there in held.Audience())
        {
            string notice = JsonSerializer.Serialize(new RoomNotice(held.For(there.First())), CloudJson.Options);
            string[] members = [.. there.Select(static member => member.User)];
            moved += Encoding.UTF8.GetByteCount(notice) * players.CountDevices(members);
            news.Add((there.Key.Machine, members, notice));
        }
        if (!isTelling) _ = Tell();
    }

    /// <summary>Only the newest state is told: it replaces all before.</summary>
    async Task Tell()
    {
        isTelling = true;
        while (news is { } now)
        {
            news = null;
            foreach (var (machine, members, notice) in now) _ = GrainFactory.Get<IPost>(machine).Tell(members, nameof(RoomNotice), notice);
            await Task.Delay(BetweenNotices);
        }
        isTelling = false;
    }

    public Task<RoomAnswer<RoomState>> Enter(Visit visit, SeekRoom seek, NewRoom? made, Searcher? searcher) => Ask(async () =>
    {
        var own = room?.Find(visit.Who);
        if (own is { HasLeft: false } there && there.Is(visit.Guest))
        {
            // The client asks again: the answer was lost with its connection, and the player may count as gone by now.
            if (there.Asked >= seek.Number) return room!.For(Heard(there), isNew: there.Number == 1);
            if (there.Away == 0) throw Refuse(JoinFailure.AlreadyJoined, "this client is in the room");
        }
        if (room == null && made == null) throw Refuse(JoinFailure.GameDoesNotExist, "there is no such room");
        if (room != null && seek.Listed is { } meant && meant != room.Sign) throw Refuse(JoinFailure.GameDoesNotExist, "this is the key of another room");
        // A player who has opened the room, and never had the answer, has a seat there.
        if (room != null && seek.How == Seeking.Create && (own is null or { HasLeft: true } || own.Program != visit.Guest.Program))
            throw Refuse(JoinFailure.GameIdAlreadyExists, "there is such a room already");
        if (own == null && await IsUnwanted(visit.Who)) throw Refuse(JoinFailure.GameClosed, "the room isn't open for this player");
        bool isNew = room == null;
        var member = Join(room ?? Make(made!, visit.Name), visit, seek, searcher, isNew);
        return room!.For(member, isNew);
    });

    HeldRoom Make(NewRoom made, string maker) => new()
    {
        Invited = [.. made.Options.Properties.Get(InRoom.Invited)],
        Name = Key[(Rules.Length + 1)..], Rules = Rules, Number = Math.Max(store.Now, stored!.Value),
        Search = made.First == null ? null : Matchmaker.For(made.First, Random.Shared), IsVisible = made.Options.IsVisible,
        Properties = RoomRights.Open(made.Options.Properties, maker),
        Options = made.Options with
        {
            Properties = [], MaxPlayers = RoomRights.Seats(made.Options), PlayerTtl = Math.Clamp(made.Options.PlayerTtl, 0, Limits.Wait),
            EmptyRoomTtl = Math.Clamp(made.Options.EmptyRoomTtl, 0, Limits.Wait)
        }
    };

    Member Join(HeldRoom held, Visit visit, SeekRoom seek, Searcher? searcher, bool isNew)
    {
        var (who, friends) = (visit.Who, searcher?.Friends ?? []);
        var member = held.Find(who);
        // The connection has broken, and the room hasn't noticed yet.
        if (member is { Away: 0 } && (member.Program == visit.Guest.Program || IsLost(member)))
        {
            Drop(member);
            member = held.Find(who);
        }
        if (member is { Away: 0 }) throw Refuse(JoinFailure.JoinFailedFoundActiveJoiner, "this player is still in the room");
        if (member == null && seek.How == Seeking.Rejoin) throw Refuse(JoinFailure.JoinFailedWithRejoinerNotFound, "this player has no seat in the room");
        if (member != null && searcher != null && member.Searcher?.TeamRoom != searcher.TeamRoom)
            throw Refuse(JoinFailure.GameClosed, "this player has searched with others");
        if (member != null && seek.Name != null && seek.How != Seeking.Rejoin)
            throw Refuse(JoinFailure.JoinFailedFoundInactiveJoiner, "this player has a seat in the room, to which he can come back");
        if (member == null && !held.HasSeats(who, friends)) throw Refuse(JoinFailure.GameFull, "the room is full");
        // The room may have been taken off the list while the player was on the way.
        bool isOpen = held.Search is { } search ? search.Admits(held, who, searcher, about)
            : held.Admits(who) && (seek.Search == null || held is { IsVisible: true, IsLocked: false } && seek.Search.Fits(held.Listed));
        if (!isNew && member == null && !isOpen) throw Refuse(JoinFailure.GameClosed, "the room isn't open for him");
        member ??= new() { User = who, Since = store.Now };
        member.Searcher = searcher ?? member.Searcher;
        member.Sit(visit);
        member.Hear(store.Now);
        member.Asked = seek.Number;
        held.Come(member);
        held.Expect(member, store.Now);
        held.Search?.Step(held, store.Now, about, quick);
        if (searcher is { HasFriends: true }) _ = GrainFactory.Get<IRoomHost>(HeldRoom.KeyOf(Rules, searcher.TeamRoom)).SearchIn(held.Name);
        room = held;
        return member;
    }

    public Task<RoomAnswer<bool>> Yield(Visit visit, bool isForGood) => Ask(() =>
    {
        if (room?.Find(visit.Who) is not { } member) return false;
        if (isForGood || (member.Away == 0 && member.Is(visit.Guest))) Remove(member);
        else if (member.Away == 0 && (member.Program == visit.Guest.Program || IsLost(member)))
        {
            Drop(member);
            member.HasLeft = true;
        }
        return true;
    });

    public Task<RoomAnswer<bool>> Leave(Visit visit, LeaveRoom leave) => Ask(() =>
    {
        var member = room?.Find(visit.Who);
        if (member?.Is(visit.Guest) == false) return false;
        if (member != null)
        {
            if (leave.ComesBack) Drop(member);
            else Remove(member);
            member.HasLeft = true;
        }
        // A player who asks again has left already, and the others still wait for them.
        bool isExpected = room?.Members.Count > 0 && room.Search?.Drawn.Any(drawn => drawn.Player == visit.Who) == true;
        if (leave.GoesHome && (isExpected || member != null)) room!.Stop(visit.Who);
        return isExpected;
    });

    /// <summary>Returns whether the leader of a room that players have opened has blocked the player.</summary>
    async Task<bool> IsUnwanted(string who) => room is { Search: null, Host: var leader } && leader != who && await blocks.HasBlocked(leader, who);

    public Task<RoomAnswer<bool>> Write(Visit visit, RoomWrite[] writes) => Ask(async () =>
    {
        var member = Own(visit);
        bool isSilenced = Array.Exists(writes, RoomRights.Speaks) && await IsUnwanted(visit.Who);
        foreach (var one in writes)
        {
            if (one.Number <= member.Asked) continue;
            room!.Write(member, one, store.Now, isSilenced);
            member.Asked = one.Number;
        }
        return true;
    });

    public Task<RoomAnswer<RoomState?>> Hear(Visit visit, long after) => Ask(() =>
    {
        var member = Own(visit);
        return room!.Number > after ? room.For(member) : null;
    });

    public Task<RoomAnswer<Gathering?>> Gather() => Ask(() =>
    {
        if (room?.Properties.Get(InRoom.HasBegun) != true) return null;
        return new Gathering(Key, room.Id, room.Properties.Copy(), room.Search?.Drawn
            ?? [.. room.Members.OrderBy(m => m.Number != room.Master).Select(static m => new Gathered(m.User, m.Properties.Copy(), HasFriends: false))],
            IsSearched: room.Search != null);
    });

    public Task<RoomAnswer<string[]?>> LineUp(string who, MatchModeType mode) => Ask(() =>
        MatchMode.Of(mode).HasTeamRoom && room?.Properties.Get(InRoom.Kind) == InRoom.OfFriends && room.Properties.Get(InRoom.Mode) == mode
            && room.Properties.Get(InRoom.IsSearching) && room.Properties.Get(InRoom.LineUp) is var all && all.Contains(who) ? all : null);

    public Task SearchIn(string where) => Ask(() =>
    {
        if (room != null && room.SearchRoom != where) (room.SearchRoom, room.IsChanged) = (where, true);
        return true;
    });

    public Task Stop(string who) => Ask(() =>
    {
        room?.Stop(who);
        return true;
    });

    public Task Lose(Visit visit)
    {
        if (room?.Find(visit.Who) is { } member && member.Machine == visit.Machine) member.Lose(store.Now);
        return Task.CompletedTask;
    }

    /// <summary>Returns the caller as a member of the room.</summary>
    Member Own(Visit visit)
    {
        if (room?.Find(visit.Who) is not { HasLeft: false } member || !member.Is(visit.Guest))
            throw new CloudException(Refused.Gone, "this player isn't in the room any more");
        Heard(member);
        if (member.Machine != visit.Machine) (member.Machine, room.IsChanged) = (visit.Machine, true);
        return member;
    }

    /// <summary>Notes that the member is there, even if they counted as gone.</summary>
    Member Heard(Member member)
    {
        member.Hear(store.Now);
        if (member.Away != 0) room!.Come(member);
        return member;
    }

    /// <summary>The connection is lost, or the machine is gone that would have reported it.</summary>
    bool IsLost(Member member) => member.IsLost || !machines.CurrentSnapshot.Has(member.Machine);

    void Drop(Member member) => room!.Drop(member, store.Now);
    void Remove(Member member) => room!.Remove(member, store.Now);

    /// <summary>Does what is due each second.</summary>
    async Task Tidy()
    {
        bool looksAround = ++seconds % LooksAround == 0;
        var done = await Ask(() =>
        {
            if (room == null) return false;
            long now = store.Now;
            room.Tidy(now);
            foreach (string who in unwanted)
                if (!room.Properties.Get(InRoom.HasBegun) && room.Find(who) is { } member) Remove(member);
            unwanted = [];
            room.Search?.Step(room, now, about, quick);
            room.SendOut(now);
            if (played == room.Id) room.End(now);
            played = default;
            if (looksAround && looking.IsCompleted && room.Search == null)
            {
                if (room.Properties.Get(InRoom.HasBegun)) looking = LookForEnd(room.Id);
                else if (!room.IsOfFriends) looking = LookForUnwanted();
            }
            if (room.IsOver(now)) room.IsChanged = true;
            if (room.Present.Any() && now - stored > Heartbeat) room.IsChanged = room.IsSeenAnew = true;
            return true;
        });
        // What was refused is done the next time.
        if (done.Refused == null && (room is { IsSeenAnew: true } || room is { Search: not null } && looksAround)) await Show(room, isClosed: false);
        if (room == null) DeactivateOnIdle();
    }

    /// <summary>Finds members whom the leader has blocked. A room that is open to strangers has no other way to remove one.</summary>
    async Task LookForUnwanted()
    {
        var found = new List<string>();
        try
        {
            foreach (var member in room!.Members.ToArray())
                if (await IsUnwanted(member.User)) found.Add(member.User);
            unwanted = [.. found];
        }
        catch (DbException) { }                                 // it is asked again soon
    }

    async Task LookForEnd(Guid begun)
    {
        try
        {
            if (await store.IsOver(Key, begun)) played = begun;
        }
        catch (DbException) { }                                 // it is asked again soon
    }

    static CloudException Refuse(JoinFailure why, string message) => new((int)why, message);
}
