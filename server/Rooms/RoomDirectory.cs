using System.Text.Json;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>A room as the directory knows it.</summary>
/// <param name="PublicName">the name that non-members see; a locked room's real name contains its access code</param>
/// <param name="StateNumber">the number of the room's last change; the directory ignores older states</param>
/// <param name="Search">null unless the room belongs to a match search</param>
/// <param name="IpAddress">the IP address of the first member who is present</param>
/// <param name="DrawnMatch">null until matchmaking has started the match</param>
/// <param name="Pool">
/// null unless the room's players search for a match, see <see cref="ServerRoom.SearchPool"/>
/// </param>
[GenerateSerializer, Immutable]
sealed record RoomSummary(string Name, string PublicName, long StateNumber, bool IsClosed, bool IsVisible,
    SearchSummary? Search, int MaxPlayers, Properties Listed, string IpAddress, RoomSeat[] Seats,
    DrawnMatch? DrawnMatch = null, SearchPool? Pool = null)
{
    public bool IsLocked => PublicName != Name;

    /// <summary>Whether the match hasn't begun and a seat is free.</summary>
    public bool HasFreeSeat => !Listed.Get(RoomProperties.HasStarted) && Seats.Length < MaxPlayers;

    public RoomSeat? FindSeat(string user) => Array.Find(Seats, s => s.User == user);
}

/// <param name="IpAddress">
/// the player's IP address; empty if many players may share it, and in search rooms of modes without ranks
/// </param>
/// <param name="SearchStart">
/// when the player's search in this team room began, in Unix milliseconds; zero if they don't search here
/// </param>
[GenerateSerializer, Immutable]
sealed record RoomSeat(string User, Guid Program, int Run, long LastRequest, bool IsAway, string IpAddress = "",
    long SearchStart = 0);

/// <summary>The players of a match that matchmaking has started.</summary>
/// <param name="Time">the start time in Unix milliseconds</param>
[GenerateSerializer, Immutable]
sealed record DrawnMatch(string[] Players, long Time);

/// <summary>The room that a player should enter.</summary>
/// <param name="OtherRooms">other rooms in which the player has a seat, the oldest first</param>
/// <param name="Creation">how to create the room if it doesn't exist; null if the player can't create it</param>
/// <param name="IsThere">whether the directory knows that the room exists</param>
[GenerateSerializer, Immutable]
sealed record RoomRoute(string Room, string[] OtherRooms, RoomOptions? Creation, bool IsThere);

/// <summary>The search room that a team should enter.</summary>
/// <param name="Team">the players; while few players search, none of them has low priority</param>
/// <param name="OtherSearches">
/// searches of the same players in other team rooms; the team must not enter before they have ended
/// </param>
[GenerateSerializer, Immutable]
sealed record SearchRoute(string Room, SearchingPlayer[] Team, OtherSearch[]? OtherSearches = null);

/// <param name="Start">see <see cref="RoomSeat"/></param>
[GenerateSerializer, Immutable]
sealed record OtherSearch(string TeamRoom, long Start);

/// <summary>The directory's response to a room's update.</summary>
/// <param name="SearcherCount">the number of players who search in the same pool</param>
/// <param name="HasOlderRoom">
/// whether an older room, which also lacks players, has seats for all members of this one
/// </param>
[GenerateSerializer, Immutable]
readonly record struct SearchContext(int SearcherCount, bool HasOlderRoom);

/// <summary>The list of rooms that players see.</summary>
/// <param name="Number">changes whenever the list does</param>
[GenerateSerializer, Immutable]
sealed record RoomListing(LobbyStatistics[] Lobbies, long Number, RoomEntry[] Rooms);

/// <summary>Finds rooms for players with the same rules. The grain's key is the fingerprint of these rules.</summary>
/// <remarks>
/// While servers are updated one after the other, calls only go to servers with this version or a higher one. It must
/// grow whenever a call changes, because older servers don't know the new call.
/// </remarks>
[Orleans.CodeGeneration.Version(2)]
interface IRoomDirectory : IGrainWithStringKey
{
    /// <param name="refusedRooms">rooms that have refused the player</param>
    Task<RoomRoute> FindRoom(string accountId, [Immutable] JoinRoom request, [Immutable] string[] refusedRooms);

    /// <summary>Returns the search room that suits a team best, or the name of a new one.</summary>
    /// <param name="refusedRooms">rooms that have refused the team</param>
    Task<SearchRoute> FindSearchRoom([Immutable] SearchingPlayer[] team, [Immutable] string[] refusedRooms);

