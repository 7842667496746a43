using System.Text.RegularExpressions;
using Velmora.Client.Gallery;

namespace Velmora.Client.Tests.Gallery;

public sealed partial class CalendarTests
{
    sealed class LivingAt(int hours) : TimeProvider
    {
        public override TimeZoneInfo LocalTimeZone { get; } = TimeZoneInfo.CreateCustomTimeZone("there", TimeSpan.FromHours(hours), "there", "there");
    }

    /// <summary>
    /// The same player looks at all pages on three islands. Between the first two a whole day lies, and an hour between the last two: what says the
    /// same everywhere is somebody else's date.
    /// </summary>
    [Fact]
    public void Every_date_is_one_of_the_players_own_calendar() => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        await using var account = await SampleAccount.SignIn(test.App.Preferences);
        var read = new List<Dictionary<string, string>>();
        foreach (int hours in (int[])[14, -10, -9])
        {
            DateTimeUtil.Clock = new LivingAt(hours);
            read.Add((await PageNumbers.Read(test.App, PageNumbers.Pages)).Where(static text => Date().IsMatch(text.Value)).ToDictionary());
        }
        string[] places = [.. read.SelectMany(static all => all.Keys).Distinct()];
        Assert.Empty(((string[])["history", "mail", "pass", "replays"]).Except(places.Select(static place => place.Split('/')[0])));
        string[] foreign = [.. places.Where(place => read.TrueForAll(all => all.GetValueOrDefault(place) == read[0].GetValueOrDefault(place)))];
        Assert.True(foreign.Length == 0, string.Join('\n', foreign.Select(place => $"{place} says \"{read[0][place]}\" wherever one lives")));
    });

    [GeneratedRegex(@"20\d\d[-/.]\d\d[-/.]\d\d|\d\d-\d\d \d\d:\d\d|[天] \d\d:\d\d")] private static partial Regex Date();
}
