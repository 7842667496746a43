/*
 * Plays matches between bots in parallel, prints a table of heroes and the conspicuous cases, then
 * checks the results against limits and turns them into an exit code. The print methods work on
 * the finished array of matches; ByHero regroups it for the table and for the fairness goals,
 * while PrintDuels takes its numbers from Duel instead. The checks go through Goal, which prints a
 * line and returns whether it is met, and are joined with & so that a missed goal doesn't keep the
 * next from being printed.
 */
using System.Globalization;
using Velmora.Sim;

namespace Velmora.Tools;

/// <summary>Lets bots play many matches, prints how the heroes did, and says which goals are met.</summary>
static class BalanceCommand
{
    /// <summary>Fewer matches say nothing about a single hero.</summary>
    const int Enough = 800;

    const int Seats = 6, MostMinutes = 45, LongestIdle = 15, LeastSiege = 8, OneMayStay = 500;

    /// <summary>What heroes take from each other: about four lives of level 8 at least, twenty at most.</summary>
    const int LeastDamage = 20_000, MostDamage = 100_000;

    public static int Run(Options options)
    {
        int count = options.Number("matches", Enough, 1), seed = options.Number("seed", 1);
        var content = Content.Load();
        int guest = options.Number("with", -1, 0, content.Heroes.Length - 1);
        int played = options.Number("newcomer", -1);
        options.End();
        if (played >= 0) return NewcomerMatch.PrintAll(content, count, seed, played);
        var matches = new WatchedMatch[count];
        // Each match writes only to the slot of its own number, so the threads need no lock, and
        // the reports read the matches in the order of their seeds, whichever ends first.
        Parallel.For(0, count, new ParallelOptions { MaxDegreeOfParallelism = Environment.ProcessorCount },
            i => matches[i] = WatchedMatch.Play(content, seed + i, Deal(content, seed, i, guest), MostMinutes));

        PrintHeroes(content, matches);
        Line($"scores  winners {Range(matches.SelectMany(m => m.Winners))}, losers {Range(matches.SelectMany(m => m.Losers))}: prizes and ranks count on about 10.4 and 7.5");
        foreach (var match in matches)
            foreach (var hero in match.Heroes.Where(h => !h.Plays || h.Idle >= LongestIdle))
                Line($"{match.Command}: hero {hero.Index} of team {hero.Team} reached level {hero.Level + 1}, bought {hero.Pieces} pieces, recalled {hero.Recalls} times, dealt {hero.Score.TotalDamage.ToDouble():0} damage, idled for {hero.Idle:0} s");
        bool areBotsFine = PrintConduct(matches), isFair = PrintDuels(content, level: 8, pieces: 3) & PrintDuels(content, level: 15, pieces: 6) & PrintFairness(matches);
        if (count < Enough) Console.WriteLine($"{count} matches decide nothing about heroes and lengths; {Enough} do.");
        // Conduct counts with any number of matches, fairness only from 800 on. With 100 matches,
        // a hero who wins 70 % prints a missed goal, but the result can still be 0.
        return areBotsFine && (isFair || count < Enough) ? 0 : 1;
    }

    /// <summary>Two matches in a row have the same heroes with the sides swapped.</summary>
    /// <param name="guest">a hero who is in every match, also one whom no match draws; -1 for nobody</param>
    static int[] Deal(Content content, int seed, int match, int guest)
    {
        // The guest is left out so that he can't be drawn a second time. At least six others must
        // remain, or taking the seats below throws.
        int[] heroes = [.. Enumerable.Range(0, content.Heroes.Length).Where(i => LobbySystem.IsDrawn(i) && i != guest)];
        // Integer division gives a pair the same order: matches 0 and 1 shuffle with the seed
        // itself, 2 and 3 with seed + 1.
        new Random(seed + match / 2).Shuffle(heroes);
        // Replaces whoever was shuffled to the front. Seat 0 in an even match is seat 3 in the odd
        // one, so the guest changes sides like the others.
        if (guest >= 0) heroes[0] = guest;
        return match % 2 == 0 ? heroes[..Seats] : [.. heroes[(Seats / 2)..Seats], .. heroes[..(Seats / 2)]];
    }

    static void PrintHeroes(Content content, WatchedMatch[] matches)
    {
        Console.WriteLine("hero          matches  wins  damage  kills  deaths   gold");
        foreach (var played in ByHero(matches))
            Line($"{played.Key,2} {content.Heroes[played.Key].Folder,-10} {played.Count(),7} {Wins(played),4:0}% {Damage(played),7:0} {played.Average(p => p.Hero.Score.HeroKills),6:0.0} {played.Average(p => p.Hero.Score.Deaths),7:0.0} {played.Average(p => p.Hero.Coins),6:0}");
    }

    /// <summary>The mean, and where nine in ten are.</summary>
    static string Range(IEnumerable<float> scores)
    {
        float[] all = [.. scores.Order()];
        // Cuts a twentieth off both ends: of 100 sorted scores it shows those at 5 and 94, and of
        // fewer than 20 the lowest and the highest. Average would throw on an empty array, hence
        // the test.
        return all.Length == 0 ? "-" : string.Create(CultureInfo.InvariantCulture, $"{all.Average():0.0} ({all[all.Length / 20]:0.0} to {all[^(all.Length / 20 + 1)]:0.0})");
    }

