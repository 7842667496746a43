using System.Text.Json;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>A room as the directory knows it.</summary>
/// <param name="PublicName">what strangers call it: not the name, if that is its key</param>
/// <param name="StateNumber">the room's own; an older one is ignored</param>
/// <param name="Search">null unless a match is searched there</param>
/// <param name="IpAddress">the address of its first member</param>
/// <param name="DrawnMatch">null until the match of a search has begun</param>
[GenerateSerializer, Immutable]
sealed record RoomSummary(string Name, string PublicName, long StateNumber, bool IsClosed, bool IsVisible, SearchSummary? Search,
    int MaxPlayers, Properties Listed, string IpAddress, RoomSeat[] Seats, DrawnMatch? DrawnMatch = null)
{
    public bool IsLocked => PublicName != Name;

    /// <summary>Its match hasn't begun, and it has a free seat.</summary>
    public bool HasFreeSeat => !Listed.Get(RoomProperties.HasStarted) && Seats.Length < MaxPlayers;

    public RoomSeat? FindSeat(string user) => Array.Find(Seats, s => s.User == user);
}

/// <param name="IpAddress">see <see cref="Searcher"/></param>
[GenerateSerializer, Immutable]
sealed record RoomSeat(string User, Guid Program, int Run, long LastRequest, bool IsAway, string IpAddress = "");

/// <summary>The players of a match that was found, and when it began.</summary>
[GenerateSerializer, Immutable]
sealed record DrawnMatch(string[] Players, long Time);

/// <summary>The room to which a player goes.</summary>
/// <param name="OtherRooms">other rooms in which the player has a seat, the oldest first</param>
/// <param name="Creation">how the first player opens the room, if it isn't there</param>
/// <param name="IsThere">as far as the directory knows</param>
/// <param name="Searcher">null unless the player looks for a match</param>
[GenerateSerializer, Immutable]
sealed record RoomRoute(string Room, string[] OtherRooms, RoomCreation? Creation, bool IsThere, Searcher? Searcher = null);

/// <param name="FirstSearcher">the player who opens it, if they look for a match</param>
[GenerateSerializer, Immutable]
sealed record RoomCreation(RoomOptions Options, Searcher? FirstSearcher)
{
    public static RoomCreation From(SeekRoom seek, Searcher? who) => new(who == null ? seek.Options! : new(MatchMode.Of(who.Mode).Seats)
    {
        IsVisible = !who.PlaysBotsOnly, PlayerTtl = Matchmaker.FriendsTimeout,
        Properties = new() { { RoomProperties.Mode, who.Mode }, { RoomProperties.ExperienceLevel, who.Level }, { RoomProperties.HasStarted, false },
            { RoomProperties.IsLowPriority, who.IsLowPriority } }
    }, who);
}

/// <summary>What the directory tells a room in return.</summary>
/// <param name="SearcherCount">how many players search for the same mode</param>
/// <param name="HasOlderRoom">an older room has seats for all members of this one, and neither begins before it is full</param>
[GenerateSerializer, Immutable]
readonly record struct SearchContext(int SearcherCount, bool HasOlderRoom);

/// <param name="Number">the list's own; it changes with the list</param>
[GenerateSerializer, Immutable]
sealed record RoomListing(LobbyStatistics[] Lobbies, long Number, RoomEntry[] Rooms);

/// <summary>Knows all rooms of the players with the same rules. The fingerprint of the rules is its key.</summary>
interface IRoomDirectory : IGrainWithStringKey
{
    /// <param name="searcher">null unless the player looks for a match</param>
    /// <param name="refused">rooms that haven't let the player in</param>
    Task<RoomRoute> FindRoom(string accountId, [Immutable] SeekRoom seek, Searcher? searcher, [Immutable] string[] refused);

    /// <summary>Returns the room whose match has just begun with this player: others may still wait for them. Null: there is none.</summary>
    Task<string?> FindDrawnMatch(string accountId);

    /// <summary>Returns whether the player has a seat in a room.</summary>
    Task<bool> HasSeat(string accountId, string room);

    Task<SearchContext> UpdateRoom(RoomSummary room);

    Task<RoomListing> GetListing();

    /// <summary>Returns the rooms in which players are; "" for none, and for one that only its members know.</summary>
    Task<string[]> FindPlayers(string accountId, [Immutable] string[] players);
}

/// <summary>Handles one request after the other: of two players who search at once, the second finds the room to which the first is on the way.</summary>
sealed class RoomDirectory(RoomStore store) : Grain, IRoomDirectory
{
    const int MaxListed = 200;

    static readonly TimeSpan pause = TimeSpan.FromSeconds(1);

    /// <summary>Milliseconds after which a player who is on the way to a room counts as lost, and after which a silent room is forgotten.</summary>
    const long JoinTimeout = 5000, RoomTimeout = 3 * RoomHost.Heartbeat;

