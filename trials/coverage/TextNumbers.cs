using System.Globalization;
using System.Text.Json;
using System.Text.RegularExpressions;
using Velmora.Sim;

namespace Velmora.Trials;

/// <summary>
/// The numbers in the description of an equipment skill or passive, for a hero of level 10. For example, 8 % is 0.08,
/// and "40 to 82" is 67. Cases must use all of these numbers, and every duration in the text must be observed.
/// </summary>
sealed partial class TextNumbers
{
    /// <summary>The share of all levels that a hero of level 10 has reached.</summary>
    const double LevelProgress = 9 / 14.0;

    static readonly JsonDocumentOptions jsonOptions =
        new() { CommentHandling = JsonCommentHandling.Skip, AllowTrailingCommas = true };
    static readonly Lazy<Dictionary<string, string>> texts = new(static () =>
        File.ReadLines(Path.Combine(DataFolder.Find(), "texts", "game.tsv"))
            .Select(static line => line.Split('\t')).Where(static row => row.Length > 2)
            .DistinctBy(static row => row[0]).ToDictionary(static row => row[0], static row => row[2]));
    static readonly Lazy<JsonDocument> skills = new(static () =>
        JsonDocument.Parse(File.ReadAllText(Path.Combine(DataFolder.Find(), "equipment", "skills.json")), jsonOptions));

    readonly List<double> numbers = [], seconds = [];
    readonly HashSet<int> readIndices = [];
    readonly List<Measures> measures = [];

    // Times after "within", "above" and "After" are conditions, not durations.
    [GeneratedRegex(@"(?<given>(within|above|After) [\d.]+ s\b)|(?<seconds>[\d.]+) s\b|" +
        @"(?<from>\d+(\.\d+)?)(%? to (?<to>[\d.]+))?(?<share>%?)")]
    private static partial Regex Claims { get; }

    TextNumbers(string text)
    {
        Text = text;
        foreach (Match claim in Claims.Matches(text))
        {
            if (claim.Groups["given"].Success) continue;
            if (claim.Groups["seconds"].Success) seconds.Add(ParseNumber(claim, "seconds"));
            else
            {
                double firstLevelValue = ParseNumber(claim, "from");
                double lastLevelValue = claim.Groups["to"].Success ? ParseNumber(claim, "to") : firstLevelValue;
                double number = firstLevelValue + (lastLevelValue - firstLevelValue) * LevelProgress;
                numbers.Add(claim.Groups["share"].Length > 0 ? number / 100 : number);
            }
        }
    }

    public static TextNumbers Of(Content content, EquipSkillName skill, int commodity)
    {
        string passive = skills.Value.RootElement.GetProperty(skill.ToString()).GetProperty("Passive").GetString()!;
        string name = content.Assets.All<CommodityInfo>().First(info => info.Index == commodity).Name;
        return new(texts.Value.GetValueOrDefault(name + passive + "描述") ?? texts.Value[passive + "描述"]);
    }

    /// <summary>Reads the description of a hero's passive.</summary>
    public static TextNumbers Of(HeroInfo hero) => new(SkillTextCheck.GetDescription(hero, SkillTextCheck.Passive));

    public string Text { get; }

    /// <summary>Returns measurements for another scene.</summary>
    public Measures CreateMeasures()
    {
        measures.Add(new());
        return measures[^1];
    }

    public double this[int place]
    {
        get
        {
            readIndices.Add(place);
            return numbers[place];
        }
    }

    /// <summary>Returns what the cases have left out of the text.</summary>
    public IEnumerable<string> FindUnproven() =>
        Enumerable.Range(0, numbers.Count).Where(place => !readIndices.Contains(place))
            .Select(place => $"no case uses {numbers[place]:0.##}: add t[{place}] to trials/coverage/EquipmentCases.cs")
            .Concat(seconds.Where(time => !measures.Exists(seen => seen.HasSeconds(time)))
                .Select(static time => $"nothing lasts {time:0.##} s in its cases"));

    static double ParseNumber(Match claim, string name) =>
        double.Parse(claim.Groups[name].ValueSpan, CultureInfo.InvariantCulture);
}
