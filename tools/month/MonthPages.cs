using Velmora.Client.Gallery;

namespace Velmora.Tools;

// Compares what the player's screens show with the server's data. A second client, which has just started, knows only
// the server's data, and must show the same numbers. Screens and numbers are found automatically.
sealed partial class MonthPlayer
{
    /// <summary>Each time, the player looks at a different sixth of all screens.</summary>
    const int ScreenGroups = 6;

    Uri[] servers = [];
    int comparisons;

    /// <param name="lastAction">what the player did before</param>
    async Task CompareScreens(string lastAction)
    {
        int group = number + comparisons;
        comparisons++;
        string[] pages = [.. PageNumbers.Pages.Where((_, i) => (i + group) % ScreenGroups == 0)];
        var (comparedCount, errors) = await PageNumbers.Compare(pages, pageNames => PageNumbers.Read(app, pageNames),
            ReadOnSecondClient);
        report.ComparedNumbers += comparedCount;
        foreach (var (place, (shownText, expectedText)) in errors)
            report.Errors.Add($"day {report.Days}, after {lastAction}: {place} shows \"{shownText}\" instead of "
                + $"\"{expectedText}\"");
        app.Scenes.Load(new PlayerWithoutWindow.Menu());
        await balances.CopyFromServer(Currency.Diamonds);          // cat food yields diamonds all the time
    }

    Task<Dictionary<string, string>> ReadOnSecondClient(string[] pages)
    {
        app.Preferences.Save();
        string preferences = UserFolder.Combine("preferences.json");
        string secrets = UserFolder.Combine("secrets.json");
        return AnotherDevice.Run(preferences, secrets, servers, device =>
        {
            // This client may have collected purchases. It has counted none before.
            RecordPurchases([]);
            return PageNumbers.Read(device, pages);
        });
    }
}