    /// <summary>
    /// Returns the search room whose match has just started with one of these players, or null. The other players may
    /// be waiting there.
    /// </summary>
    Task<string?> FindDrawnMatch([Immutable] string[] players);

    /// <summary>Returns whether the player has a seat in a room.</summary>
    Task<bool> HasSeat(string accountId, string room);

    Task<SearchContext> UpdateRoom(RoomSummary room);

    Task<RoomListing> GetListing();
}

/// <summary>
/// The directory of rooms. It handles one request at a time. If two players search at the same moment, the second finds
/// the room that the first is about to create.
/// </summary>
sealed class RoomDirectory(RoomStore store) : Grain, IRoomDirectory
{
    const int MaxListed = 200;

    /// <summary>
    /// After this many rooms have refused a player or a team, they get a new room. Otherwise somebody could open many
    /// rooms that look open but refuse others, and nobody would find any other room.
    /// </summary>
    public const int MaxRefusals = 10;

    static readonly TimeSpan cleanupInterval = TimeSpan.FromSeconds(1);

    /// <summary>
    /// Milliseconds after which the directory forgets players who haven't arrived in their room, and rooms that send no
    /// updates.
    /// </summary>
    const long JoinTimeout = 5000, RoomTimeout = 3 * RoomHost.HeartbeatMilliseconds;

    /// <summary>Maximum milliseconds from the start of a match to the end of its ready check.</summary>
    const long MaxReadyCheckTime = 45_000;

    /// <param name="serialNumber">a serial number: rooms with a lower one are older, and are filled first</param>
    sealed class Room(long serialNumber, RoomSummary summary) : IComparable<Room>
    {
        public RoomSummary Summary { get; set; } = summary;
        public long LastContact { get; set; }

        /// <summary>Players who were sent to the room but haven't arrived yet.</summary>
        public List<PendingJoin> PendingJoins { get; } = [];

        /// <summary>Whether the room has been created. Until then it is only planned.</summary>
        public bool Exists => Summary.StateNumber > 0;

        public int FreeSeats => Summary.MaxPlayers - Players.Count();

        /// <summary>Whether players who search for a room can be sent to this one.</summary>
        public bool IsOpen => Summary is { IsClosed: false, IsVisible: true, IsLocked: false } && FreeSeats > 0
            && (PendingJoins.Count > 0 || Array.Exists(Summary.Seats, s => !s.IsAway));

        /// <summary>
        /// Returns whether two sides can be formed with the newcomers. In ranked matches, all players with the same IP
        /// address are on one side.
        /// </summary>
        /// <param name="newcomers">the IP addresses of the newcomers</param>
        public bool FitsOnSides(IEnumerable<string> newcomers) =>
            SidePlanner.FitInMatch([.. newcomers, .. Players.Select(static player => player.IpAddress)]);

        /// <summary>Players who have a seat, or are on their way to one.</summary>
        IEnumerable<(string User, string IpAddress)> Players => Summary.Seats.Select(static s => (s.User, s.IpAddress))
            .Concat(PendingJoins.SelectMany(static join => join.Players))
            .DistinctBy(static player => player.User);

        public int CompareTo(Room? other) => serialNumber.CompareTo(other!.SerialNumber);
        long SerialNumber => serialNumber;
    }

    /// <summary>A player, or a team of searching players, who was sent to a room but hasn't arrived yet.</summary>
    /// <param name="Key">the player's account ID, or the name of the team's room</param>
    /// <param name="Request">identifies the client's request; null for a team</param>
    sealed record PendingJoin(string Key, Room Room, (string User, string IpAddress)[] Players,
        (Guid Program, int Run, long Number)? Request, long Deadline);

    readonly Dictionary<string, Room> rooms = [];
    readonly SortedSet<Room> openRooms = [];

    /// <summary>The rooms in which each player has a seat, by account ID.</summary>
    readonly Dictionary<string, List<Room>> roomsByPlayer = [];
    readonly Dictionary<string, PendingJoin> pendingJoins = [];

    /// <summary>The search room and the start time of each player's latest match, by account ID.</summary>
    readonly Dictionary<string, (string Room, long StartTime)> drawnMatches = [];
    readonly SearcherCounter searcherCounter = new();
    RoomListing listing = new([], 0, []);
    bool isListingOutdated = true;
    long roomCount;

