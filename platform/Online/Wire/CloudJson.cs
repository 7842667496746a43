using System.Globalization;
using System.Text.Encodings.Web;
using System.Text.Json;
using System.Text.Json.Serialization;
using System.Text.Json.Serialization.Metadata;
using Velmora.Engine;

namespace Velmora.Online;

/// <summary>
/// The JSON format of everything that is sent to the server: C# field names, and times without a zone.
/// </summary>
public static class CloudJson
{
    public static JsonSerializerOptions Options { get; } =
        Configure(new() { TypeInfoResolver = new DefaultJsonTypeInfoResolver() });

    public static JsonSerializerOptions Configure(JsonSerializerOptions options)
    {
        options.IncludeFields = true;
        options.PropertyNamingPolicy = null;
        options.NumberHandling = JsonNumberHandling.AllowReadingFromString;
        options.Encoder = JavaScriptEncoder.UnsafeRelaxedJsonEscaping;
        options.Converters.Add(new DateTimeConverter());
        options.Converters.Add(new FpConverter());
        return options;
    }

    public static JsonElement Write<T>(T value) => JsonSerializer.SerializeToElement(value, Options);

    public static T Read<T>(JsonElement json) => json.Deserialize<T>(Options)!;

    /// <summary>Writes the raw bits, because all clients must calculate with exactly the same value.</summary>
    sealed class FpConverter : JsonConverter<Fp>
    {
        public override Fp Read(ref Utf8JsonReader reader, Type type, JsonSerializerOptions options) =>
            new(reader.GetInt64());

        public override void Write(Utf8JsonWriter writer, Fp value, JsonSerializerOptions options) =>
            writer.WriteNumberValue(value.Raw);
    }

    /// <summary>Writes no time zone and adds none when reading, so a time comes back unchanged.</summary>
    sealed class DateTimeConverter : JsonConverter<DateTime>
    {
        const string TimeFormat = "yyyy-MM-dd'T'HH:mm:ss.FFFFFFF";

        public override DateTime Read(ref Utf8JsonReader reader, Type type, JsonSerializerOptions options)
        {
            string? text = reader.GetString();
            if (!DateTime.TryParseExact(text, TimeFormat, CultureInfo.InvariantCulture, DateTimeStyles.None,
                out var time))
                throw new JsonException("not a valid time, expected yyyy-MM-ddTHH:mm:ss");
            return time;
        }

        public override void Write(Utf8JsonWriter writer, DateTime value, JsonSerializerOptions options) =>
            writer.WriteStringValue(value.ToString(TimeFormat, CultureInfo.InvariantCulture));
    }
}
