using System.Text.Json;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>A room as the directory knows it.</summary>
/// <param name="Sign">what strangers call it: not the name, if that is its key</param>
/// <param name="Number">the room's own; an older one is ignored</param>
/// <param name="Search">null unless a match is searched there</param>
/// <param name="House">the address of its first member</param>
/// <param name="Drawn">null until the match of a search has begun</param>
[GenerateSerializer, Immutable]
sealed record Sight(string Name, string Sign, long Number, bool IsClosed, bool IsVisible, OpenSearch? Search,
    int MaxPlayers, Properties Listed, string House, RoomSeat[] Seats, Draw? Drawn = null)
{
    public bool IsLocked => Sign != Name;

    /// <summary>Its match hasn't begun, and it has a free seat.</summary>
    public bool Waits => !Listed.Get(InRoom.HasBegun) && Seats.Length < MaxPlayers;

    public RoomSeat? Of(string user) => Array.Find(Seats, s => s.User == user);
}

/// <param name="House">see <see cref="Searcher"/></param>
[GenerateSerializer, Immutable]
sealed record RoomSeat(string User, Guid Program, int Run, long Asked, bool IsAway, string House = "");

/// <summary>The players of a match that was found, and when it began.</summary>
[GenerateSerializer, Immutable]
sealed record Draw(string[] Players, long At);

/// <summary>The room to which a player goes.</summary>
/// <param name="Left">other rooms in which the player has a seat, the oldest first</param>
/// <param name="New">how the first player opens the room, if it isn't there</param>
/// <param name="IsThere">as far as the directory knows</param>
/// <param name="As">null unless the player looks for a match</param>
[GenerateSerializer, Immutable]
sealed record Way(string Room, string[] Left, NewRoom? New, bool IsThere, Searcher? As = null);

/// <param name="First">the player who opens it, if they look for a match</param>
[GenerateSerializer, Immutable]
sealed record NewRoom(RoomOptions Options, Searcher? First)
{
    public static NewRoom By(SeekRoom seek, Searcher? who) => new(who == null ? seek.Options! : new(MatchMode.Of(who.Mode).Seats)
    {
        IsVisible = !who.MeetsNobody, PlayerTtl = Matchmaker.FriendsWait,
        Properties = new() { { InRoom.Mode, who.Mode }, { InRoom.Level, who.Level }, { InRoom.HasBegun, false }, { InRoom.IsApart, who.IsApart } }
    }, who);
}

/// <summary>What the directory tells a room in return.</summary>
/// <param name="About">how many players search for the same mode</param>
/// <param name="IsHalf">an older room has seats for all members of this one, and neither begins before it is full</param>
[GenerateSerializer, Immutable]
readonly record struct Surroundings(int About, bool IsHalf);

/// <param name="Number">the list's own; it changes with the list</param>
[GenerateSerializer, Immutable]
sealed record RoomListing(LobbyStatistics[] Lobbies, long Number, RoomEntry[] Rooms);

/// <summary>Knows all rooms of the players with the same rules. The fingerprint of the rules is its key.</summary>
interface IRoomDirectory : IGrainWithStringKey
{
    /// <param name="searcher">null unless the player looks for a match</param>
    /// <param name="refused">rooms that haven't let the player in</param>
    Task<Way> Seek(string who, [Immutable] SeekRoom seek, Searcher? searcher, [Immutable] string[] refused);

    /// <summary>Returns the room whose match has just begun with this player: others may still wait for them. Null: there is none.</summary>
    Task<string?> DrawnIn(string who);

    /// <summary>Returns whether the player has a seat in a room.</summary>
    Task<bool> HasSeat(string who, string room);

    Task<Surroundings> See(Sight room);

    Task<RoomListing> Look();

    /// <summary>Returns the rooms in which players are; "" for none, and for one that only its members know.</summary>
    Task<string[]> Find(string who, [Immutable] string[] players);
}

/// <summary>Handles one request after the other: of two players who search at once, the second finds the room to which the first is on the way.</summary>
sealed class RoomDirectory(RoomStore store) : Grain, IRoomDirectory
{
    const int Most = 200;

    static readonly TimeSpan pause = TimeSpan.FromSeconds(1);

