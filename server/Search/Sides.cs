namespace Velmora.Server;

/// <summary>
/// Players who must be on the same side: friends, and in ranked modes all from one address. Otherwise one of them could lose to let the other climb.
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

    /// <returns>groups of two and more; null: the players don't fit into one match</returns>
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

    /// <summary>Returns whether players fit into one match, as far as their addresses tell.</summary>
    /// <param name="houses">of each player; empty: the player has nothing to do with the others</param>
    public static bool Fit(string[] houses)
    {
        string[] known = [.. houses.Where(static house => house != "")];
        return Fit(known.CountBy(static house => house).Select(static house => house.Value), houses.Length - known.Length);
    }

    /// <summary>Returns how many of these players fit into one match, if it had seats for all.</summary>
    /// <param name="houses">of each player; empty: the player has nothing to do with the others</param>
    public static int Most(IEnumerable<string> houses) =>
        houses.CountBy(static house => house).Sum(static house => house.Key == "" ? house.Value : Math.Min(house.Value, Size));

    /// <summary>Three pairs are the only groups that are small enough and still can't be divided.</summary>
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
