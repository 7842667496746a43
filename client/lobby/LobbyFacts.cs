using System.Text.Json.Serialization;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// The facts from which the lobby computes what the player is doing. Nothing else stores it, so no copy can differ.
/// </summary>
/// <param name="Place">where the player wants to be; only the player changes it, or a refusal of the server</param>
/// <param name="Seat">the player's seat in a room, with the room's last report; null for none</param>
/// <param name="Match">
/// the match that is opening or open on this device; null for none. While the player looks at its result, nobody takes
/// part in it any more
/// </param>
public sealed record LobbyFacts(LobbyPlace Place, RoomMembership? Seat = null, RoomActivity? Match = null)
{
    /// <summary>Whether the open match is decided, see <see cref="EndMatch"/>.</summary>
    public bool IsShowingResult => Match is { Players.Length: 0 };

    /// <summary>Returns what the player is doing. The first rule that fits decides.</summary>
    /// <param name="player">the player's account ID</param>
    public LobbyState GetState(string player)
    {
        if (Match != null) return new LobbyState.Match(Match);
        var activity = Seat?.FindActivity(player);
        if (activity is { Match: not "" }) return new LobbyState.Match(activity);
        if (activity != null && Seat!.For == Place.Key) return new LobbyState.Search(activity);
        // Without a team room, the player can only search. The room hasn't reported the search yet.
        if (Place is LobbyState.Team { HasTeamRoom: false } search)
            return new LobbyState.Search(new(search.Mode, search.Room, [player], player));
        return Place;
    }

    /// <summary>
    /// Returns the <see cref="LobbyState.Key"/> of the place in whose room the client must be; empty for none. A match
    /// keeps the player in its room while the room counts them among its players. They enter no other room until they
    /// have left the match, because the friends there could start a search that the player doesn't see.
    /// </summary>
    public string GetDestination(string player)
    {
        if (Seat?.FindActivity(player) is { Match: not "" }) return Seat.For;
        return Match == null ? Place.Key : "";
    }

    /// <summary>
    /// Records that the open match is decided. The player looks at its result, but won't return to it. Its custom room
    /// closes.
    /// </summary>
    public LobbyFacts EndMatch()
    {
        var facts = this with { Match = Match! with { Players = [] } };
        return Place is LobbyState.CustomRoom ? facts.GoTo(new LobbyState.Home()) : facts;
    }

    /// <summary>
    /// Returns the facts after the match's scene has gone, for example because the client was closed. The player
    /// returns to a running match, even if they have lost their seat in its room.
    /// </summary>
    public LobbyFacts CloseMatch(string player)
    {
        if (Match == null) return this;
        if (!Match.Players.Contains(player)) return LeaveActivity(player);
        bool hasKeptSeat = Seat?.FindActivity(player)?.Match == Match.Match;
        if (hasKeptSeat) return new(Place, Seat);
        bool isFromTeamRoom = Match.Search > 0;
        string placeKey = isFromTeamRoom ? new LobbyState.Team(Match.Mode, Match.Room).Key : Place.Key;
        return new(Place, new(placeKey, Match.Room, IsKept: false, Match, LastEntered: Match.Number));
    }

    /// <summary>Goes to another place. The player leaves their room, with everything that it does.</summary>
    public LobbyFacts GoTo(LobbyPlace place) => this with
    {
        Place = place,
        // At least 1, the number of a custom room's match. It may start while the player is leaving the room.
        Seat = Seat == null || Seat.For == place.Key ? Seat : Seat.Leave(Math.Max(1, Seat.Activity?.Number ?? 0))
    };

    /// <summary>Leaves the search or match. The player is then in their room or, without one, at home.</summary>
    public LobbyFacts LeaveActivity(string player)
    {
        long number = GetState(player) switch
        {
            LobbyState.Search search => search.Activity.Number,
            LobbyState.Match match => match.Activity.Number,
            _ => 0
        };
        var facts = new LobbyFacts(Place, Seat?.Leave(number));
        return Place is LobbyState.Team { HasTeamRoom: false } ? facts.GoTo(new LobbyState.Home()) : facts;
    }

    /// <summary>Leaves the page, room or search that the player sees. Matches have their own ways out.</summary>
    public LobbyFacts GoBack(string player) => GetState(player) switch
    {
        LobbyState.Search => LeaveActivity(player),
        LobbyPlace place => GoTo(place.GetPrevious()),
        _ => this
    };

