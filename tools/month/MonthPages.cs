using Velmora.Client.Gallery;

namespace Velmora.Tools;

// Compares what the player's screens show with the server's data. A second client, which has just started, knows only
// the server's data, and must show the same numbers. Screens and numbers are found automatically.
sealed partial class MonthPlayer
{
    /// <summary>Each time, the player looks at a different sixth of all screens.</summary>
    const int Shares = 6;

    Uri[] servers = [];
    int comparisons;

    /// <param name="lastAction">what the player did before</param>
    async Task Compare(string lastAction)
    {
        int share = number + comparisons;
        comparisons++;
        string[] pages = [.. PageNumbers.Pages.Where((_, i) => (i + share) % Shares == 0)];
        var (compared, errors) = await PageNumbers.Compare(pages, shown => PageNumbers.Read(app, shown), ReadElsewhere);
        report.Compared += compared;
        foreach (var (place, (mine, theirs)) in errors)
            report.Errors.Add($"day {report.Days}, after {lastAction}: {place} shows \"{mine}\" instead of "
                + $"\"{theirs}\"");
        app.Scenes.Load(new PlayerWithoutWindow.Menu());
        await balances.CopyFromServer(Currency.Diamonds);          // cat food yields diamonds all the time
    }

    Task<Dictionary<string, string>> ReadElsewhere(string[] pages)
    {
        app.Preferences.Save();
        string preferences = UserFolder.Combine("preferences.json");
        string secrets = UserFolder.Combine("secrets.json");
        return AnotherDevice.Run(preferences, secrets, servers, device =>
        {
            RecordPurchases([]);
            return PageNumbers.Read(device, pages);
        });
    }
}