    /// <summary>Milliseconds after which a player who is on the way to a room counts as lost, and after which a silent room is forgotten.</summary>
    const long OnHisWay = 5000, Silence = 3 * RoomHost.Heartbeat;

    /// <summary>Maximum milliseconds from the beginning of a match to the end of its ready check.</summary>
    const long ReadyCheck = 45_000;

    /// <param name="age">older rooms are filled first</param>
    sealed class Room(long age, Sight sight) : IComparable<Room>
    {
        public Sight Sight { get; set; } = sight;
        public NewRoom? New { get; init; }
        public long Heard { get; set; }

        /// <summary>Players who are on the way there.</summary>
        public List<Walk> Coming { get; } = [];

        public bool IsThere => Sight.Number > 0;

        public int Free => Sight.MaxPlayers - Players.Count();

        /// <summary>A player who looks for a room may find a seat there.</summary>
        public bool IsOpen => Sight is { IsClosed: false, IsVisible: true, IsLocked: false } && Free > 0
            && (Coming.Count > 0 || Array.Exists(Sight.Seats, s => !s.IsAway));

        /// <summary>Returns whether a player fits in together with friends. Some of them may have their seats already.</summary>
        public bool HasSeats(string user, string[] friends) =>
            Players.Select(static one => one.Who).Union([user, .. friends]).Count() <= Sight.MaxPlayers;

        /// <summary>In ranked matches, all players from one address play on one side.</summary>
        public bool HasSides(IEnumerable<string> newcomers) => Sides.Fit([.. newcomers, .. Players.Select(static one => one.House)]);

        /// <summary>Those who have a seat, and those who are on their way to one.</summary>
        IEnumerable<(string Who, string House)> Players => Sight.Seats.Select(static s => (s.User, s.House))
            .Concat(Coming.SelectMany(static w => w.All.Select(who => (who, w.House)))).DistinctBy(static one => one.Item1);

        public int CompareTo(Room? other) => age.CompareTo(other!.Age);
        long Age => age;
    }

    /// <param name="All">the player, and the friends who follow</param>
    /// <param name="House">see <see cref="Searcher"/></param>
    sealed record Walk(Room To, string[] All, string House, Guid Program, int Run, long Asked, long Until);

    readonly Dictionary<string, Room> rooms = [];
    readonly SortedSet<Room> open = [];
    readonly Dictionary<string, List<Room>> seats = [];
    readonly Dictionary<string, Walk> walks = [];
    readonly Dictionary<string, (string Room, long At)> drawn = [];
    readonly HeadCount heads = new();
    RoomListing view = new([], 0, []);
    bool isSeenAnew = true;
    long opened;

    string Rules => this.GetPrimaryKeyString();

    public override async Task OnActivateAsync(CancellationToken end)
    {
        foreach (var stored in await store.LoadAll(HeldRoom.KeyOf(Rules, "")))
            if (store.Now - stored.Changed < Silence) Take(JsonSerializer.Deserialize<HeldRoom>(stored.Data!, CloudJson.Options)!.See());
        this.RegisterGrainTimer(Forget, new() { DueTime = pause, Period = pause });
    }

    public Task<Surroundings> See(Sight room)
    {
        Take(room);
        bool isHalf = room is { Search.WaitsForAll: true, Seats.Length: > 0 } && rooms.TryGetValue(room.Name, out var own)
            && open.TakeWhile(other => other.CompareTo(own) < 0).Any(other => other.Sight.Search?.Mode == room.Search.Mode
                && other.Free >= room.Seats.Length && other.HasSides(room.Seats.Select(static seat => seat.House)));
        return Task.FromResult(new Surroundings(room.Search is { } search ? heads.In(search.Pool) : 0, isHalf));
    }

    void Take(Sight sight)
    {
        var room = rooms.GetValueOrDefault(sight.Name);
        if (room != null && sight.Number < room.Sight.Number) return;
        isSeenAnew = true;
        if (sight.Drawn is { Players.Length: > 1 } now && room?.Sight.Drawn == null)
            foreach (string who in now.Players) drawn[who] = (sight.Name, now.At);
        if (room != null) heads.Count(room.Sight, isNow: false);
        foreach (var seat in room?.Sight.Seats ?? [])
            if (seats.TryGetValue(seat.User, out var own) && own.Remove(room!) && own.Count == 0) seats.Remove(seat.User);
        if (sight.IsClosed)
        {
            if (!rooms.Remove(sight.Name)) return;
            room!.Sight = sight;                    // a player may still be on the way there
            Sort(room);
            return;
        }
        if (room == null) rooms[sight.Name] = room = new(++opened, sight);
        (room.Sight, room.Heard) = (sight, store.Now);
        heads.Count(sight, isNow: true);
        foreach (var seat in sight.Seats)
        {
            if (walks.TryGetValue(seat.User, out var walk) && walk.To == room) End(seat.User, walk);
            if (!seats.TryGetValue(seat.User, out var own)) seats[seat.User] = own = [];
            own.Add(room);
        }
        Sort(room);
    }

