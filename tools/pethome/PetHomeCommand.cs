/*
 * Compares how often players visit their pet homes with what they gain. Run simulates a group of
 * players for each row of visits and hands the groups to Print, which MonthTables also uses for
 * its players. The groups are made lazily, so each simulation runs only when Print reaches its
 * row.
 */
namespace Velmora.Tools;

/// <summary>Simulates players with pet homes, and prints what they get.</summary>
static class PetHomeCommand
{
    /// <summary>The hours of the visits on each day, by the minutes that they take in total.</summary>
    static readonly (int Minutes, float[] Hours)[] visits =
        [(10, [8, 20]), (30, [8, 12.5f, 18, 22]), (60, [8, 10, 12.5f, 15, 17, 19, 21, 23])];
    static readonly int[] printedDays = [1, 7, 30];

    public static int Run(CommandLineOptions options)
    {
        int count = options.GetNumber("players", 400, 1, description: "number of players");
        int days = options.GetNumber("days", 30, 1, description: "number of days");
        int seed = options.GetNumber("seed", 0, description: "random seed");
        options.RejectUnknown();
        Console.WriteLine($"Medians of {count} players per row, {days} days");
        Print(days, visits.Select(row =>
        {
            var players = new PetLife[count];
            // Each player has a seed and an array slot of his own, so the result doesn't depend on
            // the order in which the threads finish.
            Parallel.For(0, count, i => players[i] = HomeWithoutServer.Play(seed + i, days, row.Hours));
            return ($"{row.Hours.Length} times a day ({row.Minutes} min)", players);
        }));
        return 0;
    }

    /// <param name="rows">how often the players visit, and their results</param>
    public static void Print(int days, IEnumerable<(string Visits, PetLife[] Players)> rows)
    {
        // The last day is added to the printed days before it: 10 days give 1, 7, 10, and 30 give
        // 1, 7, 30 without a duplicate.
        int[] columnDays = [.. printedDays.Where(day => day < days), days];
        Console.WriteLine($"{"visits",-24} {$"cat's level on day {string.Join(", ", columnDays)}",-32} {"home",4} "
            + $"{"stories, finds",15} {"rolls a day",12} {"days without anything new",26}");
        foreach (var (name, players) in rows)
        {
            // Whoever has fewer recorded days than the column asks for is shown with the last
            // level: 23 entries give index 22 for day 30. Each player needs at least one entry.
            string levels = string.Join(", ", columnDays.Select(day =>
                Median(player => player.Levels[Math.Min(day, player.Levels.Count) - 1])));
            string finds = $"{Median(static p => p.Stories.Count)}, {Median(static p => p.Finds)}";
            float rolls = players.Average(static p => (float)p.Rolls / p.Levels.Count);
            float dullShare = players.Average(static p => (float)p.DullDays / p.Levels.Count);
            Console.WriteLine($"{name,-24} {levels,-32} {Median(static p => p.HomeLevel),4} {finds,15} {rolls,12:0} "
                + $"{dullShare,13:0%}, in a row {Median(static p => p.MaxDullDaysInRow)}, "
                + $"at most {players.Max(static p => p.MaxDullDaysInRow)}");

            // Uses the players of the current row. Of 400 sorted values it takes index 200, the
            // upper of the two in the middle.
            int Median(Func<PetLife, int> getValue) => players.Select(getValue).Order().ElementAt(players.Length / 2);
        }
    }
}
