/*
 * Finds mistakes in the JSON tables of the screens and describes each with its place. The
 * constructor gathers what the tables may refer to: the texts, the pieces of the art sheets and a
 * renderer. Run compares each file with its formatted form, then expands the parts and states of
 * each screen and lets Check walk through the resulting widgets. RunCheck turns the exceptions
 * typical of a bad table into messages, so that the remaining parts and states are still checked.
 * The steps share one set of problems, which Run sorts at the end.
 */
using System.Text.Json.Nodes;
using System.Text.RegularExpressions;
using System.Xml.Linq;
using Velmora.Running;
using Velmora.Screen.Looks;
using Velmora.Screen.Pictures;
using Velmora.Screen.Puppets;

namespace Velmora.Screen.Tables;

/// <summary>
/// Checks that everything named in the tables of the screens exists: parts, widgets, looks, styles and terms.
/// </summary>
public sealed partial class ScreenCheck
{
    /// <summary>A look that the match draws itself.</summary>
    const string Garden = "field";

    readonly string folder;
    readonly TextTable texts;
    readonly ILookRenderer renderer;
    /// <summary>
    /// The problems are a set because the same widget turns up in several parts and states, but its
    /// message should appear once.
    /// </summary>
    readonly HashSet<string> pieces, problems = [];

    /// <param name="data">the folder of all game data, which must be readable</param>
    /// <param name="createRenderer">creates the renderer for the art in that folder</param>
    public ScreenCheck(string data, Func<ArtFiles, PuppetFiles, ILookRenderer> createRenderer)
    {
        string art = Path.Combine(data, "art"), heroes = Path.Combine(data, "heroes");
        folder = Path.Combine(data, "screens");
        texts = new(Path.Combine(data, "texts"), heroes);
        var files = new ArtFiles(art, heroes: heroes);
        this.renderer = createRenderer(files, new(files));
        var sheets = LookCache.Sheets.Select(sheet => Path.Combine(art, sheet + ".svg"));
        // A sheet without a file is skipped, so looks that name its pieces are reported as
        // missing.
        pieces = [.. sheets.Where(File.Exists).SelectMany(PiecesOf)];
    }

    /// <summary>Formats all tables.</summary>
    public static void FormatTables(string data)
    {
        foreach (string file in Directory.GetFiles(Path.Combine(data, "screens"), "*.json"))
        {
            string table = File.ReadAllText(file), formatted = TableWriter.Write(table);
            // A table that is already formatted isn't written, so its file stays untouched.
            if (formatted != table) File.WriteAllText(file, formatted);
        }
    }

    /// <returns>an error message for each problem, with file, line and fix</returns>
    public IEnumerable<string> Run()
    {
        foreach (string file in Directory.GetFiles(folder, "*.json"))
        {
            string table = File.ReadAllText(file), formatted = TableWriter.Write(table);
            if (table == formatted) continue;
            var linePairs = table.Split('\n').Zip(formatted.Split('\n'));
            // Counts the equal lines from the top: if two agree and the third differs, the result
            // is 3. Zip ends with the shorter text, so if one text is the beginning of the other,
            // this is the line after the shorter one.
            int line = linePairs.TakeWhile(static pair => pair.First == pair.Second).Count() + 1;
            problems.Add($"data/screens/{Path.GetFileName(file)}:{line}: each widget needs a line of its own, "
                + "so that diffs are readable; `velmora check --tidy` formats the file");
        }
        var screens = new Screens(folder, texts);
        foreach (string screen in screens.Names)
        {
            var table = new ScreenTable(folder, screen);
            foreach (string part in table.Parts)
                RunCheck(table, () => Check(table, table.CreatePart(part, samples: true)));
            // The null stands for the screen without a state.
            foreach (string? state in table.States.Prepend(null))
                RunCheck(table, () =>
                {
                    Check(table, table.CreateTree(state));
                    // The tree is only JSON. Building its nodes also finds values that can't be
                    // converted, such as an "at" with fewer than four numbers.
                    screens.Build(screen, state, samples: true);
                });
        }
        return problems.Order(StringComparer.Ordinal);
    }

    /// <summary>Returns the pieces of a sheet: the elements that have a position on it.</summary>
    static IEnumerable<string> PiecesOf(string sheet) =>
        XDocument.Load(sheet).Root!.Elements().Where(part => part.Attribute("data-rect") != null)
            .Select(part => (string?)part.Attribute("id") ?? "");

    /// <summary>
    /// The messages of ScreenTable's InvalidDataException already begin with file and line. The
    /// other types, such as those from a missing or wrongly typed value, carry no place, so they
    /// get the line of "widgets". Other exceptions end the run.
    /// </summary>
    void RunCheck(ScreenTable table, Action check)
    {
        try { check(); }
        catch (InvalidDataException exception) { problems.Add(exception.Message); }
        catch (Exception exception) when (exception is FormatException or InvalidOperationException
            or NullReferenceException or ArgumentException)
        {
            problems.Add($"{table.GetLocation("widgets")}: {exception.Message}");
        }
    }

    void Check(ScreenTable table, JsonObject widget)
    {
        if ((string?)widget["look"] is { Length: > 0 } look && !HasArtFor(look.StartsWith("cells/") ? look[6..] : look))
            problems.Add($"{table.GetLocation(look)}: there is no look \"{look}\"");
        // CreateStyle in Screens silently uses "body" for an unknown style, so a misspelt name
        // would only show as a wrong font.
        if ((string?)widget["style"] is { } style && !table.Styles.ContainsKey(style))
        {
            string styles = string.Join(", ", table.Styles.Select(s => s.Key));
            problems.Add($"{table.GetLocation(style)}: parts.json has no style \"{style}\"; it has {styles}");
        }
        if ((string?)widget["text"] is { } text)
        {
            var unknown = text.Split('|').Where(term => texts.Find(term) == "");
            // A term is looked up as written, then without its colour tags: "<red>Gold" passes if
            // there is a row for "Gold". Terms without letters, such as "12", need no row. That
            // test comes first, so term[0] is never read from an empty term.
            foreach (string term in unknown.Select(term => ColourTag().Replace(term, "")))
                if (term.Any(char.IsLetter) && term[0] is not ('[' or '\'') && texts.Find(term) == "")
                    problems.Add($"{table.GetLocation(text)}: no row of data/texts has the words for \"{term}\"; "
                        + $"add one, or write [{term}] when it is a sample, "
                        + $"'{term}' when it is the same in every language");
        }
        // A list without sample rows has no children yet, so the part for its rows is checked
        // directly.
        if ((string?)widget["row"] is { } row && widget["kids"] == null) Check(table, table.CreatePart(row));
        foreach (var child in widget["kids"] as JsonArray ?? []) Check(table, child!.AsObject());
    }

    /// <summary>Whether there is art for a look.</summary>
    public bool HasArtFor(string text)
    {
        var look = Look.Of(text);
        // Pieces must be on a sheet, and stills must be drawable unless the match draws them.
        // Other kinds pass unchecked.
        return look.Kind switch
        {
            LookKind.Piece => pieces.Contains(look.Value),
            LookKind.Still => look.Category == Garden || renderer.CanDraw(look),
            _ => true
        };
    }

    [GeneratedRegex("<[^>]*>")] private static partial Regex ColourTag();
}
