using System.Text;
using System.Text.Json;

namespace Velmora.Engine;

/// <summary>A value in a data file, with its position, so that every error can name file and line.</summary>
public sealed class DataNode
{
    public required string File { get; init; }
    public required int Line { get; init; }
    public required JsonTokenType Kind { get; init; }

    /// <summary>The text, number or boolean as written.</summary>
    public string Text { get; private init; } = "";

    /// <summary>Entries of an object, in their order.</summary>
    public List<(string Name, DataNode Value)> Fields { get; } = [];

    /// <summary>Entries of a list.</summary>
    public List<DataNode> Items { get; } = [];

    public bool IsObject => Kind == JsonTokenType.StartObject;
    public bool IsList => Kind == JsonTokenType.StartArray;
    public bool IsText => Kind == JsonTokenType.String;
    public bool IsNumber => Kind == JsonTokenType.Number;

    public DataNode? this[string name]
    {
        get
        {
            foreach (var (key, value) in Fields)
                if (key == name) return value;
            return null;
        }
    }

    /// <summary>
    /// Returns the value at the end of a path of field names and list indexes, or null. Data files can contain an
    /// object instead of a list, to override only some elements of an inherited list. The list index in the path is
    /// then skipped.
    /// </summary>
    public DataNode? Find(params ReadOnlySpan<string> path)
    {
        var node = this;
        foreach (string step in path)
        {
            var next = node.IsList ? node.Items.ElementAtOrDefault(int.Parse(step)) : node[step];
            if (next != null) node = next;
            else if (!node.IsObject || !int.TryParse(step, out _)) return null;
        }
        return node;
    }

    public override string ToString() => $"{File}:{Line}";

    /// <summary>Reads JSON with comments and trailing commas.</summary>
    /// <exception cref="DataException">The text isn't valid JSON. The message names the line.</exception>
    public static DataNode Parse(string file, byte[] text)
    {
        ReadOnlySpan<byte> json = text;
        if (json.StartsWith("\uFEFF"u8)) json = json[3..];
        var options = new JsonReaderOptions { CommentHandling = JsonCommentHandling.Skip, AllowTrailingCommas = true };
        var reader = new Utf8JsonReader(json, options);
        int line = 1, countedBytes = 0;
        try
        {
            if (!reader.Read()) throw new DataException($"{file}:1: the file is empty");
            return ReadNode(ref reader, json);
        }
        catch (JsonException exception)
        {
            throw new DataException($"{file}:{exception.LineNumber + 1}: {exception.Message.Split(" LineNumber")[0]}");
        }

        DataNode ReadNode(ref Utf8JsonReader reader, ReadOnlySpan<byte> jsonText)
        {
            int start = (int)reader.TokenStartIndex;
            line += jsonText[countedBytes..start].Count((byte)'\n');
            countedBytes = start;
            var node = new DataNode
            {
                File = file, Line = line, Kind = reader.TokenType,
                Text = reader.TokenType switch
                {
                    JsonTokenType.String => reader.GetString()!,
                    JsonTokenType.StartObject or JsonTokenType.StartArray => "",
                    _ => Encoding.UTF8.GetString(reader.ValueSpan),
                },
            };
            if (node.IsObject)
                while (reader.Read() && reader.TokenType != JsonTokenType.EndObject)
                {
                    string name = reader.GetString()!;
                    reader.Read();
                    node.Fields.Add((name, ReadNode(ref reader, jsonText)));
                }
            else if (node.IsList)
                while (reader.Read() && reader.TokenType != JsonTokenType.EndArray)
                    node.Items.Add(ReadNode(ref reader, jsonText));
            return node;
        }
    }
}

/// <summary>The game's data are invalid. The message names file, line and fix.</summary>
public sealed class DataException(string message) : Exception(message);
