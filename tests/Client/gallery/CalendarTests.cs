using System.Text.RegularExpressions;
using Velmora.Client.Gallery;

namespace Velmora.Client.Tests.Gallery;

public sealed partial class CalendarTests
{
    sealed class TimeZoneClock(int hours) : TimeProvider
    {
        public override TimeZoneInfo LocalTimeZone { get; } = TimeZoneInfo.CreateCustomTimeZone("test",
            TimeSpan.FromHours(hours), "test", "test");
    }

    /// <summary>
    /// The same player looks at all pages in three time zones. The first two are a whole day apart, the last two an
    /// hour. A date that is the same in all three time zones ignores the time zone of the player.
    /// </summary>
    [Fact]
    public void Every_date_is_shown_in_the_players_time_zone() => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        await using var account = await SampleAccount.SignIn(test.App.Preferences);
        var textsByZone = new List<Dictionary<string, string>>();
        foreach (int hours in (int[])[14, -10, -9])
        {
            DateTimeUtil.Clock = new TimeZoneClock(hours);
            var texts = await PageNumbers.Read(test.App, PageNumbers.Pages);
            textsByZone.Add(texts.Where(static text => Date().IsMatch(text.Value)).ToDictionary());
        }
        string[] places = [.. textsByZone.SelectMany(static zone => zone.Keys).Distinct()];
        string[] pagesWithDates = ["history", "mail", "pass", "replays"];
        Assert.Empty(pagesWithDates.Except(places.Select(static place => place.Split('/')[0])));
        var unchanged = places.Where(place =>
            textsByZone.TrueForAll(zone => zone.GetValueOrDefault(place) == textsByZone[0].GetValueOrDefault(place)));
        string[] errors =
            [.. unchanged.Select(place => $"{place} shows \"{textsByZone[0][place]}\" in every time zone")];
        Assert.True(errors.Length == 0, string.Join('\n', errors));
    });

    [GeneratedRegex(@"20\d\d[-/.]\d\d[-/.]\d\d|\d\d-\d\d \d\d:\d\d|[天] \d\d:\d\d")] private static partial Regex Date();
}
