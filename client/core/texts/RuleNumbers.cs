using System.Globalization;
using System.Text.RegularExpressions;
using Velmora.Screen.Storage;
using Velmora.Sim;

namespace Velmora.Client.Core;

/// <summary>
/// Numbers of the rules that texts refer to by name: "{renaming}" in <c>data/texts</c> is the price of a new name. So
/// texts stay correct when a rule changes.
/// </summary>
static unsafe partial class RuleNumbers
{
    static readonly IReadOnlyDictionary<string, Func<double>> numbers = new Dictionary<string, Func<double>>
    {
        ["quickCredit"] = static () => MatchMode.Of(MatchModeType.Matching).CreditRequirement!.Credit,
        ["rankedCredit"] = static () => MatchMode.Of(MatchModeType.Qualifying).CreditRequirement!.Credit,
        ["ladderCredit"] = static () => MatchMode.Of(MatchModeType.LadderMatching).CreditRequirement!.Credit,
        ["creditHours"] = static () => Credit.HoursPerPoint,
        ["creditForgiven"] = static () => Credit.MaxRestoredCredit,
        ["countedMinutes"] = static () => RewardCalculator.MinCountedSeconds / 60,
        ["ladderStart"] = static () => TapLeaderboard.FirstScore,
        ["ladderPlayers"] = static () => MatchMode.Of(MatchModeType.LadderMatching).Seats,
        ["ladderTickets"] = static () => LadderRequirements.MinTickets,
        ["codeLength"] = static () => RoomProperties.AccessCodeLength,
        ["fromHouse"] = static () => HeroResult.GameStake,
        ["raiseSeconds"] = static () => RuntimeConfig.RaiseUntil,
        ["bestLoser"] = static () => MatchScores.ConsolationShare * 100,
        ["recallSeconds"] = static () => RuntimeConfig.RecallTime.ToFloat(),
        ["healSeconds"] = static () => GetHeroComponent<Abilities>()->Recovery.TimeControl.Cooldown.ToFloat(),
        ["mostAttackSpeed"] = static () =>
            GetHeroComponent<CharacterData>()->BaseStats.AttackSpeedAddition.MaxValue.ToFloat() * 100,
        ["mostCooldown"] = static () => RuntimeConfig.MaxCooldownReduction.ToFloat() * 100,
        ["soloTowers"] = static () => GameData.Content.Assets.Find<LanePaths>("map/lanes")!.TowerCount,
        ["soloDefeats"] = static () => CharacterData.SoloLives,
        ["topLevel"] = static () => CharacterData.MaxLevel + 1,
        ["renaming"] = static () => Rename.Cost,
        ["packCoins"] = static () => PurchaseDelivery.PackCoins,
        ["packHeroes"] = static () => PurchaseDelivery.PackHeroes.Length,
        ["packSkins"] = static () => PurchaseDelivery.PackSkins.Length,
        ["paymentMinutes"] = static () => BeginStarterPackPurchase.MaxPaymentTime.TotalMinutes,
        ["cardDays"] = static () => CardPeriod.Days,
        ["cardVouchers"] = static () =>
        {
            var tasks = new DataFolder(DataPath.Root).Read("online/tasks.json")["challenges"]!.Items;
            var card = tasks.First(static task => task["challengeId"]?.Text == TaskConstants.MonthlyCard);
            return double.Parse(card["rewardAmount"]!.Text, CultureInfo.InvariantCulture);
        },
        ["fullBowl"] = static () => PetHomeRules.FullBowl
    };

    /// <summary>
    /// This word in a text's note says that no rule defines the text's numbers, for example because they are advice or
    /// part of a name.
    /// </summary>
    const string UnrelatedNote = "number";

    /// <summary>
    /// The end of terms for descriptions of equipment. Their numbers aren't checked here, because the equipment trials
    /// check them.
    /// </summary>
    const string DescriptionSuffix = "描述";

    static T* GetHeroComponent<T>() where T : unmanaged =>
        GameData.Content.Assets.Find(GameData.Heroes[0].Prototype)!.Find<T>();

    public static string? Find(string name) =>
        numbers.TryGetValue(name, out var number) ? Numbers.FormatDecimal(number()) : null;

    /// <summary>Checks that texts refer to numbers of the rules by name instead of repeating them.</summary>
    /// <param name="data">the root folder of the data</param>
    /// <returns>one line per error with file, line and fix</returns>
    public static IEnumerable<string> Check(string data)
    {
        foreach (string file in Directory.GetFiles(Path.Combine(data, "texts"), "*.tsv").Order(StringComparer.Ordinal))
            foreach (var (number, row) in File.ReadLines(file).Index().Skip(1))
            {
                string[] cells = row.Split('\t');
                if (cells.Length < 6) continue;                                         // reported by another check
                string place = $"data/texts/{Path.GetFileName(file)}:{number + 1}";
                // The note may contain the text that players of simplified Chinese see.
                string[] note = cells[5].Split(" = ", 2);
                string[] texts = [note.Length > 1 ? note[1] : cells[0], .. cells[1..5]];
                var names = texts.SelectMany(static text => TextTable.PlaceholderPattern.Matches(text))
                    .Select(static match => match.Groups[1].Value).Distinct();
                foreach (string name in names)
                    if (!numbers.ContainsKey(name))
                        yield return $"{place}: unknown number {{{name}}}; "
                            + $"RuleNumbers.cs has {string.Join(", ", numbers.Keys)}";
                if (!cells[0].EndsWith(DescriptionSuffix) && !note[0].Contains(UnrelatedNote)
                    && texts.Any(static text => NumberPattern.IsMatch(MarkupPattern.Replace(text, ""))))
                    yield return $"{place}: where does this number come from? "
                        + "Write a number of the rules by its name in RuleNumbers.cs, such as {renaming},"
                        + $" or as {{0}} if code fills it in. If no rule has it, add \"{UnrelatedNote}\" to its note";
            }
    }

    /// <summary>Matches numbers, except for a single 1, which counts as a word.</summary>
    [GeneratedRegex(@"[02-9]|\d\d")] private static partial Regex NumberPattern { get; }

    /// <summary>Matches parts whose digits players don't see: placeholders, and tags for colours and sizes.</summary>
    [GeneratedRegex(@"\{[^}]*\}|<[^>]*>")] private static partial Regex MarkupPattern { get; }
}