    void Sort(Room room)
    {
        if (room.IsOpen) open.Add(room);
        else open.Remove(room);
    }

    void End(string who, Walk walk)
    {
        walks.Remove(who);
        walk.To.Coming.Remove(walk);
        Sort(walk.To);
        if (!walk.To.IsThere && walk.To.Coming.Count == 0) rooms.Remove(walk.To.Sight.Name);
    }

    Task Forget()
    {
        long now = store.Now;
        foreach (var (who, walk) in walks.ToArray())
            if (now > walk.Until) End(who, walk);
        foreach (var (who, (_, at)) in drawn)
            if (now - at > ReadyCheck) drawn.Remove(who);
        foreach (var room in rooms.Values.ToArray())
            if (room.IsThere && now - room.Heard > Silence) Take(room.Sight with { IsClosed = true });
        return Task.CompletedTask;
    }

    public Task<string?> DrawnIn(string who) => Task.FromResult(drawn.TryGetValue(who, out var last) ? last.Room : null);

    public Task<bool> HasSeat(string who, string room) => Task.FromResult(seats.GetValueOrDefault(who)?.Exists(own => own.Sight.Name == room) == true);

    public Task<Way> Seek(string who, SeekRoom seek, Searcher? searcher, string[] refused)
    {
        // Among few players nobody is kept apart: nobody would be left to play with.
        if (searcher is { IsApart: true } && heads.In(new(searcher.Mode, IsApart: false)) <= OpenSearch.FewPlayers)
            searcher = searcher with { IsApart = false };
        var own = seats.GetValueOrDefault(who) ?? [];
        var room = AskedBefore(who, seek, own, refused);
        if (room == null && (searcher != null || seek is { Search: not null, How: Seeking.JoinRandomOrCreate }))
        {
            string[] friends = searcher?.Friends ?? [];
            room = Choose(who, seek, searcher, friends, refused);
            Send(who, seek, room ??= Plan(seek, searcher), friends, searcher?.House ?? "");
        }
        if (room == null && seek.Name == null) Send(who, seek, room = Plan(seek, null), []);
        string name = room?.Sight.Name ?? seek.Name!;
        var made = room?.New ?? (searcher != null || seek.Options != null ? NewRoom.By(seek, searcher) : null);           // in case it has just been closed
        return Task.FromResult(new Way(name, [.. own.Select(r => r.Sight.Name).Where(other => other != name)], made,
            IsThere: rooms.GetValueOrDefault(name) is { IsThere: true }, searcher));
    }

    /// <summary>Returns the room to which the same request has led before.</summary>
    Room? AskedBefore(string who, SeekRoom seek, List<Room> own, string[] refused)
    {
        var (program, run) = (seek.Guest.Program, seek.Guest.Run);
        if (own.Find(r => r.Sight.Of(who) is { IsAway: false } seat && seat.Program == program && seat.Run == run && seat.Asked >= seek.Number) is { } there)
            return there;
        if (!walks.TryGetValue(who, out var walk)) return null;
        if (walk.Program == program && walk.Run == run && walk.Asked == seek.Number && !refused.Contains(walk.To.Sight.Name)) return walk.To;
        End(who, walk);
        return null;
    }

    void Send(string who, SeekRoom seek, Room to, string[] friends, string house = "")
    {
        var walk = new Walk(to, [who, .. friends], house, seek.Guest.Program, seek.Guest.Run, seek.Number, store.Now + OnHisWay);
        to.Coming.Add(walks[who] = walk);
        Sort(to);
    }