    /// <summary>Maximum milliseconds from the beginning of a match to the end of its ready check.</summary>
    const long ReadyCheck = 45_000;

    /// <param name="age">older rooms are filled first</param>
    sealed class Room(long age, RoomSummary summary) : IComparable<Room>
    {
        public RoomSummary Summary { get; set; } = summary;
        public RoomCreation? Creation { get; init; }
        public long LastContact { get; set; }

        /// <summary>Players who are on the way there.</summary>
        public List<PendingJoin> PendingJoins { get; } = [];

        public bool IsThere => Summary.StateNumber > 0;

        public int FreeSeats => Summary.MaxPlayers - Players.Count();

        /// <summary>A player who looks for a room may find a seat there.</summary>
        public bool IsOpen => Summary is { IsClosed: false, IsVisible: true, IsLocked: false } && FreeSeats > 0
            && (PendingJoins.Count > 0 || Array.Exists(Summary.Seats, s => !s.IsAway));

        /// <summary>Returns whether a player fits in together with friends. Some of them may have their seats already.</summary>
        public bool HasSeats(string user, string[] friends) =>
            Players.Select(static one => one.Who).Union([user, .. friends]).Count() <= Summary.MaxPlayers;

        /// <summary>In ranked matches, all players from one address play on one side.</summary>
        public bool FitsOnSides(IEnumerable<string> newcomers) => SidePlanner.FitInMatch([.. newcomers, .. Players.Select(static one => one.House)]);

        /// <summary>Those who have a seat, and those who are on their way to one.</summary>
        IEnumerable<(string Who, string House)> Players => Summary.Seats.Select(static s => (s.User, s.IpAddress))
            .Concat(PendingJoins.SelectMany(static w => w.Players.Select(accountId => (accountId, w.IpAddress)))).DistinctBy(static one => one.Item1);

        public int CompareTo(Room? other) => age.CompareTo(other!.Age);
        long Age => age;
    }

    /// <param name="Players">the player, and the friends who follow</param>
    /// <param name="IpAddress">see <see cref="Searcher"/></param>
    sealed record PendingJoin(Room Room, string[] Players, string IpAddress, Guid Program, int Run, long LastRequest, long Deadline);

    readonly Dictionary<string, Room> rooms = [];
    readonly SortedSet<Room> open = [];
    readonly Dictionary<string, List<Room>> seats = [];
    readonly Dictionary<string, PendingJoin> pendingJoins = [];
    readonly Dictionary<string, (string Room, long At)> drawn = [];
    readonly SearcherCounter searcherCounter = new();
    RoomListing listing = new([], 0, []);
    bool isListingOutdated = true;
    long roomCount;

    string Rules => this.GetPrimaryKeyString();

    public override async Task OnActivateAsync(CancellationToken end)
    {
        foreach (var stored in await store.LoadAll(ServerRoom.KeyOf(Rules, "")))
            if (store.Now - stored.Changed < RoomTimeout) Apply(JsonSerializer.Deserialize<ServerRoom>(stored.Data!, CloudJson.Options)!.CreateSummary());
        this.RegisterGrainTimer(RemoveExpired, new() { DueTime = pause, Period = pause });
    }

    public Task<SearchContext> UpdateRoom(RoomSummary room)
    {
        Apply(room);
        bool isHalf = room is { Search.NeedsFullRoom: true, Seats.Length: > 0 } && rooms.TryGetValue(room.Name, out var own)
            && open.TakeWhile(other => other.CompareTo(own) < 0).Any(other => other.Summary.Search?.Mode == room.Search.Mode
                && other.FreeSeats >= room.Seats.Length && other.FitsOnSides(room.Seats.Select(static seat => seat.IpAddress)));
        return Task.FromResult(new SearchContext(room.Search is { } search ? searcherCounter.CountSearching(search.Pool) : 0, isHalf));
    }

    void Apply(RoomSummary summary)
    {
        var room = rooms.GetValueOrDefault(summary.Name);
        if (room != null && summary.StateNumber < room.Summary.StateNumber) return;
        isListingOutdated = true;
        if (summary.DrawnMatch is { Players.Length: > 1 } now && room?.Summary.DrawnMatch == null)
            foreach (string accountId in now.Players) drawn[accountId] = (summary.Name, now.Time);
        if (room != null) searcherCounter.Count(room.Summary, isNow: false);
        foreach (var seat in room?.Summary.Seats ?? [])
            if (seats.TryGetValue(seat.User, out var own) && own.Remove(room!) && own.Count == 0) seats.Remove(seat.User);
        if (summary.IsClosed)
        {
            if (!rooms.Remove(summary.Name)) return;
            room!.Summary = summary;                    // a player may still be on the way there
            UpdateOpenRooms(room);
            return;
        }
        if (room == null) rooms[summary.Name] = room = new(++roomCount, summary);
        (room.Summary, room.LastContact) = (summary, store.Now);
        searcherCounter.Count(summary, isNow: true);
        foreach (var seat in summary.Seats)
        {
            if (pendingJoins.TryGetValue(seat.User, out var walk) && walk.Room == room) EndJoin(seat.User, walk);
            if (!seats.TryGetValue(seat.User, out var own)) seats[seat.User] = own = [];
            own.Add(room);
        }
        UpdateOpenRooms(room);
    }