    string Rules => this.GetPrimaryKeyString();

    public override async Task OnActivateAsync(CancellationToken end)
    {
        foreach (var stored in await store.LoadAll(ServerRoom.GetKey(Rules, "")))
        {
            if (store.Now - stored.Changed >= RoomTimeout) continue;
            var room = JsonSerializer.Deserialize<ServerRoom>(stored.Data!, CloudJson.Options)!;
            ApplySummary(room.CreateSummary());
        }
        this.RegisterGrainTimer(RemoveExpired, new() { DueTime = cleanupInterval, Period = cleanupInterval });
    }

    public Task<SearchContext> UpdateRoom(RoomSummary room)
    {
        ApplySummary(room);
        bool hasOlderRoom = room is { Search.NeedsFullRoom: true, Seats.Length: > 0 }
            && rooms.TryGetValue(room.Name, out var currentRoom)
            && openRooms.TakeWhile(other => other.CompareTo(currentRoom) < 0).Any(HasSeatsForAll);
        int searcherCount = room.Search is { } search ? searcherCounter.CountSearching(search.Pool) : 0;
        return Task.FromResult(new SearchContext(searcherCount, hasOlderRoom));

        bool HasSeatsForAll(Room other) => other.Summary.Search?.Mode == room.Search!.Mode
            && other.FreeSeats >= room.Seats.Length
            && other.FitsOnSides(room.Seats.Select(static seat => seat.IpAddress));
    }

    void ApplySummary(RoomSummary summary)
    {
        var room = rooms.GetValueOrDefault(summary.Name);
        if (room != null && summary.StateNumber < room.Summary.StateNumber) return;
        isListingOutdated = true;
        // Nobody waits for a player who was drawn alone.
        if (summary.DrawnMatch is { Players.Length: > 1 } match && room?.Summary.DrawnMatch == null)
            foreach (string accountId in match.Players) drawnMatches[accountId] = (summary.Name, match.Time);
        // First remove what the room's last summary has added.
        if (room != null) searcherCounter.AddOrRemove(room.Summary, isAdded: false);
        foreach (var seat in room?.Summary.Seats ?? [])
        {
            if (!roomsByPlayer.TryGetValue(seat.User, out var userRooms)) continue;
            bool wasListed = userRooms.Remove(room!);
            if (wasListed && userRooms.Count == 0) roomsByPlayer.Remove(seat.User);
        }
        if (summary.IsClosed)
        {
            if (room == null) return;
            rooms.Remove(summary.Name);
            room.Summary = summary;                     // players may be about to enter it
            UpdateOpenRooms(room);
            return;
        }
        if (room == null)
        {
            roomCount++;
            room = new(roomCount, summary);
            rooms[summary.Name] = room;
        }
        room.Summary = summary;
        room.LastContact = store.Now;
        searcherCounter.AddOrRemove(summary, isAdded: true);
        foreach (var join in room.PendingJoins.FindAll(join => summary.FindSeat(join.Players[0].User) != null))
            RemovePendingJoin(join);
        // Players who search are in their team rooms, not in the search room.
        foreach (var seat in summary.Search == null ? summary.Seats : [])
        {
            if (!roomsByPlayer.TryGetValue(seat.User, out var userRooms))
            {
                userRooms = [];
                roomsByPlayer[seat.User] = userRooms;
            }
            userRooms.Add(room);
        }
        UpdateOpenRooms(room);
    }

    void UpdateOpenRooms(Room room)
    {
        if (room.IsOpen) openRooms.Add(room);
        else openRooms.Remove(room);
    }

    void RemovePendingJoin(PendingJoin join)
    {
        pendingJoins.Remove(join.Key);
        join.Room.PendingJoins.Remove(join);
        UpdateOpenRooms(join.Room);
        if (!join.Room.Exists && join.Room.PendingJoins.Count == 0) rooms.Remove(join.Room.Summary.Name);
    }

    /// <summary>Forgets rooms that send no updates, and players who haven't arrived. Called once a second.</summary>
    internal Task RemoveExpired()
    {
        long now = store.Now;
        foreach (var join in pendingJoins.Values.ToArray())
            if (now > join.Deadline) RemovePendingJoin(join);
        foreach (var (accountId, (_, startTime)) in drawnMatches)
            if (now - startTime > MaxReadyCheckTime) drawnMatches.Remove(accountId);
        foreach (var room in rooms.Values.ToArray())
            if (room.Exists && now - room.LastContact > RoomTimeout)
                ApplySummary(room.Summary with { IsClosed = true });
        return Task.CompletedTask;
    }