    /// <summary>Whether bots behave like players; that shows in a few matches.</summary>
    static bool PrintConduct(WatchedMatch[] matches)
    {
        var heroes = matches.SelectMany(m => m.Heroes).ToList();
        int left = matches.Count(m => m.Winner == 0), lazy = heroes.Count(h => !h.Plays), idle = heroes.Count(h => h.Idle >= LongestIdle);
        // The divisions round down: 800 matches with six heroes allow 4800 / 500 = 9 exceptions,
        // and fewer than 500 heroes allow none. The goal for the sides counts as met below 40
        // matches.
        return Goal(matches.All(m => m.Winner >= 0), $"every match ends by a fallen palace: {matches.Count(m => m.Winner < 0)} did not")
            // In hundreds of matches there is one who is never hurt, or never gets away, or waits long for his chance at a tower.
            & Goal(lazy <= heroes.Count / OneMayStay, $"every bot levels, buys, recalls and fights, but for one in {OneMayStay}: {lazy} of {heroes.Count} did not")
            & Goal(idle <= heroes.Count / OneMayStay, $"nobody idles for {LongestIdle} s, but for one in {OneMayStay}: {idle} did, the longest for {heroes.Max(h => h.Idle):0} s")
            & Goal(Math.Max(left, matches.Length - left) <= 0.7 * matches.Length || matches.Length < 40, $"no side wins more than 70 %: left {left}, right {matches.Length - left}")
            & Goal(Share(matches, 8, 20) >= 0.9, $"nine matches in ten take 8 to 20 minutes: {100 * Share(matches, 8, 20):0} %");
    }

    static bool PrintFairness(WatchedMatch[] matches)
    {
        var minutes = matches.Select(m => m.Minutes).Order().ToList();
        var heroes = ByHero(matches).ToList();
        var sieges = matches.Select(m => m.Siege).Order().ToList();
        // Rounds the place down: of 800 sorted matches, 0.05 reads the one at 39 and 0.95 the one
        // at 759.
        double At(double share) => minutes[(int)(share * (minutes.Count - 1))];
        return Goal(Share(matches, 8, 15) >= 0.9, $"nine matches in ten take 8 to 15 minutes: {100 * Share(matches, 8, 15):0} %; shortest {minutes[0]:0.0}, 5 % {At(0.05):0.0}, half {At(0.5):0.0}, 95 % {At(0.95):0.0}, longest {minutes[^1]:0.0}")
            & Goal(sieges[sieges.Count / 10] >= LeastSiege, $"nine palaces in ten hold out for {LeastSiege} s: {sieges[sieges.Count / 10]:0.0} s, half of them {sieges[sieges.Count / 2]:0.0} s")
            & Goal(heroes.All(h => Wins(h) is >= 40 and <= 60), $"every hero wins 40 to 60 %: {heroes.Min(Wins):0} to {heroes.Max(Wins):0} %")
            & Goal(heroes.All(h => Damage(h) is >= LeastDamage and <= MostDamage), $"every hero deals {LeastDamage} to {MostDamage} damage: {heroes.Min(Damage):0} to {heroes.Max(Damage):0}");
    }

    /// <summary>Whether anybody who deals damage is felled at once by another one.</summary>
    static bool PrintDuels(Content content, int level, int pieces)
    {
        var duels = Duel.All(content, level, pieces);
        // The three worst cases are looked for separately and may be three different pairs.
        DuelResult hit = duels.MaxBy(d => d.HardestHit), second = duels.MaxBy(d => d.WorstSecond), shortest = duels.MinBy(d => d.Seconds);
        string Pair(DuelResult duel) => $"{content.Heroes[duel.Attacker].Folder} against {content.Heroes[duel.Victim].Folder}";
        return Goal(hit.HardestHit <= 0.3, $"level {level}: no hit takes more than 30 % of a life: {100 * hit.HardestHit:0} %, {Pair(hit)}")
            & Goal(second.WorstSecond <= 0.7, $"level {level}: no second takes more than 70 %: {100 * second.WorstSecond:0} %, {Pair(second)}")
            & Goal(shortest.Seconds >= 4, $"level {level}: a duel takes 4 s at least: {shortest.Seconds:0.0} s, {Pair(shortest)}; half of them {duels.Select(d => d.Seconds).Order().ElementAt(duels.Length / 2):0.0} s");
    }

    /// <summary>
    /// Puts a hero's matches on either team into one group. A match without a winner has a negative
    /// Winner and so counts as lost for both teams; a hero who didn't play has no group and isn't
    /// judged.
    /// </summary>
    static IEnumerable<IGrouping<int, (WatchedHero Hero, bool Won)>> ByHero(WatchedMatch[] matches) =>
        matches.SelectMany(m => m.Heroes.Select(h => (Hero: h, Won: h.Team == m.Winner))).GroupBy(p => p.Hero.Index).OrderBy(g => g.Key);

    static double Wins(IEnumerable<(WatchedHero Hero, bool Won)> played) => 100 * played.Average(p => p.Won ? 1 : 0);
    static double Damage(IEnumerable<(WatchedHero Hero, bool Won)> played) => played.Average(p => p.Hero.Score.TotalDamage.ToDouble());
    static double Share(WatchedMatch[] matches, double from, double to) => matches.Average(m => m.Minutes >= from && m.Minutes <= to ? 1 : 0);

    static bool Goal(bool isMet, FormattableString text)
    {
        Console.Write(isMet ? "ok      " : "missed  ");
        Line(text);
        return isMet;
    }

    /// <summary>
    /// Takes a FormattableString because a plain interpolated string would already have been
    /// formatted with the machine's culture.
    /// </summary>
    static void Line(FormattableString text) => Console.WriteLine(text.ToString(CultureInfo.InvariantCulture));
}
