using System.Globalization;

namespace Velmora.Client.Core;

/// <summary>Unix times and Beijing time, which determines the days and weeks of the game.</summary>
public static class DateTimeUtil
{
    /// <summary>Public holidays.</summary>
    static readonly string[] lawHolidays =
    [
        "2023-04-29", "2023-04-30", "2023-05-01", "2023-05-02", "2023-05-03", "2023-06-22", "2023-06-23", "2023-06-24",
        "2023-09-29", "2023-09-30", "2023-10-01", "2023-10-02", "2023-10-03", "2023-10-04", "2023-10-05", "2023-10-06"
    ];

    /// <summary>Weekend days on which people work to make up for a public holiday.</summary>
    static readonly string[] extraWorkdays = ["2023-05-06", "2023-06-25", "2023-10-07", "2023-10-08"];

    static readonly PerGame<TimeProvider> current = new(static () => SteadyClock.Instance);

    /// <summary>The server's time, and the timestamp of this device's clock when the server's time arrived.</summary>
    static readonly PerGame<(DateTime Time, long Timestamp)?> serverTime = new();

    /// <summary>The clock of this device. It is used until the server has sent its time. Tests replace it.</summary>
    public static TimeProvider Clock
    {
        get => current.Value;
        set => (current.Value, serverTime.Value) = (value, null);
    }

    /// <summary>Uses the server's time from now on, because the device's clock may be wrong.</summary>
    public static void UseServerTime(DateTime now) => serverTime.Value = (now, Clock.GetTimestamp());

    /// <summary>Returns the Unix time in milliseconds.</summary>
    public static long GetTimestamp() => (long)Math.Round(SinceStart(GetWorldTime()).TotalMilliseconds);

    /// <summary>Returns the Unix time in milliseconds that this device's clock shows. It may be wrong.</summary>
    public static long GetDeviceTimestamp() => Clock.GetUtcNow().ToUnixTimeMilliseconds();

    /// <summary>
    /// Returns how many milliseconds ago something was saved. Use it before something is dropped because of its age. If
    /// the server's clock or this device's clock was corrected since then, the other one counts.
    /// </summary>
    /// <param name="timestamp">the result of <see cref="GetTimestamp"/> at that time</param>
    /// <param name="deviceTimestamp">
    /// the result of <see cref="GetDeviceTimestamp"/> at that time; 0 if an earlier version saved it
    /// </param>
    public static long GetAge(long timestamp, long deviceTimestamp)
    {
        const long Tolerance = 60_000;                              // the server's time may arrive late
        // Each clock is only compared with itself, because the device's clock may always be hours behind.
        long age = GetTimestamp() - timestamp;
        long deviceAge = deviceTimestamp == 0 ? age : GetDeviceTimestamp() - deviceTimestamp;
        // A clock that was set forward shows a higher age than the other. One that was set back shows a negative age.
        bool wasSetBack = Math.Min(age, deviceAge) < -Tolerance;
        return wasSetBack ? Math.Max(age, deviceAge) : Math.Min(age, deviceAge);
    }

    /// <summary>Returns the Unix time in seconds.</summary>
    public static long GetSecondsTimestamp() => (long)Math.Round(SinceStart(GetWorldTime()).TotalSeconds);
    public static DateTime GetBeiJingTime() => Beijing.FromUtc(GetWorldTime());
    [PartnerApi] public static long GetBeiJingSecondsTimestamp() =>
        (long)Math.Round(SinceStart(GetBeiJingTime()).TotalSeconds);

    /// <summary>Returns the current time in UTC.</summary>
    public static DateTime GetWorldTime() =>
        serverTime.Value is var (now, timestamp) ? now + Clock.GetElapsedTime(timestamp)
            : Clock.GetUtcNow().UtcDateTime;

    /// <summary>The player's local time.</summary>
    public static DateTime GetLocalTime() => ToLocalTime(GetWorldTime());
    public static DateTime ToLocalTime(DateTime utc) => TimeZoneInfo.ConvertTimeFromUtc(utc, Clock.LocalTimeZone);

    /// <summary>Converts a Unix time in milliseconds to Beijing time.</summary>
    [PartnerApi] public static DateTime FormatTimestamp(long timestamp) =>
        new DateTime(1970, 1, 1, 8, 0, 0).AddMilliseconds(timestamp);

    /// <summary>
    /// Formats the day of a Beijing time as in the player's rows. The device's language has no effect.
    /// </summary>
    public static string ShortDate(DateTime time) => Beijing.FormatDay(time);

    /// <summary>Formats a time for a player, relative to today. Both times are local.</summary>
    public static string FormatDayAndClock(DateTime time, DateTime now)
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

    /// <param name="calendar">a day, such as 2023-10-01</param>
    public static bool IsLawHoliday(string calendar) => lawHolidays.Contains(calendar);

    /// <summary>Returns whether people work on this weekend day to make up for a holiday.</summary>
    /// <param name="calendar">a day, such as 2023-10-07</param>
    [PartnerApi] public static bool IsExtraWorkday(string calendar) => extraWorkdays.Contains(calendar);
    public static bool IsWeekends(DateTime dateTime) => dateTime.DayOfWeek is DayOfWeek.Saturday or DayOfWeek.Sunday;

    /// <summary>Counts weekends as holidays even if people work to make up for a holiday.</summary>
    [PartnerApi] public static bool IsHoliday(DateTime dateTime) =>
        IsLawHoliday(dateTime.ToString("yyyy-MM-dd", CultureInfo.InvariantCulture)) || IsWeekends(dateTime);

    /// <summary>Returns whether players can search for ladder matches at this time of the day: always.</summary>
    [PartnerApi] public static bool IsOpenLadderMatching() => true;

    static TimeSpan SinceStart(DateTime time) => time - DateTime.UnixEpoch;
}
