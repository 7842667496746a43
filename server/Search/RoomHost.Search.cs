using Velmora.Sim;

namespace Velmora.Server;

// The search for a match. A team room seats all of its players in a search room, and renews the seats until the match
// has started. Only the search room decides when the match starts.
sealed partial class RoomHost
{
    /// <summary>The players whose clients responded when the seats were last renewed.</summary>
    string[] responsivePlayers = [];

    /// <summary>Milliseconds after which the server knows that a match has ended, even if it is busy.</summary>
    const long MaxMatchEndDelay = 15_000;

    // ---- in a team room

    /// <summary>
    /// Forgets players who have lost their seat in this team room during a match, as soon as the match is over.
    /// Otherwise they would be sent into that match when they come back.
    /// </summary>
    async Task<bool> ForgetLostPlayers()
    {
        string match = room!.Properties.Get(RoomProperties.Match);
        string[] lostPlayers = [.. room.Properties.Get(RoomProperties.SearchingPlayers)
            .Where(player => room.Find(player) == null)];
        if (match == "" || lostPlayers.Length == 0 || room.Members.Count == 0) return false;
        if (!await searchers.IsDecided(ServerRoom.GetKey(Rules, match))) return false;
        foreach (string player in lostPlayers) room.ReturnFromMatch(player);
        return true;
    }

    /// <summary>Renews the seats of the team, or finds a search room for it. Called once a second.</summary>
    async Task<bool> ContinueSearch(bool isRenewalDue)
    {
        if (room is not { IsSearching: true } teamRoom) return false;
        string[] team = teamRoom.Properties.Get(RoomProperties.SearchingPlayers);
        if (Array.Find(team, player => teamRoom.Find(player) == null) is { } missingPlayer)
        {
            await EndSearch(missingPlayer);
            return true;
        }
        string[] lastResponsivePlayers = responsivePlayers;
        responsivePlayers = [.. team.Where(player => teamRoom.Find(player)!.IsResponsive(store.Now))];
        if (teamRoom.SearchRoom != "")
        {
            if (!isRenewalDue && responsivePlayers.SequenceEqual(lastResponsivePlayers)) return true;
            var status =
                await CallRoom(teamRoom.SearchRoom, search => search.RenewTeam(teamRoom.Name, responsivePlayers));
            if (status != null)
            {
                teamRoom.ApplySearchStatus(status);
                if (isRenewalDue) await EndSearchIfPlaying(teamRoom, team);
                return true;
            }
            teamRoom.SearchRoom = "";                               // the search room has given up the team's seats
            teamRoom.IsChanged = true;
        }
        // The team only enters another search room if all its players are present. Otherwise strangers would wait for
        // them.
        if (responsivePlayers.Length == team.Length) await FindSearchRoom(teamRoom, team);
        return true;
    }

    /// <summary>Tells the search room at once that a player is away, so that no match starts with them.</summary>
    async Task ReportAbsence()
    {
        if (room is { IsSearching: true, SearchRoom: not "" }) await ContinueSearch(isRenewalDue: false);
    }

