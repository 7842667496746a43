using System.Globalization;

namespace Velmora.Tools;

/// <summary>What players got in a month, and whether their books are right.</summary>
static class MonthTables
{
    public static bool Print(MonthReport[] players, int days)
    {
        Console.WriteLine("matches a day  players  coins a day  first hero bought  heroes after 7 days, at the end  skins  season  level  small chests");
        foreach (var group in players.GroupBy(static player => player.Matches).OrderBy(static group => group.Key))
        {
            var all = group.ToArray();
            Line($"{group.Key,13} {all.Length,8} {all.Average(static p => p.Coins / (double)p.Days),12:0} {$"day {Median(all, static p => p.FirstHero)}",18} {$"{Median(all, static p => p.HeroesAfterWeek)}, {Median(all, static p => p.Heroes)}",32} {Median(all, static p => p.Skins),6} {Median(all, static p => p.Season),7} {Median(all, static p => p.Level),6} {Median(all, static p => p.Chests),13}");
        }
        int[] told = [.. new[] { 1, 7, days }.Where(day => day <= days).Distinct()];
        Line($"pet homes, looked after once a day: cat's level on day {string.Join(", ", told)}: {string.Join(", ", told.Select(day => Median(players, p => p.Cat.Count >= day ? p.Cat[day - 1] : p.Cat[^1])))}; home {Median(players, static p => p.Home)}; stories, finds {Median(players, static p => p.Stories)}, {Median(players, static p => p.Finds)}; rolls a day {players.Average(static p => p.Rolls / (double)p.Days):0}");
        Line($"{players.Sum(static p => p.Doubts)} times somebody had to look whether the server had heard him");

        foreach (var (player, i) in players.Select(static (player, i) => (player, i)))
            foreach (string fault in player.Faults) Console.WriteLine($"missed  player {i + 1}: {fault}");
        bool areRight = players.All(static player => player.Faults.Count == 0);
        if (areRight) Line($"ok      all {players.Length} have what they were told: coins, vouchers, tickets, keys, parts, diamonds, goldfish, silverfish");
        return areRight;
    }

    static int Median(MonthReport[] players, Func<MonthReport, int> of) => players.Select(of).Order().ElementAt(players.Length / 2);

    static void Line(FormattableString text) => Console.WriteLine(text.ToString(CultureInfo.InvariantCulture));
}
