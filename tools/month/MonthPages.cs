using Velmora.Client.Gallery;

namespace Velmora.Tools;

/// <summary>
/// What his pages say is held against the server's books: a game that he has just begun on another device knows nothing but these, and has to
/// show the same numbers. Pages and numbers are found by themselves.
/// </summary>
sealed partial class MonthPlayer
{
    /// <summary>After each thing that he does he looks at so large a part of all pages, and at others the next time.</summary>
    const int Shares = 6;

    Uri[] servers = [];
    int looks;

    /// <param name="what">he comes from</param>
    async Task Compare(string what)
    {
        int share = number + looks++;
        string[] pages = [.. PageNumbers.Pages.Where((_, i) => (i + share) % Shares == 0)];
        var (compared, odd) = await PageNumbers.Compare(pages, shown => PageNumbers.Read(app, shown), ReadAnew);
        report.Compared += compared;
        foreach (var (place, (mine, theirs)) in odd)
            report.Faults.Add($"day {report.Days}, after {what}: {place} is \"{mine}\", and by the books \"{theirs}\"");
        app.Scenes.Load(new PlayerWithoutWindow.Menu());
        await tally.Follow(Currency.Diamonds);                           // a bowl has yielded them while he looked
    }

    Task<Dictionary<string, string>> ReadAnew(string[] pages)
    {
        app.Preferences.Save();
        return AnotherDevice.Look(HomePath.Of("preferences.json"), HomePath.Of("secrets.json"), servers, device =>
        {
            NotePaid([]);
            return PageNumbers.Read(device, pages);
        });
    }
}