    /// <summary>Stores what the server reports about the player's room.</summary>
    public LobbyFacts Report(RoomActivity activity, string player)
    {
        if (Seat == null) return this;
        var facts = this with { Seat = Seat with { Activity = activity } };
        if (Match != null || Seat.For != Place.Key || Place is not LobbyState.Team team) return facts;
        // The team has searched again since the player's last match, even if this client has missed it.
        bool isNew = activity.Number > Seat.LastLeft;
        if (isNew) facts = facts with { Place = team with { Unready = null } };
        if (isNew && activity.Players.Contains(player)) return facts;
        bool isSearchOfOthers = isNew && activity is { Match: "", Players.Length: > 0 };
        if (isSearchOfOthers) return facts.GoTo(new LobbyState.Home("该房间已开始匹配"));
        // The only search of this room has ended.
        return !team.HasTeamRoom && activity.Search > 0 ? facts with { Place = new LobbyState.Home() } : facts;
    }

    /// <summary>
    /// Returns the change that tells the team room that the player has left its search or match; null if the room knows
    /// it. The room ignores repetitions.
    /// </summary>
    public Properties? GetFarewell(string player)
    {
        if (Seat is not { Activity: { Search: > 0 } activity } || activity.Number > Seat.LastLeft
            || !activity.Players.Contains(player)) return null;
        return activity.Match == ""
            ? new() { { RoomProperties.IsSearching, false }, { RoomProperties.SearchNumber, activity.Search } }
            : new() { { RoomProperties.Match, activity.Match } };
    }
}

/// <summary>The player's seat in a room, and what the server has last reported about this room.</summary>
/// <param name="For">the <see cref="LobbyState.Key"/> of the place for which the player entered the room</param>
/// <param name="IsKept">whether the room has reserved the seat for the player</param>
/// <param name="Activity">what the room does; null before its first report</param>
/// <param name="LastLeft">
/// the <see cref="RoomActivity.Number"/> of the last search or match that the player has left. The room may still
/// report that the player takes part in it, because the server learns of it later. 0 for none
/// </param>
/// <param name="LastEntered">the number of the last match that the client has opened; 0 for none</param>
public sealed record RoomMembership(string For, string Room, bool IsKept = true, RoomActivity? Activity = null,
    long LastLeft = 0, long LastEntered = 0)
{
    /// <summary>Returns the search or match in which the player takes part; null for none.</summary>
    public RoomActivity? FindActivity(string player) =>
        Activity != null && Activity.Number > LastLeft && Activity.Players.Contains(player) ? Activity : null;

    public RoomMembership Leave(long activityNumber) =>
        this with { LastLeft = Math.Max(LastLeft, activityNumber) };
}

/// <summary>The search or match that the players of a room share.</summary>
/// <param name="Players">
/// the account IDs of the players who take part. Players who have returned from the match don't belong to them
/// </param>
/// <param name="Leader">the account ID of the player who has started the search; empty in custom rooms</param>
/// <param name="Search">the number of the room's last search, which grows with each search; 0 for none</param>
/// <param name="Match">the name by which the server knows the match; empty during a search and in practice</param>
public sealed record RoomActivity(MatchModeType Mode, string Room, string[] Players, string Leader = "",
    long Search = 0, string Match = "")
{
    /// <summary>Grows with each activity of the room. A match is later than the search that has found it.</summary>
    [JsonIgnore] public long Number => 2 * Search + (Match == "" ? 0 : 1);

    [JsonIgnore] public bool IsTeam => Players.Length > 1;

    /// <summary>Returns what the members of a team room do.</summary>
    public static RoomActivity OfTeamRoom(string room, Properties properties)
    {
        string match = properties.Get(RoomProperties.Match);
        bool isActive = match != "" || properties.Get(RoomProperties.IsSearching);
        string[] players = isActive ? properties.Get(RoomProperties.SearchingPlayers) : [];
        return new(properties.Get(RoomProperties.Mode), room, players, properties.Get(RoomProperties.SearchLeader),
            properties.Get(RoomProperties.SearchNumber), match);
    }

    /// <summary>
    /// Returns the match of a custom room, if it has started. It lists only the player of this client, because the
    /// room's leader could write any other list.
    /// </summary>
    public static RoomActivity OfCustomRoom(string room, Properties properties, string player)
    {
        bool hasStarted = properties.Get(RoomProperties.HasStarted);
        return new(properties.Get(RoomProperties.Mode), room, hasStarted ? [player] : [],
            Match: hasStarted ? room : "");
    }
}
