using System.Globalization;

namespace Velmora.Tools;

/// <summary>Lets players live in their pet homes for a while, and prints what they get.</summary>
static class PetHomeCommand
{
    /// <summary>When they look in, by how long they play in a day.</summary>
    static readonly (int Minutes, float[] Hours)[] visits = [(10, [8, 20]), (30, [8, 12.5f, 18, 22]), (60, [8, 10, 12.5f, 15, 17, 19, 21, 23])];
    static readonly int[] told = [1, 7, 30];

    public static int Run(Options options)
    {
        int count = options.Number("players", 400, 1), days = options.Number("days", 30, 1), seed = options.Number("seed", 0);
        options.End();
        int[] shown = [.. told.Where(day => day < days), days];
        Console.WriteLine($"{count} players for each row, {days} days; medians");
        Line($"{"looks in",-24} {$"cat's level on day {string.Join(", ", shown)}",-32} {"home",4} {"stories, finds",15} {"rolls a day",12} {"days without anything new",26}");
        foreach (var (minutes, hours) in visits)
        {
            var players = new PetPlayer[count];
            Parallel.For(0, count, i => players[i] = PetPlayer.Live(seed + i, days, hours));
            Line($"{$"{hours.Length} times a day ({minutes} min)",-24} {string.Join(", ", shown.Select(day => Median(p => p.Levels[day - 1]))),-32} {Median(static p => p.Home),4} {$"{Median(static p => p.Stories)}, {Median(static p => p.Finds)}",15} {(float)Median(static p => p.Rolls) / days,12:0} {players.Average(p => (float)p.DullDays / days),13:0%}, in a row {Median(static p => p.LongestDull)}, worst {players.Max(static p => p.LongestDull)}");

            int Median(Func<PetPlayer, int> of) => players.Select(of).Order().ElementAt(count / 2);
        }
        return 0;
    }

    static void Line(FormattableString text) => Console.WriteLine(text.ToString(CultureInfo.InvariantCulture));
}
