namespace Velmora.Server;

/// <summary>A player who needs a team.</summary>
readonly record struct Drawn(string Id, double Score);

/// <summary>
/// Divides players into two teams of similar strength. Friends stay together. Six players are
/// divided by tables; if there are fewer, bots take the other seats.
/// </summary>
sealed class TeamDraw
{
    const int Full = 3, Six = 6;

    // The ranks of the first team. The others form the second one.
    static readonly int[][] fairTeams = [[1, 4, 5], [2, 3, 6], [1, 4, 6], [2, 3, 5], [1, 3, 6], [2, 4, 5], [1, 3, 5], [2, 4, 6]];

    /// <summary>How many of the <see cref="fairTeams"/> the ladder uses, and how many other modes use.</summary>
    const int LadderWays = 8, Ways = 6;

    // The first team for each pair of friends, by their ranks.
    static readonly IReadOnlyDictionary<(int, int), int[]> withPair = new Dictionary<(int, int), int[]>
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

    readonly Drawn[] players;
    readonly List<Drawn> sorted;
    readonly Random chance;
    readonly Dictionary<string, int> teams = [];
    readonly int[] counts = [0, 0];

    TeamDraw(IEnumerable<Drawn> players, Random chance)
    {
        (this.players, this.chance) = ([.. players], chance);
        sorted = [.. this.players.OrderByDescending(p => p.Score)];
    }

    public static Dictionary<string, int> Ladder(IEnumerable<Drawn> players, Random chance)
    {
        var draw = new TeamDraw(players, chance);
        if (draw.sorted.Count == Six) draw.ByRanks(fairTeams[chance.Next(LadderWays)]);
        else draw.ByChance(Full);
        return draw.teams;
    }

    /// <param name="friends">Groups of friends. Only the first two count.</param>
    public static Dictionary<string, int> Match(IEnumerable<Drawn> players, IReadOnlyList<string[]> friends, Random chance)
    {
        var draw = new TeamDraw(players, chance);
        int count = draw.players.Length;
        if (friends.Count > 0) draw.WithFriends(draw.Group(friends[0]), draw.Group(friends.Count > 1 ? friends[1] : []), count);
        else if (draw.sorted.Count == Six) draw.ByRanks(fairTeams[chance.Next(Ways)]);
        else draw.Few(count);
        return draw.teams;
    }

    Friends Group(string[] ids) => new(ids, [.. ids.Select(RankOf)]);

    int RankOf(string id) => sorted.FindIndex(p => p.Id == id) + 1;

    void WithFriends(Friends one, Friends two, int count)
    {
        if (sorted.Count == Six && one.Ids.Length == 2 && two.Ids.Length <= 2)
        {
            ByRanks(FirstTeam(one.Ranks, two.Ranks));
            return;
        }
        foreach (string id in one.Ids) Put(id, 0);
        foreach (string id in two.Ids) Put(id, 1);
        int last = one.Sum < 7 ? 0 : Enumerable.Range(1, 5).Except(one.Ranks).Max();
        foreach (var player in players.Where(p => !teams.ContainsKey(p.Id)))
        {
            bool coin = chance.Next(2) == 1;
            switch (count)
            {
                case <= 3: Put(player.Id, 0); break;
                case 4: Prefer(player.Id, coin ? 1 : 0, 2); break;
                case 5 when two.Ids.Length == 0: Prefer(player.Id, RankOf(player.Id) == last ? 0 : 1, Full); break;
                case 5: Prefer(player.Id, one.Sum <= two.Sum ? 1 : 0, Full); break;
                default: Prefer(player.Id, coin ? 1 : 0, Full); break;
            }
        }
    }

    /// <summary>Returns the ranks of the first team. If there are two pairs, the stronger one gets the weaker of the two other players.</summary>
    internal static int[] FirstTeam(int[] one, int[] two)
    {
        if (two.Length != 2) return withPair[(one.Min(), one.Max())];
        var single = Enumerable.Range(1, Six).Except(one).Except(two).ToArray();
        int better = single[0], worse = single[1], lead = one.Sum() - two.Sum();
        return [.. one, Math.Abs(lead + better - worse) < Math.Abs(lead + worse - better) ? better : worse];
    }

    void Few(int count)
    {
        bool areTogether = count == 2 && sorted is [var a, var b] && chance.Next(100) < 14 + 12 * Math.Min((int)(Math.Abs(a.Score - b.Score) / 10), 6);
        int[] first = count switch { 5 => chance.NextDouble() <= .5 ? [1, 3] : [1, 2], 4 => chance.NextDouble() > .5 ? [1, 4] : [1, 3], _ => [] };
        foreach (var player in players)
        {
            int coin = chance.Next(2);
            switch (count)
            {
                case 1 or 3: Put(player.Id, 0); break;
                case 2 when areTogether: Put(player.Id, 0); break;
                case 2: Prefer(player.Id, coin, 1); break;
                case 4 or 5: Prefer(player.Id, first.Contains(RankOf(player.Id)) ? 0 : 1, count - 2); break;
                default: Prefer(player.Id, coin, Full); break;
            }
        }
    }

    void ByRanks(int[] firstTeam)
    {
        for (int rank = 1; rank <= Six; rank++) Put(sorted[rank - 1].Id, firstTeam.Contains(rank) ? 0 : 1);
    }

    void ByChance(int most)
    {
        foreach (var player in players) Prefer(player.Id, chance.Next(2), most);
    }

    void Put(string id, int team)
    {
        teams[id] = team;
        counts[team]++;
    }

    /// <summary>Puts a player into this team, or into the other one if only this one is full.</summary>
    void Prefer(string id, int team, int most) => Put(id, counts[team] >= most && counts[1 - team] < most ? 1 - team : team);
}
