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
    readonly StringBuilder output = new();
    Utf8JsonReader reader;

    TableWriter(ReadOnlySpan<byte> table)
    {
        this.table = table;
        reader = new(table, new() { CommentHandling = JsonCommentHandling.Allow, AllowTrailingCommas = true });
    }

    public static string Write(string table)
    {
        var writer = new TableWriter(Encoding.UTF8.GetBytes(table));
        writer.ReadToken();
        writer.WriteValue(levels: 1, indent: 0);
        return writer.output.Append('\n').ToString();
    }

    /// <returns>the number of line breaks before the next token</returns>
    int ReadToken()
    {
        int end = (int)reader.BytesConsumed;
        if (reader.TokenType == JsonTokenType.Comment) end--;           // a comment includes its line break
        reader.Read();
        return table[end..(int)reader.TokenStartIndex].Count((byte)'\n');
    }

    readonly void CopyToken()
    {
        var token = table[(int)reader.TokenStartIndex..(int)reader.BytesConsumed];
        output.Append(Encoding.UTF8.GetString(token).TrimEnd());
    }

    /// <param name="levels">number of nested levels, from this value on, whose entries get a line each</param>
    void WriteValue(int levels, int indent)
    {
        CopyToken();
        if (reader.TokenType is not (JsonTokenType.StartObject or JsonTokenType.StartArray)) return;
        bool isObject = reader.TokenType == JsonTokenType.StartObject;
        bool hasLines = levels > 0 && HasFields(reader);
        bool wasComment = false;
        if (hasLines) indent++;
        int commaPosition = 0;
        for (int lineBreaks = ReadToken();
            reader.TokenType is not (JsonTokenType.EndObject or JsonTokenType.EndArray);
            lineBreaks = ReadToken())
        {
            bool isComment = reader.TokenType == JsonTokenType.Comment;
            // A comment can stand between a value and the next one. The comma belongs behind the value.
            if (!isComment && commaPosition > 0) output.Insert(commaPosition, ',');
            bool beginsLine = isComment ? lineBreaks > 0 : hasLines || wasComment;
            if (beginsLine) NewLine(isAfterBlank: lineBreaks > 1 && output[^1] is not ('{' or '['), indent);
            else if (isObject || commaPosition > 0) output.Append(' ');
            wasComment = isComment;
            if (isComment)
            {
                CopyToken();
                continue;
            }
            string? name = null;
            if (isObject)
            {
                name = reader.GetString();
                CopyToken();                     // the name includes its colon
                output.Append(' ');
                ReadToken();
            }
            int innerLevels = levels > 1 ? levels - 1 : name switch
            {
                "states" => 2,
                "parts" or "styles" or "widgets" or "kids" or "rows" => 1,
                _ => 0
            };
            WriteValue(innerLevels, indent);
            commaPosition = output.Length;
        }
        if (hasLines || wasComment) NewLine(isAfterBlank: false, indent - 1);
        else if (isObject && commaPosition > 0) output.Append(' ');
        CopyToken();
    }

    readonly void NewLine(bool isAfterBlank, int indent) =>
        output.Append(isAfterBlank ? "\n\n" : "\n").Append(' ', 2 * indent);

    /// <summary>
    /// Whether a value contains fields. Lists of numbers and of empty samples don't, so they stay on one line.
    /// </summary>
    static bool HasFields(Utf8JsonReader copy)
    {
        int depth = copy.CurrentDepth;
        for (copy.Read(); copy.CurrentDepth > depth; copy.Read())
            if (copy.TokenType == JsonTokenType.PropertyName) return true;
        return false;
    }
}
