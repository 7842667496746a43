using System.Globalization;
using System.Text.Json;
using System.Text.Json.Serialization;

namespace Velmora.Rules;

/// <summary>
/// The last day on which a player did something that counts once a day. The clock may have been wrong on that day, so
/// use this type for every such field, and add the field to <see cref="CorrectAll"/>.
/// </summary>
[JsonConverter(typeof(Converter))]
public readonly record struct LastDay
{
    const char Separator = '&';

    /// <summary>Maximum later days to store. Each comes from another time that the clock was ahead.</summary>
    const int MaxLaterDays = 9;

    /// <summary>
    /// The last day, such as "2027/01/31", then later days that the clock showed before it was set back. When they come
    /// again, they have already counted. Null if the player has never done it, never empty: rows compare the value with
    /// the default.
    /// </summary>
    readonly string? days;

    LastDay(IEnumerable<string> days)
    {
        string text = string.Join(Separator, days);
        if (text != "") this.days = text;
    }

    string[] Days => days?.Split(Separator) ?? [];

    /// <summary>
    /// Returns whether the player has already done it on this day. If all known days are later, the clock was set back,
    /// perhaps on the same day.
    /// </summary>
    /// <param name="time">a time on the day, in the time zone of the field</param>
    public bool Includes(DateTime time) => IsAfter(time) || Days.Contains(Beijing.FormatDay(time));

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

    /// <summary>
    /// Lets today count in all fields whose last day is in the future, because the clock was ahead. The player can then
    /// continue tomorrow, and doesn't have to wait until that future day is over. Called at sign-in.
    /// </summary>
    internal static void CorrectAll(ActionContext context)
    {
        Correct(ref context.Account.signInTime);
        Correct(ref context.Account.dailyGiftPackDate);
        Correct(ref context.Get<MonthlyCard>().recentCollectionDate);
        Correct(ref context.Get<MatchStatistics>().lastWin);
        Correct(ref context.Get<MatchStatistics>().letDown);
        Correct(ref context.Get<SeasonPass>().signinDate);

        // Some fields use UTC. Their days begin later, so tomorrow may count for them, too.
        void Correct(ref LastDay lastDay)
        {
            if (lastDay.IsAfter(context.BeijingNow)) lastDay = lastDay.With(context.BeijingNow);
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
