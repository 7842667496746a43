namespace Velmora.Server;

/// <summary>
/// Who plays on one side: friends, and where it is for a rank all who come from one address. Else one of them loses, and the other climbs.
/// </summary>
static class Sides
{
    const int Size = 3;

    sealed record Group(string[] Players, string[] Houses)
    {
        public bool Belongs(Group other) => Array.Exists(Players, other.Players.Contains) || Array.Exists(Houses, other.Houses.Contains);
    }

    /// <param name="players">friends who are still awaited come with the others</param>
    /// <returns>groups of two and more; null: they don't fit into one match</returns>
    public static string[][]? Of(IEnumerable<(string Who, Searcher As)> players)
    {
        var groups = new List<Group>();
        foreach (var (who, own) in players)
        {
            var group = new Group([.. own.Friends, who], own.House == "" ? [] : [own.House]);
            int place = groups.FindIndex(group.Belongs);
            foreach (var other in groups.FindAll(group.Belongs))
            {
                groups.Remove(other);
                group = new([.. other.Players.Union(group.Players)], [.. other.Houses.Union(group.Houses)]);
            }
            groups.Insert(place < 0 ? groups.Count : place, group);
        }
        return Fit([.. groups.Select(static group => group.Players.Length)])
            ? [.. groups.Select(static group => group.Players).Where(static group => group.Length > 1)] : null;
    }

    /// <summary>The same where nobody knows more than these addresses.</summary>
    /// <param name="houses">of each player; empty: he has nothing to do with the others</param>
    public static bool Fit(IEnumerable<string> houses)
    {
        var known = houses.CountBy(static house => house).ToArray();
        return Fit([.. known.Where(static house => house.Key != "").Select(static house => house.Value),
            .. Enumerable.Repeat(1, known.FirstOrDefault(static house => house.Key == "").Value)]);
    }

    /// <summary>Some of them are one side, and the rest the other.</summary>
    static bool Fit(int[] sizes)
    {
        int all = sizes.Sum();
        return all <= 2 * Size && Enumerable.Range(0, 1 << sizes.Length)
            .Any(some => sizes.Where((_, i) => (some & 1 << i) != 0).Sum() is var one && one <= Size && all - one <= Size);
    }
}
