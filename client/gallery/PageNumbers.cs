using System.Text.RegularExpressions;
using Velmora.Client.Match;

namespace Velmora.Client.Gallery;

/// <summary>
/// Reads the numbers on all pages outside of matches, to compare them. An open page must show the same numbers as a
/// newly opened one. A client that has run all day must show the same numbers as one that has just started.
/// </summary>
static partial class PageNumbers
{
    const int PauseCount = 4;

    /// <summary>
    /// Maximum comparisons. After a match, positions in a ranking may change until the results of all players have been
    /// stored.
    /// </summary>
    const int MaxAttempts = 6;

    const float PauseTime = .5f, FrameTime = .05f;

    /// <summary>The tables of the pages.</summary>
    public static string[] Pages { get; } = [.. Panel.Tables.Where(static table =>
        Panel.CreateFor(table)!.GetType().Namespace != typeof(GameScene).Namespace)];

    public static async Task<Panel> Open(App app, string table)
    {
        var scene = PanelScene.CreateFor(Panel.CreateFor(table)!);
        app.Scenes.Load(scene);
        await WaitUntilLoaded(app);
        return Panel.FindOrNull(scene, table)!;
    }

    /// <summary>Waits until everything that the page has requested has arrived and is shown.</summary>
    public static async Task WaitUntilLoaded(App app)
    {
        for (int i = 0; i < PauseCount; i++)
        {
            while (Cloud.Connection.PendingRequests > 0) await Task.Delay(1);
            for (float elapsed = 0; elapsed < PauseTime; elapsed += FrameTime) app.Update(FrameTime);
            await Task.Yield();
        }
    }

    public static async Task<Dictionary<string, string>> Read(App app, string[] pages, bool withWords = false)
    {
        var texts = new Dictionary<string, string>();
        foreach (string page in pages)
        {
            var panel = await Open(app, page);
            foreach (var (place, text) in ReadTexts(panel, withWords)) texts[place] = text;
        }
        return texts;
    }

    /// <summary>Compares the texts of this client with those of a newly started one.</summary>
    /// <returns>
    /// the number of compared texts, and the texts that differed in all attempts, by their positions
    /// </returns>
    public static async Task<(int Count, Dictionary<string, (string Shown, string Expected)> Errors)> Compare(
        string[] pages,
        Func<string[], Task<Dictionary<string, string>>> readThisClient,
        Func<string[], Task<Dictionary<string, string>>> readNewClient)
    {
        int comparedCount = 0;
        Dictionary<string, (string Shown, string Expected)> differences = [];
        // Only count differences that are the same in each attempt. All other differences come from changes by other
        // players, or from texts that depend on time or chance.
        for (int i = 0; i < MaxAttempts && pages.Length > 0; i++)
        {
            var shownNumbers = await readThisClient(pages);
            var reloadedNumbers = await readNewClient(pages);
            var previousDifferences = differences;
            string[] commonPlaces = [.. shownNumbers.Keys.Intersect(reloadedNumbers.Keys)];
            if (i == 0) comparedCount = commonPlaces.Length;
            var differingPlaces = commonPlaces.Where(place => shownNumbers[place] != reloadedNumbers[place]);
            if (i > 0)
                differingPlaces = differingPlaces.Where(place =>
                    previousDifferences.GetValueOrDefault(place) == (shownNumbers[place], reloadedNumbers[place]));
            differences = differingPlaces.ToDictionary(static place => place,
                place => (shownNumbers[place], reloadedNumbers[place]));
            pages =
                [.. pages.Where(page =>
                    differences.Keys.Any(place => place.StartsWith(page + "/", StringComparison.Ordinal)))];
        }
        return (comparedCount, differences);
    }

    /// <summary>Returns the texts of a page by their positions.</summary>
    /// <param name="withWords">whether to include texts without numbers</param>
    public static Dictionary<string, string> ReadTexts(Panel page, bool withWords = false)
    {
        var texts = new Dictionary<string, string>();
        Read(page.Widgets, page.Table);
        return texts;

        void Read(Node node, string place)
        {
            // Tips are chosen at random.
            if (!node.Visible || node.Ids.Any(static id => id.StartsWith("tipTxt", StringComparison.Ordinal))) return;
            if (node is Widget { Text: { Length: > 0 } text } && (withWords || HasNumber(text))) texts[place] = text;
            for (int i = 0; i < node.Children.Count; i++) Read(node.Children[i], $"{place}/{node.Children[i].Name}{i}");
        }
    }

    static bool HasNumber(string text) => IgnoredDigits().Replace(text, "").Any(char.IsAsciiDigit);

    /// <summary>Digits that aren't values: colours, and the default names of new players.</summary>
    [GeneratedRegex(@"<[^>]*>|cat\d{8}")] private static partial Regex IgnoredDigits();
}
