namespace Velmora.Server;

/// <summary>
/// Players who must be on the same side: friends, and in ranked modes all from one address. Otherwise one of them could lose to let the other climb.
/// </summary>
static class SidePlanner
{
    const int TeamSize = 3;

    sealed record Group(string[] Players, string[] IpAddresses)
    {
        public bool Overlaps(Group other) => Intersect(Players, other.Players) || Intersect(IpAddresses, other.IpAddresses);

        static bool Intersect(string[] some, string[] others)
        {
            foreach (string one in some)
                if (others.Contains(one)) return true;
            return false;
        }
    }

    /// <returns>groups of two and more; null: the players don't fit into one match</returns>
    public static string[][]? GroupPlayers(IEnumerable<(string Who, Searcher As)> players)
    {
        var (groups, alone) = (new List<Group>(), 0);
        foreach (var (accountId, own) in players)
        {
            if (own is { HasFriends: false, IpAddress: "" })
            {
                alone++;
                continue;
            }
            var group = new Group([.. own.Friends, accountId], own.IpAddress == "" ? [] : [own.IpAddress]);
            int place = groups.FindIndex(group.Overlaps);
            while (groups.Find(group.Overlaps) is { } other)
            {
                groups.Remove(other);
                group = new([.. other.Players.Union(group.Players)], [.. other.IpAddresses.Union(group.IpAddresses)]);
            }
            groups.Insert(place < 0 ? groups.Count : place, group);
        }
        return FitInMatch(groups.Select(static group => group.Players.Length), alone)
            ? [.. groups.Select(static group => group.Players).Where(static group => group.Length > 1)] : null;
    }

    /// <summary>Returns whether players fit into one match, as far as their addresses tell.</summary>
    /// <param name="houses">of each player; empty: the player has nothing to do with the others</param>
    public static bool FitInMatch(string[] houses)
    {
        string[] known = [.. houses.Where(static ipAddress => ipAddress != "")];
        return FitInMatch(known.CountBy(static ipAddress => ipAddress).Select(static house => house.Value), houses.Length - known.Length);
    }

    /// <summary>Returns how many of these players fit into one match, if it had seats for all.</summary>
    /// <param name="houses">of each player; empty: the player has nothing to do with the others</param>
    public static int CountThatFit(IEnumerable<string> houses) =>
        houses.CountBy(static ipAddress => ipAddress).Sum(static house => house.Key == "" ? house.Value : Math.Min(house.Value, TeamSize));

    /// <summary>Three pairs are the only groups that are small enough and still can't be divided.</summary>
    static bool FitInMatch(IEnumerable<int> groups, int alone)
    {
        int pairs = 0;
        foreach (int size in groups)
        {
            if (size > TeamSize) return false;
            alone += size;
            if (size == 2) pairs++;
        }
        return alone <= 2 * TeamSize && pairs < 3;
    }
}
