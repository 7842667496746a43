namespace Velmora.Server;

/// <summary>A player who needs a team.</summary>
readonly record struct RankedPlayer(string Id, double Score);

/// <summary>
/// Divides players into two teams of similar strength. Friends stay together. Six players are divided by tables; if
/// there are fewer, bots take the other seats.
/// </summary>
sealed class TeamDraw
{
    const int TeamSize = 3, MatchSize = 6;

    // Ways to divide six players. Each lists the ranks of the first team; the other players form the second team.
    static readonly int[][] fairTeams =
        [[1, 4, 5], [2, 3, 6], [1, 4, 6], [2, 3, 5], [1, 3, 6], [2, 4, 5], [1, 3, 5], [2, 4, 6]];

    /// <summary>How many of the <see cref="fairTeams"/> the ladder uses, and how many the other modes use.</summary>
    const int LadderWays = 8, OtherModeWays = 6;

    // The first team for each pair of friends, by their ranks.
    static readonly IReadOnlyDictionary<(int, int), int[]> teamsWithPair = new Dictionary<(int, int), int[]>
    {
        [(1, 2)] = [1, 2, 6], [(1, 3)] = [1, 3, 6], [(1, 4)] = [1, 4, 6], [(1, 5)] = [1, 4, 5], [(1, 6)] = [1, 4, 6],
        [(2, 3)] = [2, 3, 6], [(2, 4)] = [2, 4, 5], [(2, 5)] = [2, 3, 5], [(2, 6)] = [2, 3, 6], [(3, 4)] = [3, 4, 5],
        [(3, 5)] = [2, 3, 5], [(3, 6)] = [1, 3, 6], [(4, 5)] = [1, 4, 5], [(4, 6)] = [1, 4, 6], [(5, 6)] = [1, 5, 6],
    };

    /// <summary>Friends who play together, their leader last.</summary>
    /// <param name="Ranks">Their positions among all players by score; 1 is the best.</param>
    readonly record struct Friends(string[] Ids, int[] Ranks)
    {
        public int Sum => Ranks.Sum();
    }

    readonly RankedPlayer[] players;
    readonly List<RankedPlayer> playersByRank;
    readonly Random randomNumbers;
    readonly Dictionary<string, int> teamsByPlayer = [];
    readonly int[] teamSizes = [0, 0];

    TeamDraw(IEnumerable<RankedPlayer> players, Random random)
    {
        this.players = [.. players];
        randomNumbers = random;
        playersByRank = [.. this.players.OrderByDescending(p => p.Score)];
    }

    /// <returns>The team of each player: 0 or 1.</returns>
    public static Dictionary<string, int> DrawLadderTeams(IEnumerable<RankedPlayer> players, Random random)
    {
        var draw = new TeamDraw(players, random);
        if (draw.playersByRank.Count == MatchSize) draw.AssignByRank(fairTeams[random.Next(LadderWays)]);
        else draw.AssignAtRandom(TeamSize);
        return draw.teamsByPlayer;
    }

    /// <param name="friends">Groups of friends. Only the first two groups count.</param>
    /// <returns>The team of each player: 0 or 1.</returns>
    public static Dictionary<string, int> DrawTeams(IEnumerable<RankedPlayer> players, IReadOnlyList<string[]> friends,
        Random random)
    {
        var draw = new TeamDraw(players, random);
        if (friends.Count > 0)
            draw.AssignWithFriends(draw.CreateGroup(friends[0]), draw.CreateGroup(friends.Count > 1 ? friends[1] : []));
        else if (draw.playersByRank.Count == MatchSize) draw.AssignByRank(fairTeams[random.Next(OtherModeWays)]);
        else draw.DrawIncomplete();
        return draw.teamsByPlayer;
    }

    Friends CreateGroup(string[] ids) => new(ids, [.. ids.Select(GetRank)]);

    int GetRank(string id) => playersByRank.FindIndex(p => p.Id == id) + 1;