    public Task<string?> FindDrawnMatch(string[] players)
    {
        string? drawnPlayer = Array.Find(players, drawnMatches.ContainsKey);
        return Task.FromResult(drawnPlayer == null ? null : drawnMatches[drawnPlayer].Room);
    }

    public Task<bool> HasSeat(string accountId, string room) =>
        Task.FromResult(roomsByPlayer.GetValueOrDefault(accountId)?.Exists(r => r.Summary.Name == room) == true);

    public Task<RoomRoute> FindRoom(string accountId, JoinRoom request, string[] refusedRooms)
    {
        var userRooms = roomsByPlayer.GetValueOrDefault(accountId) ?? [];
        var room = FindEarlierResult(accountId, request, userRooms, refusedRooms);
        // The player no longer goes to the room that another request has found.
        if (room == null && pendingJoins.TryGetValue(accountId, out var lastJoin)) RemovePendingJoin(lastJoin);
        if (room == null && request.Name == null)
        {
            room = request.How == JoinMethod.JoinRandomOrCreate && refusedRooms.Length < MaxRefusals
                ? ChooseRoom(accountId, request, refusedRooms) : null;
            bool isForOthers = request.How == JoinMethod.JoinRandomOrCreate && request.Options!.IsVisible;
            room ??= PlanRoom(request.Options!, isForOthers);
            AddPendingJoin(accountId, room, [(accountId, "")], GetRequest(request));
        }
        string name = room?.Summary.Name ?? request.Name!;
        string[] otherRooms = [.. userRooms.Select(r => r.Summary.Name).Where(other => other != name)];
        bool exists = rooms.GetValueOrDefault(name) is { Exists: true };
        // If the room doesn't exist yet, or has just been closed, the player creates it with their own options, because
        // those of another player might come from a modified client.
        return Task.FromResult(new RoomRoute(name, otherRooms, request.Options, exists));
    }

    static (Guid, int, long) GetRequest(JoinRoom request) => (request.Guest.Program, request.Guest.Run, request.Number);

    /// <summary>
    /// Returns the room that this request has found before, or null. Clients repeat a request if its response was lost.
    /// </summary>
    Room? FindEarlierResult(string accountId, JoinRoom request, List<Room> userRooms, string[] refusedRooms)
    {
        var enteredRoom = userRooms.Find(r => r.Summary.FindSeat(accountId) is { IsAway: false } seat
            && seat.Program == request.Guest.Program && seat.Run == request.Guest.Run
            && seat.LastRequest >= request.Number);
        if (enteredRoom != null) return enteredRoom;
        bool isRepeated = pendingJoins.TryGetValue(accountId, out var join) && join.Request == GetRequest(request)
            && !refusedRooms.Contains(join.Room.Summary.Name);
        return isRepeated ? join!.Room : null;
    }

    void AddPendingJoin(string key, Room room, (string, string)[] players, (Guid, int, long)? request = null)
    {
        var join = new PendingJoin(key, room, players, request, store.Now + JoinTimeout);
        pendingJoins[key] = join;
        room.PendingJoins.Add(join);
        UpdateOpenRooms(room);
    }

    /// <summary>
    /// Plans a room that the caller will create. Other players can find it immediately, and may arrive first.
    /// </summary>
    Room PlanRoom(RoomOptions options, bool isForOthers, SearchSummary? search = null)
    {
        string name = Guid.NewGuid().ToString();
        var summary = new RoomSummary(name, name, StateNumber: 0, IsClosed: false, isForOthers, search,
            options.MaxPlayers, options.GetListedProperties(options.Properties), IpAddress: "", []);
        roomCount++;
        var room = new Room(roomCount, summary);
        rooms[name] = room;
        return room;
    }

    Room? ChooseRoom(string accountId, JoinRoom request, string[] refusedRooms)
    {
        // The player may have a seat that their client doesn't know about, because the response was lost.
        var ownRoom = roomsByPlayer.GetValueOrDefault(accountId)?.Find(r =>
            r.Summary.FindSeat(accountId) is { IsAway: false } seat && seat.Program == request.Guest.Program
                && seat.Run < request.Guest.Run && IsSuitable(r));
        return ownRoom ?? openRooms.FirstOrDefault(r => r.Summary.FindSeat(accountId) == null && IsSuitable(r));

        bool IsSuitable(Room r) =>
            r.Summary.Search == null && !refusedRooms.Contains(r.Summary.Name) && request.Search!.Matches(r.Summary);
    }

