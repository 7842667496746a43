using System.Globalization;

namespace Velmora.Client.Tests.Core;

public sealed class DateTimeTests
{
    internal sealed class Fixed(string time) : TimeProvider
    {
        public override DateTimeOffset GetUtcNow() => DateTimeOffset.Parse(time, CultureInfo.InvariantCulture);
        public override long GetTimestamp() => 0;
    }

    [Fact]
    public void Beijing_is_the_wall_clock_and_times_are_rounded()
    {
        DateTimeUtil.Clock = new Fixed("2026-12-22T23:30:00.6Z");
        Assert.Equal("2026-12-23 07:30", DateTimeUtil.GetBeiJingTime().ToString("yyyy-MM-dd HH:mm"));
        long seconds = DateTimeUtil.GetSecondsTimestamp();
        Assert.Equal(new DateTimeOffset(2026, 12, 22, 23, 30, 1, default).ToUnixTimeSeconds(), seconds);
        Assert.Equal(seconds + 28800, DateTimeUtil.GetBeiJingSecondsTimestamp());
        Assert.Equal(DateTimeUtil.GetBeiJingTime(), DateTimeUtil.FormatTimestamp(DateTimeUtil.GetTimestamp()));
    }

    [Theory]
    [InlineData(0, "00:00")]
    [InlineData(3599, "59:59")]
    [InlineData(3600, "01:00:00")]
    [InlineData(360061, "100:01:01")]
    public void Seconds_are_a_clock(int seconds, string text) => Assert.Equal(text, DateTimeUtil.FormatTimeForSeconds(seconds));

    [Theory]
    [InlineData("2023-10-02", true)]                                       // a Monday of the holidays
    [InlineData("2023-10-07", true)]                                       // people work, but it is a Saturday
    [InlineData("2023-10-09", false)]
    public void Weekends_and_holidays_are_free(string day, bool free) => Assert.Equal(free, DateTimeUtil.IsHoliday(DateTime.Parse(day)));
}
