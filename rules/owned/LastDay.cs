using System.Globalization;
using System.Reflection;
using System.Text.Json;
using System.Text.Json.Serialization;

namespace Velmora.Rules;

/// <summary>
/// The last day on which a player did something that counts once a day. The clock may have been wrong on that day, so
/// use this type for every such field.
/// </summary>
/// <param name="Day">not set if the player has never done it</param>
/// <param name="LaterDay">
/// the day that the player's row showed before the clock was set back; otherwise not set. If that day comes again, it
/// has already counted
/// </param>
[JsonConverter(typeof(Converter))]
public readonly record struct LastDay(DateOnly Day, DateOnly LaterDay = default)
{
    const char Separator = '&';

    /// <summary>
    /// Returns whether the player has already done it on this day. If all known days are later, the clock was set back,
    /// perhaps on the same day.
    /// </summary>
    /// <param name="time">a time on the day, in the time zone of the field</param>
    public bool Includes(DateTime time)
    {
        var day = DateOnly.FromDateTime(time);
        return Day >= day || LaterDay == day;
    }

    /// <summary>Returns the value after the player has done it on this day.</summary>
    public LastDay With(DateTime time)
    {
        var day = DateOnly.FromDateTime(time);
        var latestDay = LaterDay > Day ? LaterDay : Day;
        return new(day, latestDay > day ? latestDay : default);
    }

    /// <summary>Returns the days as rows store them, such as "2027/01/31" or "2027/01/31&amp;2028/01/31".</summary>
    public override string ToString()
    {
        if (Day == default) return "";
        return LaterDay == default ? Format(Day) : Format(Day) + Separator + Format(LaterDay);

        static string Format(DateOnly day) => Beijing.FormatDay(day.ToDateTime(default));
    }

    static LastDay Parse(string? text)
    {
        string[] days = (text ?? "").Split(Separator);
        return new(ParseDay(days[0]), days.Length > 1 ? ParseDay(days[1]) : default);

        static DateOnly ParseDay(string day) =>
            DateOnly.TryParseExact(day, Beijing.Format, CultureInfo.InvariantCulture, DateTimeStyles.None, out var date)
                ? date : default;
    }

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
        var today = DateOnly.FromDateTime(context.BeijingNow);
        foreach (var (_, get, fields) in rows)
        {
            object row = get.Invoke(context, null)!;
            foreach (var field in fields)
                if (field.GetValue(row) is LastDay lastDay && lastDay.Day > today)
                    field.SetValue(row, lastDay.With(context.BeijingNow));
        }
    }

    sealed class Converter : JsonConverter<LastDay>
    {
        public override LastDay Read(ref Utf8JsonReader reader, Type type, JsonSerializerOptions options) =>
            Parse(reader.GetString());

        public override void Write(Utf8JsonWriter writer, LastDay value, JsonSerializerOptions options) =>
            writer.WriteStringValue(value.ToString());
    }
}