    public Task<SearchRoute> FindSearchRoom(SearchingPlayer[] team, string[] refusedRooms)
    {
        var leader = team[0].Searcher;
        // While few players search, low-priority players aren't kept apart, because they would find nobody to play
        // with.
        if (leader.IsLowPriority
            && searcherCounter.CountSearching(new(leader.Mode, IsLowPriority: false)) <= SearchSummary.SmallCrowd)
            team = Array.ConvertAll(team, static player =>
                player with { Searcher = player.Searcher with { IsLowPriority = false } });
        leader = team[0].Searcher;
        if (pendingJoins.TryGetValue(leader.TeamRoom, out var lastJoin)) RemovePendingJoin(lastJoin);
        var room = (refusedRooms.Length < MaxRefusals ? ChooseSearchRoom(team, refusedRooms) : null)
            ?? PlanRoom(new(MatchMode.Of(leader.Mode).Seats), !leader.PlaysBotsOnly, SearchSummary.From(leader));
        AddPendingJoin(leader.TeamRoom, room,
            Array.ConvertAll(team, static player => (player.AccountId, player.Searcher.IpAddress)));
        var otherSearches = team.SelectMany(player => FindSearches(player.AccountId)).Distinct()
            .Where(search => search.TeamRoom != leader.TeamRoom);
        return Task.FromResult(new SearchRoute(room.Summary.Name, team, [.. otherSearches]));
    }

    /// <summary>Returns the player's searches in all team rooms.</summary>
    IEnumerable<OtherSearch> FindSearches(string accountId) =>
        (roomsByPlayer.GetValueOrDefault(accountId) ?? [])
            .Select(room => new OtherSearch(room.Summary.Name, room.Summary.FindSeat(accountId)?.SearchStart ?? 0))
            .Where(static search => search.Start > 0);

    Room? ChooseSearchRoom(SearchingPlayer[] team, string[] refusedRooms)
    {
        var leader = team[0].Searcher;
        if (leader.PlaysBotsOnly) return null;                          // the team needs a room of its own
        Room? bestRoom = null;
        int lowestMismatch = int.MaxValue;
        int searcherCount = searcherCounter.CountSearching(leader.Pool);
        foreach (var room in openRooms)
        {
            if (room.FreeSeats < team.Length || refusedRooms.Contains(room.Summary.Name)) continue;
            if (room.Summary.Search?.GetMismatch(leader, searcherCount) is not { } mismatch) continue;
            if (mismatch >= lowestMismatch) continue;
            // Searchers only have IP addresses in ranked modes.
            bool fits = leader.IpAddress == ""
                || room.FitsOnSides(team.Select(static player => player.Searcher.IpAddress));
            if (!fits) continue;
            bestRoom = room;
            lowestMismatch = mismatch;
            if (mismatch == 0) break;
        }
        return bestRoom;
    }

    public Task<RoomListing> GetListing()
    {
        if (!isListingOutdated) return Task.FromResult(listing);
        isListingOutdated = false;
        var summaries = rooms.Values.Where(static r => r.Exists).Select(static r => r.Summary).ToArray();
        // Only rooms with present members are listed, those with free seats first. IP addresses take turns, so that
        // nobody can fill the list alone.
        RoomEntry[] list = [.. summaries
            .Where(static r => r is { IsVisible: true, Search: null } && r.Seats.Any(static seat => !seat.IsAway))
            .GroupBy(static r => r.IpAddress)
            .SelectMany(static neighbours => neighbours.Select(static (room, i) => (Room: room, Turn: i)))
            .OrderBy(static r => !r.Room.HasFreeSeat).ThenBy(static r => r.Turn)
            .Select(static r => r.Room).Take(MaxListed)
            .Select(r => new RoomEntry(r.PublicName, r.Seats.Length, r.MaxPlayers, false, r.Listed))];
        bool isSame = listing.Rooms.Length == list.Length
            && list.Zip(listing.Rooms).All(pair => pair.First.IsSame(pair.Second));
        long number = isSame ? listing.Number : Math.Max(listing.Number + 1, store.Now);
        listing = new([new("", searcherCounter.PlayerCount, summaries.Length)], number, list);
        return Task.FromResult(listing);
    }
}
