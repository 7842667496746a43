using System.Reflection;
using System.Reflection.Metadata;
using System.Reflection.Metadata.Ecma335;
using System.Text.RegularExpressions;

namespace Velmora.Tools;

/// <summary>Finds texts that neither code nor data uses, to save the work of translating them.</summary>
static unsafe partial class UnusedTexts
{
    /// <summary>
    /// The key of a skill's description is the skill's name and this word. For the passive of a piece of equipment, the
    /// key is the name of the equipment, the name of the passive and this word.
    /// </summary>
    const string Description = "描述";

    [GeneratedRegex("\"([^\"\n]*)\"")]
    private static partial Regex QuotedText { get; }

    /// <summary>
    /// The number in an error code of an external service, such as LBM100006. The program only contains the letters,
    /// and adds the number at run time.
    /// </summary>
    [GeneratedRegex("(?<=^[A-Z]+)\\d+$")]
    private static partial Regex ErrorNumber { get; }

    /// <param name="dataFolder">the data folder</param>
    public static IEnumerable<string> Find(string dataFolder)
    {
        var game = typeof(Client.Core.DataCheck).Assembly;
        var gameAssemblies = game.GetReferencedAssemblies()
            .Where(static part => part.Name!.StartsWith("velmora", StringComparison.OrdinalIgnoreCase));
        HashSet<string> texts =
            [.. gameAssemblies.Select(Assembly.Load).Append(game).SelectMany(ReadTexts),
                .. FindFiles("*.json").SelectMany(ReadTexts)];
        foreach (string table in FindFiles("*.tsv"))
            foreach (var (number, row) in File.ReadLines(table).Index().Skip(1))
            {
                string term = row.Split('\t')[0];
                string relativePath = Path.GetRelativePath(dataFolder, table).Replace('\\', '/');
                if (!IsUsed(term))
                    yield return $"data/{relativePath}:{number + 1}: \"{term}\" isn't used; delete the row";
            }

        IEnumerable<string> FindFiles(string kind) =>
            Directory.EnumerateFiles(dataFolder, kind, SearchOption.AllDirectories).Order(StringComparer.Ordinal);

        bool IsUsed(string term) =>
            texts.Contains(ErrorNumber.Replace(term, "")) || term.EndsWith(Description)
                && IsNameOrPair(term[..^Description.Length]);

        bool IsNameOrPair(string name) =>
            Enumerable.Range(0, name.Length)
                .Any(end => (end == 0 || texts.Contains(name[..end])) && texts.Contains(name[end..]));
    }

    /// <summary>
    /// Returns all texts in an assembly, and the names of its constants, because some texts are looked up by the name
    /// of an enum value.
    /// </summary>
    static List<string> ReadTexts(Assembly assembly)
    {
        var texts = new List<string>();
        if (!assembly.TryGetRawMetadata(out byte* start, out int length)) return texts;
        var metadata = new MetadataReader(start, length);
        var handle = metadata.GetNextHandle(default(UserStringHandle));
        while (!handle.IsNil)
        {
            texts.Add(metadata.GetUserString(handle));
            handle = metadata.GetNextHandle(handle);
        }
        foreach (var field in metadata.FieldDefinitions.Select(metadata.GetFieldDefinition))
            if (field.Attributes.HasFlag(FieldAttributes.Literal)) texts.Add(metadata.GetString(field.Name));
        return texts;
    }

    static IEnumerable<string> ReadTexts(string file) =>
        QuotedText.Matches(File.ReadAllText(file)).SelectMany(static text => text.Groups[1].Value.Split('|'));
}