    void AssignWithFriends(Friends firstGroup, Friends secondGroup)
    {
        if (playersByRank.Count == MatchSize && firstGroup.Ids.Length == 2 && secondGroup.Ids.Length <= 2)
        {
            AssignByRank(GetFirstTeam(firstGroup.Ranks, secondGroup.Ranks));
            return;
        }
        foreach (string id in firstGroup.Ids) Assign(id, 0);
        foreach (string id in secondGroup.Ids) Assign(id, 1);
        // Of five players, a strong pair of friends gets a bot as third member. A weaker pair gets the weakest of the
        // other players.
        int thirdPlayerRank = firstGroup.Sum < 7 ? 0 : Enumerable.Range(1, 5).Except(firstGroup.Ranks).Max();
        foreach (var player in players.Where(p => !teamsByPlayer.ContainsKey(p.Id)))
        {
            bool isSecondTeam = randomNumbers.Next(2) == 1;
            switch (players.Length)
            {
                case <= 3: Assign(player.Id, 0); break;
                case 4: AssignIfFree(player.Id, isSecondTeam ? 1 : 0, 2); break;
                case 5 when secondGroup.Ids.Length == 0:
                    AssignIfFree(player.Id, GetRank(player.Id) == thirdPlayerRank ? 0 : 1, TeamSize);
                    break;
                case 5: AssignIfFree(player.Id, firstGroup.Sum <= secondGroup.Sum ? 1 : 0, TeamSize); break;
                default: AssignIfFree(player.Id, isSecondTeam ? 1 : 0, TeamSize); break;
            }
        }
    }

    /// <summary>
    /// Returns the ranks of the first team. If there are two pairs, the stronger pair gets the weaker of the two other
    /// players.
    /// </summary>
    internal static int[] GetFirstTeam(int[] firstPair, int[] secondPair)
    {
        if (secondPair.Length != 2) return teamsWithPair[(firstPair.Min(), firstPair.Max())];
        var remaining = Enumerable.Range(1, MatchSize).Except(firstPair).Except(secondPair).ToArray();
        int betterRank = remaining[0], worseRank = remaining[1];
        int rankDifference = firstPair.Sum() - secondPair.Sum();
        int differenceWithBetter = Math.Abs(rankDifference + betterRank - worseRank);
        int differenceWithWorse = Math.Abs(rankDifference + worseRank - betterRank);
        return [.. firstPair, differenceWithBetter < differenceWithWorse ? betterRank : worseRank];
    }

    void DrawIncomplete()
    {
        int count = players.Length;
        bool areTogether = playersByRank is [var better, var other] && DrawIsTogether(better.Score - other.Score);
        int[] firstTeam = count switch
        {
            5 => randomNumbers.NextDouble() <= .5 ? [1, 3] : [1, 2],
            4 => randomNumbers.NextDouble() > .5 ? [1, 4] : [1, 3],
            _ => []
        };
        foreach (var player in players)
        {
            int randomTeam = randomNumbers.Next(2);
            switch (count)
            {
                case 1 or 3: Assign(player.Id, 0); break;
                case 2 when areTogether: Assign(player.Id, 0); break;
                case 2: AssignIfFree(player.Id, randomTeam, 1); break;
                case 4 or 5: AssignIfFree(player.Id, firstTeam.Contains(GetRank(player.Id)) ? 0 : 1, count - 2); break;
                default: AssignIfFree(player.Id, randomTeam, TeamSize); break;
            }
        }
    }

    /// <summary>
    /// Draws whether two players play on the same side. The chance grows with the difference between their scores, from
    /// 14 to 86 %.
    /// </summary>
    bool DrawIsTogether(double scoreDifference)
    {
        int steps = Math.Min((int)(scoreDifference / 10), 6);
        return randomNumbers.Next(100) < 14 + 12 * steps;
    }

    void AssignByRank(int[] firstTeam)
    {
        for (int rank = 1; rank <= MatchSize; rank++)
            Assign(playersByRank[rank - 1].Id, firstTeam.Contains(rank) ? 0 : 1);
    }

    void AssignAtRandom(int max)
    {
        foreach (var player in players) AssignIfFree(player.Id, randomNumbers.Next(2), max);
    }

    void Assign(string id, int team)
    {
        teamsByPlayer[id] = team;
        teamSizes[team]++;
    }

    /// <summary>Puts a player into this team, or into the other one if only this one is full.</summary>
    void AssignIfFree(string id, int team, int max) =>
        Assign(id, teamSizes[team] >= max && teamSizes[1 - team] < max ? 1 - team : team);
}
