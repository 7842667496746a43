using System.Text.Json.Serialization;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>What the players of a room do together: they search for a match, or play it.</summary>
/// <param name="Players">
/// the account IDs of the players who take part. Players who have returned from the match don't belong to them
/// </param>
/// <param name="Leader">the account ID of the player who has started the search; empty in custom rooms</param>
/// <param name="Search">the number of the search, which grows with each search of the room; 0 in custom rooms</param>
/// <param name="Match">the name by which the server knows the match; empty during the search</param>
public sealed record RoomActivity(MatchModeType Mode, string Room, string[] Players, string Leader = "",
    long Search = 0, string Match = "")
{
    /// <summary>Grows with each activity of the room. A match is later than the search that has found it.</summary>
    [JsonIgnore] public long Number => 2 * Search + (Match == "" ? 0 : 1);

    [JsonIgnore] public bool IsTeam => Players.Length > 1;

    /// <summary>Returns what the members of a team room do; null if they neither search nor play.</summary>
    public static RoomActivity? Of(Online.Room room, MatchModeType mode)
    {
        var properties = room.Properties;
        string[] players = properties.Get(RoomProperties.SearchingPlayers);
        string match = properties.Get(RoomProperties.Match);
        if (players.Length == 0 || match == "" && !properties.Get(RoomProperties.IsSearching)) return null;
        return new(mode, room.Name, players, properties.Get(RoomProperties.SearchLeader),
            properties.Get(RoomProperties.SearchNumber), match);
    }
}
