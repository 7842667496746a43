using System.Globalization;
using System.Text.RegularExpressions;
using Velmora.Screen.Storage;
using Velmora.Sim;

namespace Velmora.Client.Core;

/// <summary>The numbers of the rules that texts name: "{renaming}" in <c>data/texts</c> is what a new name costs. So each stands once.</summary>
static unsafe partial class RuleNumbers
{
    static readonly IReadOnlyDictionary<string, Func<double>> all = new Dictionary<string, Func<double>>
    {
        ["quickCredit"] = static () => MatchMode.Of(MatchModeType.Matching).Gate!.Credit,
        ["rankedCredit"] = static () => MatchMode.Of(MatchModeType.Qualifying).Gate!.Credit,
        ["ladderCredit"] = static () => MatchMode.Of(MatchModeType.LadderMatching).Gate!.Credit,
        ["creditHours"] = static () => Credit.HoursOfPoint,
        ["creditForgiven"] = static () => Credit.MostForgiven,
        ["countedMinutes"] = static () => Prizes.Counted / 60,
        ["ladderStart"] = static () => TapLeaderboard.FirstScore,
        ["fromHouse"] = static () => HeroResult.FromHouse,
        ["raiseSeconds"] = static () => RuntimeConfig.RaiseUntil,
        ["bestLoser"] = static () => MatchScores.Comfort * 100,
        ["recallSeconds"] = static () => RuntimeConfig.RecallTime.ToFloat(),
        ["healSeconds"] = static () => Hero<Abilities>()->Recovery.TimeControl.Cooldown.ToFloat(),
        ["mostAttackSpeed"] = static () => Hero<CharacterData>()->BaseStats.AttackSpeedAddition.MaxValue.ToFloat() * 100,
        ["mostCooldown"] = static () => RuntimeConfig.MostCooldownReduction.ToFloat() * 100,
        ["renaming"] = static () => Rename.Cost,
        ["packCoins"] = static () => PaidGoods.PackCoins,
        ["cardDays"] = static () => CardPeriod.Days,
        ["cardVouchers"] = static () => double.Parse(new DataFolder(DataPath.Root).Read("online/tasks.json")["challenges"]!.Items
            .First(static task => task["challengeId"]?.Text == TaskConstants.MonthlyCard)["rewardAmount"]!.Text, CultureInfo.InvariantCulture),
        ["fullBowl"] = static () => Household.Full
    };

    /// <summary>In a note: the row's numbers are advice, a name or the law's, and stand in no rule.</summary>
    const string Own = "number";

    /// <summary>What equipment promises its trials measure.</summary>
    const string Measured = "描述";

    static T* Hero<T>() where T : unmanaged => GameData.Content.Assets.Find(GameData.Heroes[0].Prototype)!.Find<T>();

    public static string? Find(string name) => all.TryGetValue(name, out var number) ? Numbers.Exact(number()) : null;

    /// <summary>Whether all texts take the numbers of the rules from there.</summary>
    /// <param name="data">the folder of all the game's data</param>
    /// <returns>a line for each breach, with file, line and mend</returns>
    public static IEnumerable<string> Check(string data)
    {
        foreach (string file in Directory.GetFiles(Path.Combine(data, "texts"), "*.tsv").Order(StringComparer.Ordinal))
            foreach (var (number, row) in File.ReadLines(file).Index().Skip(1))
            {
                string[] cells = row.Split('\t');
                if (cells.Length < 6) continue;                                         // another check says so
                string place = $"data/texts/{Path.GetFileName(file)}:{number + 1}";
                string[] note = cells[5].Split(" = ", 2), shown = [note.Length > 1 ? note[1] : cells[0], .. cells[1..5]];
                foreach (var name in shown.SelectMany(static text => TextTable.Named.Matches(text)).Select(static name => name.Groups[1].Value).Distinct())
                    if (!all.ContainsKey(name)) yield return $"{place}: no number is called {{{name}}}; RuleNumbers.cs has {string.Join(", ", all.Keys)}";
                if (!cells[0].EndsWith(Measured) && !note[0].Contains(Own) && shown.Any(static text => Digit.IsMatch(Mark.Replace(text, ""))))
                    yield return $"{place}: whose number is this? One of the rules is written by its name, as {{renaming}}, which is a line of RuleNumbers.cs, "
                        + $"or as {{0}}, which code fills; if no rule has it, its note says \"{Own}\"";
            }
    }

    /// <summary>A 1 that stands alone is a word.</summary>
    [GeneratedRegex(@"[02-9]|\d\d")] private static partial Regex Digit { get; }

    /// <summary>What isn't read: places for values, colours and sizes.</summary>
    [GeneratedRegex(@"\{[^}]*\}|<[^>]*>")] private static partial Regex Mark { get; }
}