    void UpdateOpenRooms(Room room)
    {
        if (room.IsOpen) open.Add(room);
        else open.Remove(room);
    }

    void EndJoin(string accountId, PendingJoin walk)
    {
        pendingJoins.Remove(accountId);
        walk.Room.PendingJoins.Remove(walk);
        UpdateOpenRooms(walk.Room);
        if (!walk.Room.IsThere && walk.Room.PendingJoins.Count == 0) rooms.Remove(walk.Room.Summary.Name);
    }

    Task RemoveExpired()
    {
        long now = store.Now;
        foreach (var (accountId, walk) in pendingJoins.ToArray())
            if (now > walk.Deadline) EndJoin(accountId, walk);
        foreach (var (accountId, (_, at)) in drawn)
            if (now - at > ReadyCheck) drawn.Remove(accountId);
        foreach (var room in rooms.Values.ToArray())
            if (room.IsThere && now - room.LastContact > RoomTimeout) Apply(room.Summary with { IsClosed = true });
        return Task.CompletedTask;
    }

    public Task<string?> FindDrawnMatch(string accountId) => Task.FromResult(drawn.TryGetValue(accountId, out var last) ? last.Room : null);

    public Task<bool> HasSeat(string accountId, string room) =>
        Task.FromResult(seats.GetValueOrDefault(accountId)?.Exists(own => own.Summary.Name == room) == true);

    public Task<RoomRoute> FindRoom(string accountId, SeekRoom seek, Searcher? searcher, string[] refused)
    {
        // Among few players nobody is kept apart: nobody would be left to play with.
        if (searcher is { IsLowPriority: true } && searcherCounter.CountSearching(new(searcher.Mode, IsLowPriority: false)) <= SearchSummary.SmallCrowd)
            searcher = searcher with { IsLowPriority = false };
        var own = seats.GetValueOrDefault(accountId) ?? [];
        var room = FindEarlierResult(accountId, seek, own, refused);
        if (room == null && (searcher != null || seek is { Search: not null, How: JoinMethod.JoinRandomOrCreate }))
        {
            string[] friends = searcher?.Friends ?? [];
            room = ChooseRoom(accountId, seek, searcher, friends, refused);
            AddPendingJoin(accountId, seek, room ??= PlanRoom(seek, searcher), friends, searcher?.IpAddress ?? "");
        }
        if (room == null && seek.Name == null) AddPendingJoin(accountId, seek, room = PlanRoom(seek, null), []);
        string name = room?.Summary.Name ?? seek.Name!;
        var made = room?.Creation ?? (searcher != null || seek.Options != null
            ? RoomCreation.From(seek, searcher) : null);           // in case it has just been closed
        return Task.FromResult(new RoomRoute(name, [.. own.Select(r => r.Summary.Name).Where(other => other != name)], made,
            IsThere: rooms.GetValueOrDefault(name) is { IsThere: true }, searcher));
    }

    /// <summary>Returns the room to which the same request has led before.</summary>
    Room? FindEarlierResult(string accountId, SeekRoom seek, List<Room> own, string[] refused)
    {
        var (program, run) = (seek.Guest.Program, seek.Guest.Run);
        if (own.Find(r => r.Summary.FindSeat(accountId) is { IsAway: false } seat && seat.Program == program && seat.Run == run
            && seat.LastRequest >= seek.Number) is { } there)
            return there;
        if (!pendingJoins.TryGetValue(accountId, out var walk)) return null;
        if (walk.Program == program && walk.Run == run && walk.LastRequest == seek.Number && !refused.Contains(walk.Room.Summary.Name)) return walk.Room;
        EndJoin(accountId, walk);
        return null;
    }

    void AddPendingJoin(string accountId, SeekRoom seek, Room to, string[] friends, string ipAddress = "")
    {
        var walk = new PendingJoin(to, [accountId, .. friends], ipAddress, seek.Guest.Program, seek.Guest.Run, seek.Number, store.Now + JoinTimeout);
        to.PendingJoins.Add(pendingJoins[accountId] = walk);
        UpdateOpenRooms(to);
    }

