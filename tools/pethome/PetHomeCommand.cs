using System.Globalization;

namespace Velmora.Tools;

/// <summary>Lets players live in their pet homes for a while, and prints what they get.</summary>
static class PetHomeCommand
{
    /// <summary>When they look in, by how long they play in a day.</summary>
    public static readonly (int Minutes, float[] Hours)[] Visits = [(10, [8, 20]), (30, [8, 12.5f, 18, 22]), (60, [8, 10, 12.5f, 15, 17, 19, 21, 23])];
    static readonly int[] told = [1, 7, 30];

    public static int Run(Options options)
    {
        int count = options.Number("players", 400, 1), days = options.Number("days", 30, 1), seed = options.Number("seed", 0);
        options.End();
        Console.WriteLine($"{count} players for each row, {days} days; medians");
        Print(days, visits =>
        {
            var players = new PetLife[count];
            Parallel.For(0, count, i => players[i] = PetPlayer.Live(seed + i, days, Visits[visits].Hours));
            return players;
        });
        return 0;
    }

    /// <param name="players">those who come as often as the row of <see cref="Visits"/> says</param>
    public static void Print(int days, Func<int, PetLife[]> players)
    {
        int[] shown = [.. told.Where(day => day < days), days];
        Line($"{"looks in",-24} {$"cat's level on day {string.Join(", ", shown)}",-32} {"home",4} {"stories, finds",15} {"rolls a day",12} {"days without anything new",26}");
        for (int row = 0; row < Visits.Length; row++)
        {
            var all = players(row);
            if (all.Length == 0) continue;
            Line($"{$"{Visits[row].Hours.Length} times a day ({Visits[row].Minutes} min)",-24} {string.Join(", ", shown.Select(day => Median(p => p.Levels[Math.Min(day, p.Levels.Count) - 1]))),-32} {Median(static p => p.Home),4} {$"{Median(static p => p.Stories.Count)}, {Median(static p => p.Finds)}",15} {all.Average(static p => (float)p.Rolls / p.Levels.Count),12:0} {all.Average(static p => (float)p.DullDays / p.Levels.Count),13:0%}, in a row {Median(static p => p.LongestDull)}, worst {all.Max(static p => p.LongestDull)}");

            int Median(Func<PetLife, int> of) => all.Select(of).Order().ElementAt(all.Length / 2);
        }
    }

    static void Line(FormattableString text) => Console.WriteLine(text.ToString(CultureInfo.InvariantCulture));
}
