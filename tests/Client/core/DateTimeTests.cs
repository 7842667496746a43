/*
 * Checks the conversions, formats and holiday rule of DateTimeUtil, with the static clock replaced
 * where the result depends on the current time.
 */
using System.Globalization;

namespace Velmora.Client.Tests.Core;

public sealed class DateTimeTests
{
    /// <summary>
    /// Time stands still: the timestamp is constant too, so no time ever elapses. A text without an
    /// offset would be parsed as local time.
    /// </summary>
    internal sealed class FixedClock(string time) : TimeProvider
    {
        public override DateTimeOffset GetUtcNow() => DateTimeOffset.Parse(time, CultureInfo.InvariantCulture);
        public override long GetTimestamp() => 0;
    }

    [Fact]
    public void Beijing_time_is_eight_hours_ahead_and_timestamps_are_rounded()
    {
        // 23:30 UTC falls on the next day in Beijing, and the .6 seconds must round up to second
        // 1.
        DateTimeUtil.Clock = new FixedClock("2026-12-22T23:30:00.6Z");
        Assert.Equal("2026-12-23 07:30", DateTimeUtil.GetBeiJingTime().ToString("yyyy-MM-dd HH:mm"));
        long seconds = DateTimeUtil.GetSecondsTimestamp();
        Assert.Equal(new DateTimeOffset(2026, 12, 22, 23, 30, 1, default).ToUnixTimeSeconds(), seconds);
        // 28800 seconds are 8 hours.
        Assert.Equal(seconds + 28800, DateTimeUtil.GetBeiJingSecondsTimestamp());
        Assert.Equal(DateTimeUtil.GetBeiJingTime(), DateTimeUtil.FormatTimestamp(DateTimeUtil.GetTimestamp()));
    }

    /// <summary>
    /// Hours appear from 3600 seconds on and don't turn into days: 360061 = 100 × 3600 + 60 + 1.
    /// </summary>
    [Theory]
    [InlineData(0, "00:00")]
    [InlineData(3599, "59:59")]
    [InlineData(3600, "01:00:00")]
    [InlineData(360061, "100:01:01")]
    public void Seconds_are_formatted_as_a_clock(int seconds, string text) =>
        Assert.Equal(text, DateTimeUtil.FormatTimeForSeconds(seconds));

    [Theory]
    [InlineData("2023-10-02", true)]                         // a Monday during the holidays
    [InlineData("2023-10-07", true)]                         // a Saturday on which people work to make up for a holiday
    [InlineData("2023-10-09", false)]
    public void Holidays_include_weekends_and_public_holidays(string day, bool isHoliday) =>
        Assert.Equal(isHoliday, DateTimeUtil.IsHoliday(DateTime.Parse(day)));
}