    /// <summary>Plans a room that the player opens. Others who search find it at once, and may be there first.</summary>
    Room PlanRoom(SeekRoom seek, Searcher? searcher)
    {
        var made = RoomCreation.From(seek, searcher);
        var (name, options) = (Guid.NewGuid().ToString(), made.Options);
        bool isForOthers = options.IsVisible && seek.How is JoinMethod.JoinRandomOrCreate or JoinMethod.Match;
        var summary = new RoomSummary(name, name, StateNumber: 0, IsClosed: false, isForOthers, searcher == null ? null : SearchSummary.From(searcher),
            options.MaxPlayers, options.GetListedProperties(options.Properties), IpAddress: "", []);
        return rooms[name] = new(++roomCount, summary) { Creation = made };
    }

    Room? ChooseRoom(string accountId, SeekRoom seek, Searcher? searcher, string[] friends, string[] refused)
    {
        if (seats.GetValueOrDefault(accountId)?.Find(HasFound) is { } found) return found;
        // Friends ask alike, and the first one to arrive gets seats for all.
        foreach (string friend in friends)
            if (pendingJoins.TryGetValue(friend, out var walk) && walk.Players.Contains(accountId) && !refused.Contains(walk.Room.Summary.Name))
                return walk.Room;
        if (searcher is { PlaysBotsOnly: true }) return null;                   // the player opens a room of their own
        var free = open.Where(r => r.HasSeats(accountId, friends) && r.Summary.FindSeat(accountId) == null && !refused.Contains(r.Summary.Name));
        if (searcher == null)
            return free.FirstOrDefault(r => r.Summary.Search == null && seek.Search!.Matches(r.Summary));
        (Room? Room, int? Suits) best = default;
        int about = searcherCounter.CountSearching(searcher.Pool);
        foreach (var room in free)
        {
            if (room.Summary.Search?.GetMismatch(searcher, about) is not { } suits || suits >= best.Suits) continue;
            if (searcher.IpAddress != "" && !room.FitsOnSides(Enumerable.Repeat(searcher.IpAddress, 1 + friends.Length))) continue;
            best = (room, suits);
            if (suits == 0) break;
        }
        return best.Room;

        // The player has a seat there, and the client doesn't know it: its connection broke before the answer, or a friend was first.
        bool HasFound(Room r) => r.Summary.FindSeat(accountId) is { } seat && !refused.Contains(r.Summary.Name)
            && (seat.Program == seek.Guest.Program && seat.Run < seek.Guest.Run
                || seat.IsAway && Array.Exists(friends, friend => r.Summary.FindSeat(friend) != null))
            && (searcher == null ? r.Summary.Search == null && !seat.IsAway && seek.Search!.Matches(r.Summary)
                : r.Summary is { DrawnMatch: null, Search: { } search } && search.Mode == searcher.Mode);
    }

    public Task<RoomListing> GetListing()
    {
        if (!isListingOutdated) return Task.FromResult(listing);
        isListingOutdated = false;
        var all = rooms.Values.Select(r => r.Summary).Where(r => r.StateNumber > 0).ToArray();
        // Only rooms with members are listed: first those that can be entered, and of each address one after the other, so that nobody fills the list.
        RoomEntry[] list = [.. all.Where(static r => r is { IsVisible: true, Search: null } && r.Seats.Any(static seat => !seat.IsAway))
            .GroupBy(static r => r.IpAddress).SelectMany(static house => house.Select(static (room, i) => (Room: room, OfHouse: i)))
            .OrderBy(static r => !r.Room.HasFreeSeat).ThenBy(static r => r.OfHouse).Select(static r => r.Room).Take(MaxListed)
            .Select(r => new RoomEntry(r.PublicName, r.Seats.Length, r.MaxPlayers, false, r.Listed))];
        bool isSame = listing.Rooms.Length == list.Length && list.Zip(listing.Rooms).All(both => both.First.IsSame(both.Second));
        return Task.FromResult(listing =
            new([new("", searcherCounter.PlayerCount, all.Length)], isSame ? listing.Number : Math.Max(listing.Number + 1, store.Now), list));
    }

    public Task<string[]> FindPlayers(string accountId, string[] players) =>
        Task.FromResult(Array.ConvertAll(players, player =>
            seats.GetValueOrDefault(player)?.Find(r => !r.Summary.FindSeat(player)!.IsAway)?.Summary is { } room && MaySee(accountId, room) ? room.Name : ""));

    /// <summary>Returns whether a player may know the room. Only the players of its match may know a search: friends look there for each other.</summary>
    static bool MaySee(string accountId, RoomSummary room) =>
        room.FindSeat(accountId) != null || room.DrawnMatch?.Players.Contains(accountId) == true || room is { IsLocked: false, IsVisible: true, Search: null };
}
