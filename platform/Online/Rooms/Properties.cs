using System.Collections;
using System.Text.Json;
using System.Text.Json.Serialization;

namespace Velmora.Online;

/// <summary>
/// The properties of a room, or of a player in it, by name. The values are int, long, bool or string.
/// </summary>
[JsonConverter(typeof(PropertiesConverter))]
public sealed class Properties : IEnumerable<KeyValuePair<string, object>>
{
    /// <summary>
    /// The limit for <see cref="Size"/>. It is low because the whole room is stored and sent for each change.
    /// </summary>
    public const int MaxCharacters = 1000;

    readonly Dictionary<string, object> values = [];

    public int Count => values.Count;

    /// <summary>The value; null if there is none. Setting a value changes only this object, not the room.</summary>
    public object? this[string key]
    {
        get => values.GetValueOrDefault(key);
        set
        {
            if (value is null) values.Remove(key);
            else if (value is int or long or bool or string) values[key] = value;
            else throw new ArgumentException($"a property can't be a {value.GetType().Name}");
        }
    }

    /// <summary>Sets a value, also if there is one. Collection initializers need this name.</summary>
    public void Add(string key, object value) => this[key] = value;

    public bool Has(string key) => values.ContainsKey(key);

    public int GetInt(string key, int defaultValue = 0) => values.GetValueOrDefault(key) switch
    {
        int n => n,
        long n => (int)Math.Clamp(n, int.MinValue, int.MaxValue),
        _ => defaultValue
    };

    public string GetText(string key, string defaultValue = "") =>
        values.GetValueOrDefault(key) as string ?? defaultValue;

    public void Merge(Properties changes)
    {
        foreach (var (key, value) in changes) this[key] = value;
    }

    /// <summary>Applies the new values that differ from the current ones, and returns these values.</summary>
    public Properties MergeDifferences(Properties newValues)
    {
        Properties changes = [.. newValues.Where(p => !p.Value.Equals(this[p.Key]))];
        Merge(changes);
        return changes;
    }

    public Properties Copy() => [.. values];

    /// <inheritdoc cref="Add(string, object)"/>
    public void Add(KeyValuePair<string, object> value) => this[value.Key] = value.Value;

    public bool ContentEquals(Properties other) =>
        Count == other.Count && values.All(v => v.Value.Equals(other[v.Key]));

    /// <summary>Characters of all names and texts. Each value that isn't a text counts as 10 characters.</summary>
    public int Size => values.Sum(v => v.Key.Length + (v.Value is string text ? text.Length : 10));

    public IEnumerator<KeyValuePair<string, object>> GetEnumerator() => values.GetEnumerator();

    IEnumerator IEnumerable.GetEnumerator() => GetEnumerator();

    /// <summary>Writes a long in brackets. Without brackets, it would be read as an int.</summary>
    sealed class PropertiesConverter : JsonConverter<Properties>
    {
        public override Properties Read(ref Utf8JsonReader reader, Type type, JsonSerializerOptions options)
        {
            var properties = new Properties();
            if (reader.TokenType != JsonTokenType.StartObject)
                throw new JsonException("properties must be a JSON object");
            while (reader.Read() && reader.TokenType == JsonTokenType.PropertyName)
            {
                string name = reader.GetString()!;
                reader.Read();
                properties[name] = reader.TokenType switch
                {
                    JsonTokenType.Number => reader.GetInt32(),
                    JsonTokenType.String => reader.GetString(),
                    JsonTokenType.True or JsonTokenType.False => reader.GetBoolean(),
                    JsonTokenType.StartArray => ReadLong(ref reader),
                    _ => throw new JsonException($"{name} can't be a property")
                };
            }
            return properties;
        }

        static long ReadLong(ref Utf8JsonReader reader)
        {
            reader.Read();
            long value = reader.GetInt64();
            if (!reader.Read() || reader.TokenType != JsonTokenType.EndArray)
                throw new JsonException("brackets must contain one number");
            return value;
        }

        public override void Write(Utf8JsonWriter writer, Properties properties, JsonSerializerOptions options)
        {
            writer.WriteStartObject();
            foreach (var (name, value) in properties)
            {
                writer.WritePropertyName(name);
                if (value is long number) writer.WriteRawValue($"[{number}]");
                else JsonSerializer.Serialize(writer, value, value.GetType(), options);
            }
            writer.WriteEndObject();
        }
    }
}
