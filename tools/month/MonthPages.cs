using Velmora.Client;
using Velmora.Client.Core;
using Velmora.Client.Gallery;
using Velmora.Screen;
using Velmora.Screen.Storage;

namespace Velmora.Tools;

/// <summary>
/// What his pages say is held against the server's books: a game that he has just begun on another device knows nothing but these, and has to
/// show the same numbers. Pages and numbers are found by themselves.
/// </summary>
sealed partial class MonthPlayer
{
    /// <summary>After each thing that he does he looks at so large a part of all pages, and at others the next time.</summary>
    const int Shares = 6, Attempts = 3;

    Uri[] servers = [];
    int looks;

    /// <param name="what">he comes from</param>
    async Task Compare(string what)
    {
        int share = number + looks++;
        string[] pages = [.. PageNumbers.Pages.Where((_, i) => (i + share) % Shares == 0)];
        Dictionary<string, (string Own, string Anew)> odd = [];
        // What others do at that moment has come when he looks again, and what goes with time or chance has changed by itself.
        for (int i = 0; i < Attempts && pages.Length > 0; i++)
        {
            var (own, anew, before) = (await Read(app, pages), await ReadAnew(pages), odd);
            string[] both = [.. own.Keys.Intersect(anew.Keys)];
            if (i == 0) report.Compared += both.Length;
            odd = both.Where(place => own[place] != anew[place] && (i == 0 || before.GetValueOrDefault(place) == (own[place], anew[place])))
                .ToDictionary(static place => place, place => (own[place], anew[place]));
            pages = [.. pages.Where(page => odd.Keys.Any(place => place.StartsWith(page + "/", StringComparison.Ordinal)))];
        }
        foreach (var (place, (mine, theirs)) in odd)
            report.Faults.Add($"day {report.Days}, after {what}: {place} is \"{mine}\", and by the books \"{theirs}\"");
        app.Scenes.Load(new PlayerWithoutWindow.Menu());
        await tally.Follow(Goods.Diamonds);                           // a bowl has yielded them while he looked
    }

    static async Task<Dictionary<string, string>> Read(App app, string[] pages)
    {
        var all = new Dictionary<string, string>();
        foreach (string page in pages)
            foreach (var (place, text) in PageNumbers.Of(await PageNumbers.Open(app, page))) all[place] = text;
        return all;
    }

    async Task<Dictionary<string, string>> ReadAnew(string[] pages)
    {
        string settings = Copy("preferences.json"), keys = Copy("secrets.json");
        var (edition, begun) = (Cloud.Edition, Player.Begun);
        Game.Begin();
        (DateTimeUtil.Clock, Cloud.Edition) = (clock, edition);
        await using var road = Cloud.Connection = new(Task.FromResult(servers));
        using var device = new App(new Preferences(settings), silent: true);
        LocalizationUtil.Use(device.Texts);
        var login = new LoginManager(new(new Secrets(keys)), device.Preferences);
        for (login.Start(); !await LoginManager.Record; login.Again()) await Task.Delay(Glance);
        Player.Begun = begun;                       // what stood open when a day or a season ended stays until he signs in anew
        NotePaid([]);
        var all = await Read(device, pages);
        await login.Leave();
        return all;
    }

    /// <summary>Of what this device remembers.</summary>
    string Copy(string file)
    {
        app.Preferences.Save();
        string copy = HomePath.Of("another-" + file);
        File.Copy(HomePath.Of(file), copy, overwrite: true);
        return copy;
    }
}
