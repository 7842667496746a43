/*
 * Collects the terms of the text tables in one set, then looks up in it the names that the game
 * data uses. ReadTable also checks each row by itself: its cells, duplicates, placeholders,
 * numbers and missing translations. Order matters, because a name is only found if its table has
 * been read before: the common tables come first, and each hero's table comes just before that
 * hero's names.
 */
using System.Text.RegularExpressions;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Checks that every name in the data has texts in all languages.</summary>
sealed partial class TextCheck(DataFolder data, PrototypeReader prototypes, Content content)
{
    const int ColumnCount = 6;
    const string CommonFile = "texts/game.tsv";

    /// <summary>Word in the note of a row which says that other languages use the English word, too.</summary>
    const string SameWord = "shared";

    /// <summary>
    /// Shared by all tables, so a term may stand in only one of them. Apart from the heading
    /// "term", a second row with the same term is reported.
    /// </summary>
    readonly HashSet<string> terms = [];

    public void Run()
    {
        ReadTable(CommonFile);
        ReadTable("texts/screens.tsv");
        ReadTable("texts/pethome.tsv");
        foreach (var mode in Enum.GetValues<MatchModeType>().Select(MatchMode.Of))
        {
            // A mode with a credit requirement also shows the requirement's name and its refusal,
            // so these need rows as well.
            string[] texts = mode.CreditRequirement is { } rule ? [mode.Name, rule.Refusal, rule.Name] : [mode.Name];
            foreach (string text in texts)
                if (!terms.Contains(text))
                    data.Errors.Add($"data/{CommonFile}: no row has the words for \"{text}\", "
                        + "which a match mode shows; add one");
        }
        foreach (var hero in content.Heroes)
        {
            var node = data.Read($"heroes/{hero.Folder}/hero.json");
            // Passing the node makes a missing table an error of this hero instead of an
            // exception, and turns off the search for untranslated words in this table.
            ReadTable($"heroes/{hero.Folder}/words.tsv", node);
            RequireText(node["HeroName"] ?? node, hero.HeroName);
            for (int i = 0; i < hero.Skins.Length; i++) RequireText(node["Skins"]!.Items[i], hero.Skins[i].Name);
            for (int i = 0; i < hero.Skills.Length; i++)
                RequireText(node["Skills"]!.Items[i], hero.Skills[i].Name, hero.Skills[i].Name + "描述");
        }
        // By now the tables of all heroes have been read, so a unit's name may come from any of
        // them. Units with an empty name are skipped.
        foreach (var unit in data.Assets.All<EntityPrototype>())
            if (unit.GetNote("Name") is { Length: > 0 } name) RequireText(prototypes.FindSource(unit, "Name"), name);
        // A missing name becomes "", which is never in the set because rows with a blank term are
        // rejected. So it is reported, too.
        foreach (var (_, node) in data.Read("equipment/heirlooms.json").Fields)
            RequireText(node, node["Name"]?.Text ?? "");
        foreach (var task in data.Read("online/tasks.json")["challenges"]?.Items ?? [])
            RequireText(task, task["name"]?.Text ?? "");
        foreach (var pack in data.Read("emoticons.json").Items)
            foreach (var entry in (DataNode[])[pack, .. pack["emoticons"]?.Items ?? []])
                RequireText(entry, entry["name"]?.Text ?? "");
        foreach (string table in (string[])["pethome/pethome.json", "pethome/collections.json"])
            RequireTexts(data.Read(table));
        var skills = data.Read("equipment/skills.json");
        foreach (var (_, node) in data.Read("equipment/commodities.json").Fields)
        {
            string name = node["Name"]?.Text ?? "";
            RequireText(node, name);
            foreach (var skill in node["EquipSkills"]?.Items ?? [])
            {
                if (skills[skill.Text]?["Passive"]?.Text is not { } passive) continue;
                // A passive can have one description for all items or one for each item. For the
                // item A with the passive B, "B描述" is enough; without that row, "AB描述" is
                // required.
                string description = terms.Contains(passive + "描述") ? passive : name + passive + "描述";
                RequireText(node, passive, description);
            }
        }
    }