    async Task FindSearchRoom(ServerRoom teamRoom, string[] team)
    {
        var directory = GrainFactory.Get<IRoomDirectory>(Rules);
        // If a match with one of these players has just started, others may be waiting for them there, so the team
        // doesn't search yet. Check each player, because they may belong to different matches.
        foreach (string player in team)
            if (await WaitForServer(directory.FindDrawnMatch([player])) is { } drawnRoom
                && !await searchers.IsDecided(ServerRoom.GetKey(Rules, drawnRoom))) return;
        foreach (string friend in team.Where(player => player != teamRoom.Properties.Get(RoomProperties.SearchLeader)))
            if (await IsPlaying(friend))
            {
                if (store.Now - teamRoom.SearchingSince > MaxMatchEndDelay)
                    teamRoom.EndSearch(friend, SearchObstacles.PlaysElsewhere);
                return;
            }
        if (await ReadSearchers(teamRoom, team) is not { } players) return;
        string[] refusedRooms = [];
        while (refusedRooms.Length <= RoomDirectory.MaxRefusals)
        {
            var route = await WaitForServer(directory.FindSearchRoom(players, refusedRooms));
            if (route.OtherSearches is { Length: > 0 } otherSearches)
            {
                // The latest search continues. Don't wait for the other rooms, because they may be calling this one.
                // The next second tries again.
                foreach (var other in otherSearches)
                    if ((other.Start, other.TeamRoom).CompareTo((teamRoom.SearchingSince, teamRoom.Name)) < 0)
                        _ = GrainFactory.Get<IRoomHost>(ServerRoom.GetKey(Rules, other.TeamRoom)).EndSearchOf(team);
                return;
            }
            players = route.Team;
            teamRoom.SearchRoom = route.Room;
            teamRoom.SearchPool = players[0].Searcher is { PlaysBotsOnly: false, Pool: var pool } ? pool : null;
            teamRoom.IsChanged = true;
            teamRoom.IsListingOutdated = true;
            // Store the team room first, so that another server finds the seats if this server fails now.
            await Save();
            var status = await CallRoom(route.Room, search => search.SeatTeam(players, teamRoom.SearchingSince));
            if (status == null)
            {
                refusedRooms = [.. refusedRooms, route.Room];
                continue;
            }
            if (players[0].Searcher.IsLowPriority)
                teamRoom.SetProperties(new() { { RoomProperties.IsLowPriority, true } });
            teamRoom.ApplySearchStatus(status);
            return;
        }
    }

    /// <summary>
    /// Ends the search if one of the friends has begun another match during it, such as on another device.
    /// </summary>
    async Task EndSearchIfPlaying(ServerRoom teamRoom, string[] team)
    {
        if (team.Length == 1) return;
        foreach (string player in team)
            if (teamRoom.IsSearching && await IsPlaying(player, matchesSince: teamRoom.SearchingSince))
                await EndSearch(player, SearchObstacles.PlaysElsewhere);
    }

    /// <summary>
    /// Returns whether the player is in a match, such as on another device. They wouldn't notice a match that this team
    /// finds, and would be suspended for missing it.
    /// </summary>
    /// <param name="matchesSince">By <see cref="RoomStore.Now"/>. Earlier matches don't count.</param>
    async Task<bool> IsPlaying(string accountId, long matchesSince = 0)
    {
        long minCreated = matchesSince + store.ClockChange;         // the system clock dates the rows
        return (await searchers.GetCurrentMatches(accountId))
            .Any(row => row.Created > minCreated && row.Read<RunningMatch>().IsRunning(silo));
    }

    /// <summary>
    /// Returns the players of the team, their leader first. If one of them may not search, ends the search and returns
    /// null.
    /// </summary>
    async Task<SearchingPlayer[]?> ReadSearchers(ServerRoom teamRoom, string[] team)
    {
        var mode = teamRoom.Properties.Get(RoomProperties.Mode);
        string leader = teamRoom.Properties.Get(RoomProperties.SearchLeader);
        var players = new List<SearchingPlayer>();
        foreach (string player in team.OrderBy(player => player != leader))
            try
            {
                string[] friends = [.. team.Where(other => other != player)];
                players.Add(new(player,
                    await searchers.Read(player, mode, teamRoom.Name, friends, teamRoom.Find(player)!.IpAddress)));
            }
            catch (CloudException exception) when (exception.Code == (int)JoinFailure.InvalidOperation)
            {
                teamRoom.EndSearch(player, exception.Message);
                return null;
            }
        return [.. players];
    }

    /// <summary>
    /// Ends the search of the team because of a player. If its match has started, the team goes into the match instead.
    /// </summary>
    async Task EndSearch(string accountId, string obstacle = SearchObstacles.HasLeft)
    {
        var teamRoom = room!;
        if (teamRoom.SearchRoom == ""
            || await CallRoom(teamRoom.SearchRoom, search => search.RemoveTeam(teamRoom.Name)))
            teamRoom.EndSearch(accountId, obstacle);
        else teamRoom.ApplySearchStatus(new(HasStarted: true, Level: 0, PlayerCount: 0));
    }

