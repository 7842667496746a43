/*
 * Divides a room's players into two teams and publishes the result. MatchingAssignTeams scores the
 * players, adds friends who are still on their way, and writes the drawn teams to the players and
 * the room. AdjustMatchingAssignTeams serves a local player without a side: it takes the leader's
 * side and lets VerifyTeamId switch it if that one is full. SetPlayerIndex is independent of the
 * draw and only hands out seats.
 */
using Velmora.Client.Core;
using Velmora.Client.Lobby;
using Velmora.Sim;

namespace Velmora.Client;

/// <summary>The master divides the players, and says it to the room.</summary>
public partial class MenuManager
{
    public void MatchingAssignTeams()
    {
        if (Room is not { } room) return;
        var players = room.Players.Select((p, i) => new Drawn(p.UserId, Score(p, i + 1))).ToList();
        // AddFriends appends to the same list that Match receives, and runs before Match does, so
        // the draw includes absent friends. The ladder draw gets only the players in the room.
        var teams = modeType == MatchModeType.LadderMatching ? TeamDraw.Ladder(players, chance)
            : GetTeamsCount() == 0 && IsNew ? new() { [Player.ObjectId] = 0 }
            : TeamDraw.Match(players, AddFriends(room, players), GetPlayerCount(), chance);
        // Friends on their way have no player object yet. Their team is stored only in the room's
        // properties below, and the counts there include them.
        foreach (var player in room.Players)
            if (teams.TryGetValue(player.UserId, out int team)) player.SetProperties(new() { { InPlayer.Side, team }, { InPlayer.Message, "SetLocalTeamId" } });
        var changes = new Properties { { InRoom.OnSide[0], teams.Count(t => t.Value == 0) }, { InRoom.OnSide[1], teams.Count(t => t.Value == 1) } };
        foreach (var (id, team) in teams) changes.Add(InRoom.SideOf(id), team);
        room.SetProperties(changes);
    }

    /// <summary>He came when the teams were made already: to his leader, unless that side is full and the other isn't.</summary>
    void AdjustMatchingAssignTeams()
    {
        if (Room is not { } room || Client!.LocalPlayer.Properties.Has(InPlayer.Side)) return;
        foreach (var player in room.Players)
            if (!player.Properties.Has(InPlayer.Side)) Analytics.Track("#AssignTeamIdMiss", []);
        // Without a leader in the room, or if the leader has no side yet, this is 0.
        int leaders = room.Player(Team.leaderUserId)?.Properties.Get(InPlayer.Side) ?? 0;
        Memory.Team = VerifyTeamId(leaders, Count(0), Count(1), TeamSize);
        Client.LocalPlayer.SetProperties(new() { { InPlayer.Side, TeamID }, { InPlayer.Message, "SetLocalTeamId" } });

        // The default of -1 keeps players without a side from being counted in team 0.
        int Count(int team) => room.Players.Count(p => p.Properties.Get(InPlayer.Side, -1) == team);
    }

    /// <summary>
    /// With a team size of 5, a leader in team 0 and counts of 5 and 3, the result is 1. With 5 and
    /// 5 it stays 0, because the other team has no room either.
    /// </summary>
    static int VerifyTeamId(int teamId, int playerCountTeamA, int playerCountTeamB, int teamPlayerCount)
    {
        var (own, other) = teamId == 0 ? (playerCountTeamA, playerCountTeamB) : (playerCountTeamB, playerCountTeamA);
        return own >= teamPlayerCount && other < teamPlayerCount ? teamId == 0 ? 1 : 0 : teamId;
    }

    /// <summary>
    /// In Qualifying, rank 4 at place 3 scores 43, so the order in the room decides between equal
    /// ranks.
    /// </summary>
    double Score(RoomPlayer player, int place) => modeType switch
    {
        MatchModeType.LadderMatching => player.Properties.Get(InPlayer.LadderScore, TapLeaderboard.FirstScore),
        MatchModeType.Qualifying => player.Properties.Get(InPlayer.Rank) * 10 + place,
        _ => player.Properties.Get(InPlayer.Played),
    };

    /// <summary>Groups of friends, and those of them who are still on their way, with the scores that their leaders give.</summary>
    static List<string[]> AddFriends(Online.Room room, List<Drawn> players)
    {
        // Changes the list it is given: a friend is added only if their ID isn't there yet, and
        // scores 0 if the leader's list of ranks is too short. Groups from a third leader onwards
        // are ignored.
        var groups = new List<string[]>();
        foreach (var leader in room.Players.Where(LeadsTeam).Take(2))
        {
            var (friends, levels) = (leader.Properties.Get(InPlayer.Friends), leader.Properties.Get(InPlayer.RanksOfFriends));
            for (int i = 0; i < friends.Length; i++)
                if (players.TrueForAll(p => p.Id != friends[i])) players.Add(new(friends[i], levels.ElementAtOrDefault(i), IsHere: false));
            groups.Add([.. friends, leader.UserId]);
        }
        return groups;
    }

    /// <summary>A place in the room's order; who has one keeps it.</summary>
    public void SetPlayerIndex(string userId)
    {
        if (Room is not { } room || userId.Length == 0) return;
        var has = room.Properties;
        // The search for the user's own seat comes first, so a repeated call doesn't take a second
        // one. Otherwise the first empty seat is used, and when all are taken nothing is written.
        var seat = Array.Find(InRoom.Seats, s => has.Get(s) == userId) ?? Array.Find(InRoom.Seats, s => has.Get(s).Length == 0);
        if (seat != null) room.SetProperties(new() { { seat, userId } });
    }
}
