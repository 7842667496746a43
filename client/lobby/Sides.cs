/*
 * Splits the players of a room between side 0 and side 1 and reads the result back. Draw scores
 * the players who are still here, lets TeamDraw divide them, and writes each side twice: to the
 * player's own properties and to the room's. Of looks in the room first, then at the local player,
 * then at the party's leader, and falls back to 0.
 */
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>The master of a search's room divides its players, and says it to the room.</summary>
static class Sides
{
    /// <summary>All but those who were sent to another room.</summary>
    public static IEnumerable<RoomPlayer> Players(Online.Room room)
    {
        string[] gone = room.Properties.Get(InRoom.Elsewhere);
        return gone.Length == 0 ? room.Players : room.Players.Where(player => !gone.Contains(player.UserId));
    }

    public static bool Leads(RoomPlayer player) => player.Properties.Get(InPlayer.Friends).Length > 0;

    /// <summary>With whom somebody searches.</summary>
    public static string[] GroupOf(Online.Room room, string id) =>
        room.Players.Where(Leads).Select(static leader => (string[])[leader.UserId, .. leader.Properties.Get(InPlayer.Friends)]).FirstOrDefault(group => group.Contains(id)) ?? [id];

    /// <summary>
    /// Players is read once into an array, so scoring, grouping and writing all work on the same
    /// people in the same order.
    /// </summary>
    public static void Draw(Online.Room room, MatchModeType mode)
    {
        RoomPlayer[] here = [.. Players(room)];
        var players = here.Select((player, i) => new Drawn(player.UserId, Score(player, i + 1, mode))).ToList();
        // At most two groups of friends count, each with its leader last; the ladder draw ignores
        // them.
        string[][] friends = [.. here.Where(Leads).Take(2).Select(leader => (string[])[.. leader.Properties.Get(InPlayer.Friends), leader.UserId])];
        var sides = mode == MatchModeType.LadderMatching ? TeamDraw.Ladder(players, Random.Shared)
            : friends.Length == 0 && Gates.IsNew ? new() { [UserManager.Instance.ObjectId] = 0 }
            : TeamDraw.Match(players, friends, players.Count, Random.Shared);
        // Anyone the draw left out keeps their old properties.
        foreach (var player in here)
            if (sides.TryGetValue(player.UserId, out int side)) player.SetProperties(new() { { InPlayer.Side, side }, { InPlayer.Message, RoomMessages.None } });
        // The counts and each player's side go to the room in a single call, so they belong to the
        // same draw.
        var changes = new Properties { { InRoom.OnSide[0], sides.Count(static s => s.Value == 0) }, { InRoom.OnSide[1], sides.Count(static s => s.Value == 1) } };
        foreach (var (id, side) in sides) changes.Add(InRoom.SideOf(id), side);
        room.SetProperties(changes);
    }

    /// <summary>
    /// In Qualifying, the place separates equal ranks: rank 3 gives 32 at place 2 and 33 at place
    /// 3.
    /// </summary>
    static double Score(RoomPlayer player, int place, MatchModeType mode) => mode switch
    {
        MatchModeType.LadderMatching => player.Properties.Get(InPlayer.LadderScore, TapLeaderboard.FirstScore),
        MatchModeType.Qualifying => player.Properties.Get(InPlayer.Rank) * 10 + place,
        _ => player.Properties.Get(InPlayer.Played),
    };

    /// <summary>The player's own. Who came when the sides were made already goes to his leader.</summary>
    public static int Of(Online.Room room, Party? party) =>
        room.Properties.Get(InRoom.SideOf(UserManager.Instance.ObjectId)) is >= 0 and var side ? side
        : UIMain.Client!.LocalPlayer.Properties.Get(InPlayer.Side, party == null ? 0 : room.Player(party.Leader)?.Properties.Get(InPlayer.Side) ?? 0);
}