    /// <summary>Plans a room that the player opens. Others who search find it at once, and may be there first.</summary>
    Room Plan(SeekRoom seek, Searcher? searcher)
    {
        var made = NewRoom.By(seek, searcher);
        var (name, options) = (Guid.NewGuid().ToString(), made.Options);
        bool isForOthers = options.IsVisible && seek.How is Seeking.JoinRandomOrCreate or Seeking.Match;
        var sight = new Sight(name, name, Number: 0, IsClosed: false, isForOthers, searcher == null ? null : OpenSearch.By(searcher),
            options.MaxPlayers, options.Listed(options.Properties), House: "", []);
        return rooms[name] = new(++opened, sight) { New = made };
    }

    Room? Choose(string who, SeekRoom seek, Searcher? searcher, string[] friends, string[] refused)
    {
        if (seats.GetValueOrDefault(who)?.Find(HasFound) is { } found) return found;
        // Friends ask alike, and the first one to arrive gets seats for all.
        foreach (string friend in friends)
            if (walks.TryGetValue(friend, out var walk) && walk.All.Contains(who) && !refused.Contains(walk.To.Sight.Name)) return walk.To;
        if (searcher is { MeetsNobody: true }) return null;                   // the player opens a room of their own
        var free = open.Where(r => r.HasSeats(who, friends) && r.Sight.Of(who) == null && !refused.Contains(r.Sight.Name));
        if (searcher == null)
            return free.FirstOrDefault(r => r.Sight.Search == null && seek.Search!.Fits(r.Sight));
        (Room? Room, int? Suits) best = default;
        int about = heads.In(searcher.Pool);
        foreach (var room in free)
        {
            if (room.Sight.Search?.Suits(searcher, about) is not { } suits || suits >= best.Suits) continue;
            if (searcher.House != "" && !room.HasSides(Enumerable.Repeat(searcher.House, 1 + friends.Length))) continue;
            best = (room, suits);
            if (suits == 0) break;
        }
        return best.Room;

        // The player has a seat there, and the client doesn't know it: its connection broke before the answer, or a friend was first.
        bool HasFound(Room r) => r.Sight.Of(who) is { } seat && !refused.Contains(r.Sight.Name)
            && (seat.Program == seek.Guest.Program && seat.Run < seek.Guest.Run || seat.IsAway && Array.Exists(friends, friend => r.Sight.Of(friend) != null))
            && (searcher == null ? r.Sight.Search == null && !seat.IsAway && seek.Search!.Fits(r.Sight)
                : r.Sight is { Drawn: null, Search: { } search } && search.Mode == searcher.Mode);
    }

    public Task<RoomListing> Look()
    {
        if (!isSeenAnew) return Task.FromResult(view);
        isSeenAnew = false;
        var all = rooms.Values.Select(r => r.Sight).Where(r => r.Number > 0).ToArray();
        // Only rooms with members are listed: first those that can be entered, and of each address one after the other, so that nobody fills the list.
        RoomEntry[] list = [.. all.Where(static r => r is { IsVisible: true, Search: null } && r.Seats.Any(static seat => !seat.IsAway))
            .GroupBy(static r => r.House).SelectMany(static house => house.Select(static (room, i) => (Room: room, OfHouse: i)))
            .OrderBy(static r => !r.Room.Waits).ThenBy(static r => r.OfHouse).Select(static r => r.Room).Take(Most)
            .Select(r => new RoomEntry(r.Sign, r.Seats.Length, r.MaxPlayers, false, r.Listed))];
        bool isSame = view.Rooms.Length == list.Length && list.Zip(view.Rooms).All(both => both.First.IsSame(both.Second));
        return Task.FromResult(view =
            new([new("", heads.All, all.Length)], isSame ? view.Number : Math.Max(view.Number + 1, store.Now), list));
    }

    public Task<string[]> Find(string who, string[] players) =>
        Task.FromResult(Array.ConvertAll(players, player =>
            seats.GetValueOrDefault(player)?.Find(r => !r.Sight.Of(player)!.IsAway)?.Sight is { } room && Knows(who, room) ? room.Name : ""));

    /// <summary>Returns whether a player may know the room. Only the players of its match may know a search: friends look there for each other.</summary>
    static bool Knows(string who, Sight room) =>
        room.Of(who) != null || room.Drawn?.Players.Contains(who) == true || room is { IsLocked: false, IsVisible: true, Search: null };
}
