using System.Globalization;
using System.Reflection;
using System.Text.Json;
using System.Text.Json.Serialization;

namespace Velmora.Rules;

/// <summary>
/// The last day on which a player did something that counts once a day. The clock may have been wrong on that day, so
/// use this type for every such field.
/// </summary>
[JsonConverter(typeof(Converter))]
public readonly record struct LastDay
{
    const char Separator = '&';

    /// <summary>Maximum later days to store. Each comes from another time that the clock was ahead.</summary>
    const int MaxLaterDays = 9;

    /// <summary>
    /// The last day, such as "2027/01/31", then later days that the clock showed before it was set back. When they come
    /// again, they have already counted. Null if the player has never done it.
    /// </summary>
    readonly string? days;

    LastDay(IEnumerable<string> days) => this.days = string.Join(Separator, days) is { Length: > 0 } text ? text : null;

    string[] Days => days?.Split(Separator) ?? [];

    /// <summary>
    /// Returns whether the player has already done it on this day. If all known days are later, the clock was set back,
    /// perhaps on the same day.
    /// </summary>
    /// <param name="time">a time on the day, in the time zone of the field</param>
    public bool Includes(DateTime time)
    {
        string day = Beijing.FormatDay(time);
        return IsAfter(time) || Days.Contains(day);
    }

    /// <summary>Returns whether the player seems to have done it only after this day.</summary>
    bool IsAfter(DateTime time) =>
        Days is [var lastDay, ..] && string.CompareOrdinal(lastDay, Beijing.FormatDay(time)) > 0;

    /// <summary>Returns the value after the player has done it on this day.</summary>
    public LastDay With(DateTime time)
    {
        string day = Beijing.FormatDay(time);
        var laterDays = Days.Where(other => string.CompareOrdinal(other, day) > 0);
        return new(laterDays.Take(MaxLaterDays).Prepend(day));
    }

    /// <summary>Returns the days as rows store them, such as "2027/01/31" or "2027/01/31&amp;2028/01/31".</summary>
    public override string ToString() => days ?? "";

    static LastDay Parse(string text) => new(text.Split(Separator).Where(static day =>
        DateOnly.TryParseExact(day, Beijing.Format, CultureInfo.InvariantCulture, DateTimeStyles.None, out _)));

    // ---- the correction at sign-in

    /// <summary>All classes of rows with such fields, and these fields.</summary>
    static readonly (string Class, MethodInfo Get, FieldInfo[] Fields)[] rows =
    [
        .. from type in typeof(LastDay).Assembly.GetTypes()
            where type.IsAssignableTo(typeof(IRow)) && !type.IsInterface
            let fields = type.GetFields().Where(static field => field.FieldType == typeof(LastDay)).ToArray()
            where fields.Length > 0
            select ((string)type.GetProperty(nameof(IRow.Class))!.GetValue(null)!,
                typeof(ActionContext).GetMethod(nameof(ActionContext.Get))!.MakeGenericMethod(type), fields)
    ];

    /// <summary>The classes of rows that <see cref="CorrectAll"/> needs.</summary>
    internal static IEnumerable<string> Classes => rows.Select(static row => row.Class);

    /// <summary>
    /// Lets today count in all fields whose days are in the future, because the clock was ahead. The player can then
    /// continue tomorrow, and doesn't have to wait until that future day is over.
    /// </summary>
    internal static void CorrectAll(ActionContext context)
    {
        // Some fields use UTC. Their days begin later, so tomorrow may count for them, too.
        foreach (var (_, get, fields) in rows)
        {
            object row = get.Invoke(context, null)!;
            foreach (var field in fields)
                if (field.GetValue(row) is LastDay lastDay && lastDay.IsAfter(context.BeijingNow))
                    field.SetValue(row, lastDay.With(context.BeijingNow));
        }
    }

    sealed class Converter : JsonConverter<LastDay>
    {
        public override LastDay Read(ref Utf8JsonReader reader, Type type, JsonSerializerOptions options) =>
            Parse(reader.GetString()!);

        public override void Write(Utf8JsonWriter writer, LastDay value, JsonSerializerOptions options) =>
            writer.WriteStringValue(value.ToString());
    }
}
