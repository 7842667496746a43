namespace Velmora.Tools;

/// <summary>Prints what players have got in a month, and whether all balances and messages are right.</summary>
static class MonthTables
{
    /// <param name="mailCount">number of mails that each player was sent</param>
    public static bool Print(MonthReport[] players, int days, int mailCount)
    {
        Console.WriteLine($"{"",-26} {"players",7} {"coins a day",12} {"first hero bought",18} "
            + $"{$"heroes after 7, {days} days",24} {"skins for coins",16} {"season level",13} "
            + $"{"player level",13} {"small chests",13}");
        foreach (var group in players.GroupBy(static player => (player.Pays, player.Matches))
            .OrderBy(static group => group.Key))
        {
            var all = group.ToArray();
            string habits = $"{group.Key.Matches} matches a day{(group.Key.Pays ? ", pays" : "")}";
            double coins = all.Average(static p => p.Coins / (double)p.Days);
            string firstHero = $"day {Median(all, static p => p.FirstHero)}";
            string heroes = $"{Median(all, static p => p.HeroesAfterWeek)}, {Median(all, static p => p.Heroes)}";
            Console.WriteLine($"{habits,-26} {all.Length,7} {coins,12:0} {firstHero,18} {heroes,24} "
                + $"{Median(all, static p => p.Skins),16} {Median(all, static p => p.Season),13} "
                + $"{Median(all, static p => p.Level),13} {Median(all, static p => p.Chests),13}");
        }
        Console.WriteLine();
        PetHomeCommand.Print(days, [("once a day", [.. players.Select(static player => player.Pet)])]);
        Console.WriteLine();
        int played = players.Sum(static p => p.Played);
        double others = players.Sum(static p => p.Met) / (double)played;
        Console.WriteLine($"Matches: {played}, counted for each player, with {others:0.0} other players on average; "
            + $"{players.Sum(static p => p.Midnights)} lasted beyond the end of a day or a season");
        Console.WriteLine($"Network: {players.Sum(static p => p.LostMessages)} lost requests and responses; "
            + $"{players.Sum(static p => p.Doubts)} times a player had to check whether the server had executed "
            + "a request");
        Console.WriteLine($"Screens: {players.Sum(static p => p.Compared)} numbers compared with the server's data");
        var retried = players.SelectMany(static player => player.Lost)
            .Select(static lost => lost[(lost.IndexOf(':') + 2)..]).CountBy(static lost => lost);
        foreach (var (description, times) in retried) Console.WriteLine($"{times} times {description}");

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
        HashSet<string> written = [.. players.SelectMany(static player => player.Written)];
        HashSet<string> messages = [.. players.SelectMany(static player => player.Heard)];
        foreach (string lostMessage in written.Except(messages))
            Console.WriteLine("missed  message not received: " + lostMessage);
        foreach (string unknownMessage in messages.Except(written))
            Console.WriteLine("missed  message received, but never sent: " + unknownMessage);
        foreach (var (i, player) in players.Index())
            if (player.ClaimedMails != mailCount)
                Console.WriteLine($"missed  player {i + 1} has got {player.ClaimedMails} of {mailCount} mails "
                    + "to all players");
        bool haveArrived = written.SetEquals(messages) && players.All(player => player.ClaimedMails == mailCount);
        if (haveArrived)
            Console.WriteLine($"ok      {written.Count} messages and {mailCount} mails to all players have arrived");
        return haveArrived;
    }

    static int Median(MonthReport[] players, Func<MonthReport, int> of) =>
        players.Select(of).Order().ElementAt(players.Length / 2);
}
