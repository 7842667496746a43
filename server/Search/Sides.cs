namespace Velmora.Server;

/// <summary>
/// Who plays on one side: friends, and where it is for a rank all who come from one address. Else one of them loses, and the other climbs.
/// </summary>
static class Sides
{
    const int Size = 3;

    sealed record Group(string[] Players, string[] Houses)
    {
        public bool Belongs(Group other) => Meet(Players, other.Players) || Meet(Houses, other.Houses);

        static bool Meet(string[] some, string[] others)
        {
            foreach (string one in some)
                if (others.Contains(one)) return true;
            return false;
        }
    }

    /// <param name="players">friends who are still awaited come with the others</param>
    /// <returns>groups of two and more; null: they don't fit into one match</returns>
    public static string[][]? Of(IEnumerable<(string Who, Searcher As)> players)
    {
        var (groups, alone) = (new List<Group>(), 0);
        foreach (var (who, own) in players)
        {
            if (own is { HasFriends: false, House: "" })
            {
                alone++;
                continue;
            }
            var group = new Group([.. own.Friends, who], own.House == "" ? [] : [own.House]);
            int place = groups.FindIndex(group.Belongs);
            while (groups.Find(group.Belongs) is { } other)
            {
                groups.Remove(other);
                group = new([.. other.Players.Union(group.Players)], [.. other.Houses.Union(group.Houses)]);
            }
            groups.Insert(place < 0 ? groups.Count : place, group);
        }
        return Fit(groups.Select(static group => group.Players.Length), alone)
            ? [.. groups.Select(static group => group.Players).Where(static group => group.Length > 1)] : null;
    }

    /// <summary>The same where nobody knows more than these addresses.</summary>
    /// <param name="houses">of each player; empty: he has nothing to do with the others</param>
    public static bool Fit(string[] houses)
    {
        string[] known = [.. houses.Where(static house => house != "")];
        return Fit(known.CountBy(static house => house).Select(static house => house.Value), houses.Length - known.Length);
    }

    /// <summary>Returns how many of these players fit into one match, if it had seats for all.</summary>
    /// <param name="houses">of each player; empty: the player has nothing to do with the others</param>
    public static int Most(IEnumerable<string> houses) =>
        houses.CountBy(static house => house).Sum(static house => house.Key == "" ? house.Value : Math.Min(house.Value, Size));

    /// <summary>Three pairs are the only ones that are few enough, and yet can't be divided.</summary>
    static bool Fit(IEnumerable<int> groups, int alone)
    {
        int pairs = 0;
        foreach (int size in groups)
        {
            if (size > Size) return false;
            alone += size;
            if (size == 2) pairs++;
        }
        return alone <= 2 * Size && pairs < 3;
    }
}
