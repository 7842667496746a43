/*
 * Turns the players' reports into a table of progress, a few totals and a verdict. Print groups
 * the players by their habits and shows medians, so that single outliers hardly move a row, then
 * adds the table of pet homes and the sums over all players. CheckMessages and CheckBalances come
 * last: they print a line for each deviation, or one line starting with \"ok\", and their results
 * together are what Print returns.
 */
namespace Velmora.Tools;

/// <summary>Prints what players have got in a month, and whether all balances and messages are right.</summary>
static class MonthTables
{
    /// <param name="mailCount">number of mails that each player was sent</param>
    public static bool Print(MonthReport[] players, int days, int mailCount)
    {
        // The column widths are repeated in the rows below, so a width has to change in both
        // places.
        Console.WriteLine($"{"",-26} {"players",7} {"coins a day",12} {"first hero bought",18} "
            + $"{$"heroes after 7, {days} days",24} {"skins for coins",16} {"season level",13} "
            + $"{"player level",13} {"small chests",13}");
        // The key is a tuple that sorts by its first part first: groups that don't pay come before
        // those that do, and within each, fewer matches come first.
        foreach (var group in players.GroupBy(static player => (player.BuysVouchers, player.Matches))
            .OrderBy(static group => group.Key))
        {
            var peers = group.ToArray();
            string habits = $"{group.Key.Matches} matches a day{(group.Key.BuysVouchers ? ", pays" : "")}";
            // Each player's own rate is averaged, so that all count equally: 300 coins in 10 days
            // and 100 in 20 give (30 + 5) / 2 = 17.5.
            double coins = peers.Average(static p => p.Coins / (double)p.Days);
            // Players without a bought hero count as day 0, so they sort to the front and pull the
            // median down.
            string firstHero = $"day {Median(peers, static p => p.FirstHeroDay)}";
            string heroes = $"{Median(peers, static p => p.HeroesAfterWeek)}, {Median(peers, static p => p.Heroes)}";
            Console.WriteLine($"{habits,-26} {peers.Length,7} {coins,12:0} {firstHero,18} {heroes,24} "
                + $"{Median(peers, static p => p.Skins),16} {Median(peers, static p => p.SeasonLevel),13} "
                + $"{Median(peers, static p => p.PlayerLevel),13} {Median(peers, static p => p.Chests),13}");
        }
        Console.WriteLine();
        PetHomeCommand.Print(days, [("once a day", [.. players.Select(static player => player.Pet)])]);
        Console.WriteLine();
        // A match is counted once for each reported player in it: two who meet in a single match
        // make 2 played and 2 others met, an average of 1.0.
        int played = players.Sum(static p => p.MatchesPlayed);
        double others = players.Sum(static p => p.OtherPlayersMet) / (double)played;
        Console.WriteLine($"Matches: {played}, counted for each player, with {others:0.0} other players on average; "
            + $"{players.Sum(static p => p.MatchesPastMidnight)} lasted beyond the end of a day or a season");
        Console.WriteLine($"Network: {players.Sum(static p => p.LostMessages)} lost requests and responses; "
            + $"{players.Sum(static p => p.UnknownOutcomes)} times a player had to check "
            + "whether the server had executed a request");
        Console.WriteLine($"Screens: {players.Sum(static p => p.ComparedNumbers)} numbers compared "
            + "with the server's data");
        // Removes the day, so that equal events of different days and players are counted
        // together: \"day 12: x wasn't delivered: y\" becomes \"x wasn't delivered: y\". Each
        // entry needs a prefix that ends with a colon and a space.
        var repeatedActions = players.SelectMany(static player => player.RepeatedActions)
            .Select(static action => action[(action.IndexOf(':') + 2)..]).CountBy(static action => action);
        foreach (var (description, count) in repeatedActions) Console.WriteLine($"{count} times {description}");

        // Both checks run before their results are combined, because && would skip the second
        // one's output after a failure of the first.
        bool haveArrived = CheckMessages(players, mailCount);
        bool areRight = CheckBalances(players);
        return haveArrived && areRight;
    }

    static bool CheckBalances(MonthReport[] players)
    {
        foreach (var (i, player) in players.Index())
            foreach (string error in player.Errors) Console.WriteLine($"missed  player {i + 1}: {error}");
        bool areRight = players.All(static player => player.Errors.Count == 0);
        if (areRight)
            Console.WriteLine($"ok      the balances of {players.Length} players are what they were told: "
                + string.Join(", ", Enum.GetNames<Currency>()));
        return areRight;
    }

    /// <summary>
    /// Checks that each message was received exactly by those to whom it was sent, and that all players have got all
    /// mails.
    /// </summary>
    static bool CheckMessages(MonthReport[] players, int mailCount)
    {
        // Sender and recipient report the same text for a message, so the sets of all players
        // together have to be equal. A message that is reported repeatedly counts once.
        HashSet<string> sentMessages = [.. players.SelectMany(static player => player.SentMessages)];
        HashSet<string> receivedMessages = [.. players.SelectMany(static player => player.ReceivedMessages)];
        foreach (string lostMessage in sentMessages.Except(receivedMessages))
            Console.WriteLine("missed  message not received: " + lostMessage);
        foreach (string unknownMessage in receivedMessages.Except(sentMessages))
            Console.WriteLine("missed  message received, but never sent: " + unknownMessage);
        foreach (var (i, player) in players.Index())
            if (player.ClaimedMails != mailCount)
                Console.WriteLine($"missed  player {i + 1} has got {player.ClaimedMails} of {mailCount} mails "
                    + "to all players");
        bool haveArrived = sentMessages.SetEquals(receivedMessages)
            && players.All(player => player.ClaimedMails == mailCount);
        if (haveArrived)
            Console.WriteLine($"ok      {sentMessages.Count} messages and {mailCount} mails to all players "
                + "have arrived");
        return haveArrived;
    }

    /// <summary>
    /// Takes the upper of the two middle values if the count is even: of 4 players, the third in
    /// order. At least one player is needed, or ElementAt throws.
    /// </summary>
    static int Median(MonthReport[] players, Func<MonthReport, int> getValue) =>
        players.Select(getValue).Order().ElementAt(players.Length / 2);
}
