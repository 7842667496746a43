using System.Text;
using System.Text.Json;

namespace Velmora.Screen.Tables;

/// <summary>
/// Formats the table of a screen: each widget, part, sample and change gets a line, so
/// that diffs are readable. Texts, numbers, comments and blank lines stay as they are.
/// </summary>
public ref struct TableWriter
{
    readonly ReadOnlySpan<byte> table;
    readonly StringBuilder written = new();
    Utf8JsonReader reader;

    TableWriter(ReadOnlySpan<byte> table)
    {
        this.table = table;
        reader = new(table, new() { CommentHandling = JsonCommentHandling.Allow, AllowTrailingCommas = true });
    }

    public static string Write(string table)
    {
        var writer = new TableWriter(Encoding.UTF8.GetBytes(table));
        writer.Next();
        writer.Value(levels: 1, indent: 0);
        return writer.written.Append('\n').ToString();
    }

    /// <returns>the number of line breaks before the next token</returns>
    int Next()
    {
        int end = (int)reader.BytesConsumed;
        if (reader.TokenType == JsonTokenType.Comment) end--;           // a comment includes its line break
        reader.Read();
        return table[end..(int)reader.TokenStartIndex].Count((byte)'\n');
    }

    readonly void Copy()
    {
        var token = table[(int)reader.TokenStartIndex..(int)reader.BytesConsumed];
        written.Append(Encoding.UTF8.GetString(token).TrimEnd());
    }

    /// <param name="levels">number of nested levels, from this value on, whose entries get a line each</param>
    void Value(int levels, int indent)
    {
        Copy();
        if (reader.TokenType is not (JsonTokenType.StartObject or JsonTokenType.StartArray)) return;
        bool isObject = reader.TokenType == JsonTokenType.StartObject;
        bool hasLines = levels > 0 && HasFields(reader);
        bool wasComment = false;
        if (hasLines) indent++;
        int comma = 0;
        for (int lines = Next();
            reader.TokenType is not (JsonTokenType.EndObject or JsonTokenType.EndArray);
            lines = Next())
        {
            bool isComment = reader.TokenType == JsonTokenType.Comment;
            if (!isComment && comma > 0) written.Insert(comma, ',');
            bool beginsLine = isComment ? lines > 0 : hasLines || wasComment;
            if (beginsLine) NewLine(isAfterBlank: lines > 1 && written[^1] is not ('{' or '['), indent);
            else if (isObject || comma > 0) written.Append(' ');
            wasComment = isComment;
            if (isComment)
            {
                Copy();
                continue;
            }
            string? name = null;
            if (isObject)
            {
                name = reader.GetString();
                Copy();                     // the name includes its colon
                written.Append(' ');
                Next();
            }
            int innerLevels = levels > 1 ? levels - 1 : name switch
            {
                "states" => 2,
                "parts" or "styles" or "widgets" or "kids" or "rows" => 1,
                _ => 0
            };
            Value(innerLevels, indent);
            comma = written.Length;
        }
        if (hasLines || wasComment) NewLine(isAfterBlank: false, indent - 1);
        else if (isObject && comma > 0) written.Append(' ');
        Copy();
    }

    readonly void NewLine(bool isAfterBlank, int indent) =>
        written.Append(isAfterBlank ? "\n\n" : "\n").Append(' ', 2 * indent);

    /// <summary>
    /// Whether a value contains fields. Lists of numbers and of empty samples don't, so they stay on one line.
    /// </summary>
    static bool HasFields(Utf8JsonReader ahead)
    {
        int depth = ahead.CurrentDepth;
        for (ahead.Read(); ahead.CurrentDepth > depth; ahead.Read())
            if (ahead.TokenType == JsonTokenType.PropertyName) return true;
        return false;
    }
}