    public Task ReportMatch(string searchRoom) => Handle(() =>
    {
        if (room is { IsSearching: true } && room.SearchRoom == searchRoom)
            room.ApplySearchStatus(new(HasStarted: true, Level: 0, PlayerCount: 0));
        return true;
    });

    public Task EndSearchOf(string[] players) => Handle(async () =>
    {
        if (Array.Find(players, player => room?.IsSearchingFor(player) == true) is not { } player) return false;
        await EndSearch(player, SearchObstacles.SearchesElsewhere);
        return true;
    });

    async Task<T?> CallRoom<T>(string name, Func<IRoomHost, Task<RoomResponse<T>>> request)
    {
        var response = await WaitForServer(request(GrainFactory.Get<IRoomHost>(ServerRoom.GetKey(Rules, name))));
        return response.Error is { } error ? throw new CloudException(error.Code, error.Message) : response.Result;
    }

    /// <summary>
    /// Waits for another server. If it doesn't respond, the room refuses the current request, or tries again in the
    /// next second.
    /// </summary>
    static async Task<T> WaitForServer<T>(Task<T> request)
    {
        try { return await request; }
        catch (Exception exception) when (exception is OrleansException or TimeoutException)
        {
            throw new CloudException(CloudError.TryLater, "another server is taking over: " + exception.Message);
        }
    }

    // ---- in a search room

    public Task<RoomResponse<SearchStatus?>> SeatTeam(SearchingPlayer[] team, long searchStart) => Handle(() =>
    {
        var searchRoom = room ?? CreateSearchRoom(team[0].Searcher);
        searchRoom.Search!.Seat(searchRoom, team, searchStart, store.Now, searcherCount);
        room = searchRoom;
        searchRoom.Search.Update(searchRoom, store.Now, searcherCount, quickStart);
        return searchRoom.Search.GetStatus(searchRoom, team[0].Searcher.TeamRoom);
    });

    ServerRoom CreateSearchRoom(Searcher firstSearcher) => new()
    {
        Name = ServerRoom.GetName(Key),
        Rules = Rules,
        StateNumber = Math.Max(store.Now, storedAt!.Value),         // above the numbers of an earlier room
        Search = Matchmaker.Create(firstSearcher, Random.Shared),
        IsVisible = !firstSearcher.PlaysBotsOnly,
        Options = new(MatchMode.Of(firstSearcher.Mode).Seats),
        Properties = new() { { RoomProperties.Mode, firstSearcher.Mode }, { RoomProperties.HasStarted, false } }
    };

    public Task<RoomResponse<SearchStatus?>> RenewTeam(string teamRoom, string[] presentPlayers) => Handle(() =>
    {
        foreach (var member in room?.Members.FindAll(member => member.Searcher!.TeamRoom == teamRoom) ?? [])
            if (presentPlayers.Contains(member.User)) member.RecordContact(store.Now);
            else member.MarkDisconnected(store.Now);
        return room?.Search!.GetStatus(room, teamRoom);
    });

    public Task<RoomResponse<bool>> RemoveTeam(string teamRoom) =>
        Handle(() => room?.Search!.Remove(room, teamRoom, store.Now) != false);

    /// <summary>Tells the team rooms that the match has started, as soon as that is stored.</summary>
    void ReportMatch(ServerRoom searchRoom)
    {
        if (searchRoom.Search is not { MatchMembers.Length: > 0, IsReported: false } matchmaker) return;
        matchmaker.IsReported = true;
        foreach (string teamRoom in searchRoom.Members.Select(static member => member.Searcher!.TeamRoom).Distinct())
            _ = GrainFactory.Get<IRoomHost>(ServerRoom.GetKey(Rules, teamRoom)).ReportMatch(searchRoom.Name);
    }
}
