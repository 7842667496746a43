using System.Reflection;
using System.Reflection.Metadata;
using System.Reflection.Metadata.Ecma335;
using System.Text.RegularExpressions;

namespace Velmora.Tools;

/// <summary>Names rows of words that neither code nor data asks for: translators would keep them up for nothing.</summary>
static unsafe partial class UnreadWords
{
    /// <summary>What a skill does stands under its name and this; what a piece's passive does, under the names of both and this.</summary>
    const string Description = "描述";

    [GeneratedRegex("\"([^\"\n]*)\"")]
    private static partial Regex Quoted { get; }

    /// <summary>Refusals of others come as numbers, which code puts behind letters: LBM100006.</summary>
    [GeneratedRegex("(?<=^[A-Z]+)\\d+$")]
    private static partial Regex Refusal { get; }

    /// <param name="data">the folder of all the game's data</param>
    public static IEnumerable<string> Find(string data)
    {
        var game = typeof(Client.Core.DataCheck).Assembly;
        var parts = game.GetReferencedAssemblies().Where(static part => part.Name!.StartsWith("velmora", StringComparison.OrdinalIgnoreCase));
        HashSet<string> asked = [.. parts.Select(Assembly.Load).Append(game).SelectMany(TextsOf), .. FilesOf("*.json").SelectMany(TextsOf)];
        foreach (string table in FilesOf("*.tsv"))
            foreach (var (number, row) in File.ReadLines(table).Index().Skip(1))
            {
                string term = row.Split('\t')[0], place = Path.GetRelativePath(data, table).Replace('\\', '/');
                if (!IsAsked(term)) yield return $"data/{place}:{number + 1}: nobody asks for \"{term}\"; take the row away";
            }

        IEnumerable<string> FilesOf(string kind) => Directory.EnumerateFiles(data, kind, SearchOption.AllDirectories).Order(StringComparer.Ordinal);

        bool IsAsked(string term) =>
            asked.Contains(Refusal.Replace(term, "")) || term.EndsWith(Description) && IsNamed(term[..^Description.Length]);

        bool IsNamed(string what) =>
            Enumerable.Range(0, what.Length).Any(end => (end == 0 || asked.Contains(what[..end])) && asked.Contains(what[end..]));
    }

    /// <summary>All that a part of the game may say, and the names of its constants: a state is called as it is looked up.</summary>
    static List<string> TextsOf(Assembly part)
    {
        var texts = new List<string>();
        if (!part.TryGetRawMetadata(out byte* start, out int length)) return texts;
        var metadata = new MetadataReader(start, length);
        for (var at = metadata.GetNextHandle(default(UserStringHandle)); !at.IsNil; at = metadata.GetNextHandle(at)) texts.Add(metadata.GetUserString(at));
        foreach (var field in metadata.FieldDefinitions.Select(metadata.GetFieldDefinition))
            if (field.Attributes.HasFlag(FieldAttributes.Literal)) texts.Add(metadata.GetString(field.Name));
        return texts;
    }

    static IEnumerable<string> TextsOf(string file) => Quoted.Matches(File.ReadAllText(file)).SelectMany(static text => text.Groups[1].Value.Split('|'));
}
