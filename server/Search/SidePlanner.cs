namespace Velmora.Server;

/// <summary>
/// Keeps players on the same side: friends, and in ranked modes all who share an IP address. Otherwise one of them
/// could lose on purpose to let another climb.
/// </summary>
static class SidePlanner
{
    const int TeamSize = 3;

    sealed record Group(string[] Players, string[] IpAddresses)
    {
        public bool Overlaps(Group other) =>
            Intersect(Players, other.Players) || Intersect(IpAddresses, other.IpAddresses);

        static bool Intersect(string[] first, string[] second)
        {
            foreach (string item in first)
                if (second.Contains(item)) return true;
            return false;
        }
    }

    /// <summary>
    /// Returns the groups of two or more players that must stay together, or null if the players don't fit into one
    /// match.
    /// </summary>
    public static string[][]? GroupPlayers(IEnumerable<(string AccountId, Searcher Searcher)> players)
    {
        var groups = new List<Group>();
        int singlePlayers = 0;
        foreach (var (accountId, searcher) in players)
        {
            if (searcher is { HasFriends: false, IpAddress: "" })
            {
                singlePlayers++;
                continue;
            }
            string[] ipAddresses = searcher.IpAddress == "" ? [] : [searcher.IpAddress];
            var group = new Group([.. searcher.Friends, accountId], ipAddresses);
            int index = groups.FindIndex(group.Overlaps);
            while (groups.Find(group.Overlaps) is { } other)
            {
                groups.Remove(other);
                group = new([.. other.Players.Union(group.Players)], [.. other.IpAddresses.Union(group.IpAddresses)]);
            }
            groups.Insert(index < 0 ? groups.Count : index, group);
        }
        return FitInMatch(groups.Select(static group => group.Players.Length), singlePlayers)
            ? [.. groups.Select(static group => group.Players).Where(static group => group.Length > 1)] : null;
    }

    /// <summary>Returns whether players with these IP addresses fit into one match.</summary>
    /// <param name="ipAddresses">one for each player; empty if the player can play on either side</param>
    public static bool FitInMatch(string[] ipAddresses)
    {
        string[] knownAddresses = [.. ipAddresses.Where(static ipAddress => ipAddress != "")];
        var groupSizes = knownAddresses.CountBy(static ipAddress => ipAddress).Select(static group => group.Value);
        return FitInMatch(groupSizes, playerCount: ipAddresses.Length - knownAddresses.Length);
    }

    /// <summary>
    /// Returns how many of these players could meet in one match if it had any number of seats: at most one team for
    /// each IP address.
    /// </summary>
    /// <param name="ipAddresses">one for each player; empty if the player can play on either side</param>
    public static int CountThatFit(IEnumerable<string> ipAddresses) =>
        ipAddresses.CountBy(static ipAddress => ipAddress)
            .Sum(static neighbours => CountThatFit(neighbours.Key, neighbours.Value));

    /// <summary>Returns how many players with the same IP address could meet others in one match.</summary>
    /// <param name="ipAddress">empty if many players may share it</param>
    public static int CountThatFit(string ipAddress, int neighbours) =>
        ipAddress == "" ? neighbours : Math.Min(neighbours, TeamSize);

    /// <summary>
    /// Returns whether the groups can be divided into two teams. Three pairs can't, although they are six players.
    /// </summary>
    static bool FitInMatch(IEnumerable<int> groups, int playerCount)
    {
        int pairs = 0;
        foreach (int size in groups)
        {
            if (size > TeamSize) return false;
            playerCount += size;
            if (size == 2) pairs++;
        }
        return playerCount <= 2 * TeamSize && pairs < 3;
    }
}
