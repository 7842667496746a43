using System.Globalization;

namespace Velmora.Client.Core;

/// <summary>Unix times and the wall clock of Beijing, by which every day and week of the game is counted.</summary>
public static class DateTimeUtil
{
    static readonly string[] lawHolidays =
    [
        "2023-04-29", "2023-04-30", "2023-05-01", "2023-05-02", "2023-05-03", "2023-06-22", "2023-06-23", "2023-06-24",
        "2023-09-29", "2023-09-30", "2023-10-01", "2023-10-02", "2023-10-03", "2023-10-04", "2023-10-05", "2023-10-06"
    ];
    static readonly string[] extraWorkdays = ["2023-05-06", "2023-06-25", "2023-10-07", "2023-10-08"];

    static readonly PerGame<TimeProvider> own = new(static () => SteadyClock.Own);

    /// <summary>What the server's clock said, and when that was on the steady one of this machine.</summary>
    static readonly PerGame<(DateTime Now, long At)?> told = new();

    /// <summary>Where the time comes from before the server has told it: tests put a clock of their own here.</summary>
    public static TimeProvider Clock
    {
        get => own.Value;
        set => (own.Value, told.Value) = (value, null);
    }

    /// <summary>From now on the server's clock counts, whatever this device's is set to.</summary>
    public static void Follow(DateTime now) => told.Value = (now, Clock.GetTimestamp());

    public static long GetTimestamp() => (long)Math.Round(SinceStart(GetWorldTime()).TotalMilliseconds);
    public static long GetSecondsTimestamp() => (long)Math.Round(SinceStart(GetWorldTime()).TotalSeconds);
    public static DateTime GetBeiJingTime() => Beijing.Time(GetWorldTime());
    [ForPartners] public static long GetBeiJingSecondsTimestamp() => (long)Math.Round(SinceStart(GetBeiJingTime()).TotalSeconds);
    public static DateTime GetWorldTime() => told.Value is var (now, at) ? now + Clock.GetElapsedTime(at) : Clock.GetUtcNow().UtcDateTime;

    /// <summary>The wall clock where the player lives.</summary>
    public static DateTime GetLocalTime() => Local(GetWorldTime());
    public static DateTime Local(DateTime utc) => TimeZoneInfo.ConvertTimeFromUtc(utc, Clock.LocalTimeZone);

    /// <summary>Beijing's wall clock at a Unix time in milliseconds.</summary>
    [ForPartners] public static DateTime FormatTimestamp(long timestamp) => new DateTime(1970, 1, 1, 8, 0, 0).AddMilliseconds(timestamp);

    /// <summary>A day as records keep it, the same on every device.</summary>
    public static string ShortDate(DateTime time) => Beijing.Day(time);

    /// <summary>When something was, for who reads it now, both by his clock.</summary>
    public static string DayAndClock(DateTime time, DateTime now)
    {
        string clock = time.ToString(" HH:mm", CultureInfo.InvariantCulture);
        return (now.Date - time.Date).Days switch
        {
            0 => MenuManager.Localization("今天") + clock,
            1 => MenuManager.Localization("昨天") + clock,
            _ => time.ToString("MM-dd HH:mm", CultureInfo.InvariantCulture)
        };
    }

    public static string FormatTimeForSeconds(int seconds) => seconds < 3600
        ? $"{seconds / 60:D2}:{seconds % 60:D2}"
        : $"{seconds / 3600:D2}:{seconds / 60 % 60:D2}:{seconds % 60:D2}";

    public static bool IsLawHoliday(string calendar) => lawHolidays.Contains(calendar);
    [ForPartners] public static bool IsExtraWorkday(string calendar) => extraWorkdays.Contains(calendar);
    public static bool IsWeekends(DateTime dateTime) => dateTime.DayOfWeek is DayOfWeek.Saturday or DayOfWeek.Sunday;

    /// <summary>A weekend on which people work to make up for a holiday still counts.</summary>
    [ForPartners] public static bool IsHoliday(DateTime dateTime) =>
        IsLawHoliday(dateTime.ToString("yyyy-MM-dd", CultureInfo.InvariantCulture)) || IsWeekends(dateTime);

    [ForPartners] public static bool IsOpenLadderMatching() => true;

    static TimeSpan SinceStart(DateTime time) => time - DateTime.UnixEpoch;
}