    void ReadTable(string path, DataNode? reference = null)
    {
        if (reference != null && !data.RequireFile(reference, path)) return;
        int lineNumber = 0;
        foreach (string line in File.ReadLines(Path.Combine(data.Root, path)))
        {
            lineNumber++;
            string[] cells = line.Split('\t');
            // The first test must come first, because the later ones rely on six cells; only the
            // note may be empty. Each row gets at most one message. A row that fails here isn't
            // added to the terms, so names that need it are reported as well. For descriptions,
            // the part of the note after " = " is compared like another language, or the whole
            // note if it has no " = ".
            if (cells.Length != ColumnCount || cells[..5].Any(string.IsNullOrWhiteSpace))
                ReportLine($"a row needs {ColumnCount} cells separated by tabs: the term, four languages and a note; "
                    + $"this one has {cells.Count(c => c.Length > 0)}");
            else if (!terms.Add(cells[0]) && cells[0] != "term")
                ReportLine($"{cells[0]} is listed twice; choose another name");
            else if (cells[1..5].Select(GetPlaceholders).Distinct().Count() > 1)
                ReportLine("the same {0} and {names} must appear in all languages");
            else if (cells[0].EndsWith("描述") && GetTexts(cells).Select(GetNumbers).Distinct().Count() > 1)
                ReportLine("the same numbers must appear in all languages");
            else if (reference == null && WordPattern().IsMatch(cells[2]) && cells[3..5].Contains(cells[2])
                && !cells[5].Split(" = ")[0].Contains(SameWord))
                ReportLine($"\"{cells[2]}\" isn't translated; write \"{SameWord}\" in its note "
                    + "if other languages use the English word, too");

            void ReportLine(string fix) => data.Errors.Add($"data/{path}:{lineNumber}: {fix}");
        }
    }

    /// <summary>
    /// Repeats are dropped and the rest is sorted, so languages may order and repeat placeholders
    /// freely: "{0} of {1}" and "{1}: {0}, {0}" both give "{0} {1}".
    /// </summary>
    static string GetPlaceholders(string text) =>
        string.Join(' ', PlaceholderPattern().Matches(text).Select(m => m.Value).Distinct().Order());

    [GeneratedRegex(@"\{\w[^}]*\}")]
    private static partial Regex PlaceholderPattern();

    /// <summary>Returns the text in all languages, also in simplified Chinese, which follows the note.</summary>
    static IEnumerable<string> GetTexts(string[] cells) => cells[1..5].Append(cells[5].Split(" = ", 2)[^1]);

    /// <summary>Returns the numbers in a description, in the same format for all languages.</summary>
    static string GetNumbers(string text) =>
        string.Join(' ', NumberPattern().Matches(PlaceholderPattern().Replace(text, ""))
            .Select(static match => match.Value.Replace(',', '.')).Except(spokenNumbers).Order());

    /// <summary>Numbers that some languages write as words, such as "half a second".</summary>
    static readonly string[] spokenNumbers = ["1", "0.5", "0.25"];

    /// <summary>
    /// The percent sign belongs to the number only if it follows directly, so "20%" and "20 %"
    /// count as different. GetNumbers turns a comma into a point, which makes "1,5" equal to "1.5".
    /// </summary>
    [GeneratedRegex(@"\d+([.,]\d+)?%?")]
    private static partial Regex NumberPattern();

    /// <summary>A word of at least four letters. Shorter ones are units and symbols.</summary>
    [GeneratedRegex(@"\p{L}{4}")]
    private static partial Regex WordPattern();

    /// <summary>Checks all Chinese texts in the pet home's data, because all of them are displayed.</summary>
    void RequireTexts(DataNode node)
    {
        // One character above the limit is enough to require a row for the whole text. The calls
        // below go through nested nodes; names of fields aren't checked.
        if (node.IsText && node.Text.Any(static letter => letter > 0x2E80)) RequireText(node, node.Text);
        foreach (var (_, value) in node.Fields) RequireTexts(value);
        foreach (var item in node.Items) RequireTexts(item);
    }

    void RequireText(DataNode node, params ReadOnlySpan<string> names)
    {
        bool isOfHero = node.File.StartsWith("data/heroes/");
        // The table is only used in the message: for data/heroes/X/hero.json it is
        // data/heroes/X/words.tsv. The lookup itself accepts a term from any table read so far.
        string table = isOfHero ? node.File[..node.File.LastIndexOf('/')] + "/words.tsv" : "data/" + CommonFile;
        foreach (string name in names)
            if (!terms.Contains(name))
                data.ReportError(node, $"no row in {table} has the words for \"{name}\"; add one");
    }
}
