using System.Text.RegularExpressions;
using Velmora.Client.Match;

namespace Velmora.Client.Gallery;

/// <summary>
/// The numbers on all pages outside of matches, found by themselves: whoever adds a page is read, too. A page that stays open shows what a
/// new one shows, and a game that has run all day what shows in one that has just begun.
/// </summary>
static partial class PageNumbers
{
    const int Breaths = 4;

    /// <summary>After a match a board's places go to and fro while all its players are booked.</summary>
    const int Attempts = 6;

    const float Breath = .5f, Picture = .05f;

    /// <summary>By their tables.</summary>
    public static string[] Pages { get; } =
        [.. Panel.Tables.Where(static table => Panel.OfTable(table)!.GetType().Namespace != typeof(GameScene).Namespace)];

    public static async Task<Panel> Open(App app, string table)
    {
        var scene = PanelScene.Of(Panel.OfTable(table)!);
        app.Scenes.Load(scene);
        await Settle(app);
        return Panel.In(scene, table)!;
    }

    /// <summary>What the page has asked for comes, and is shown.</summary>
    public static async Task Settle(App app)
    {
        for (int i = 0; i < Breaths; i++)
        {
            while (Cloud.Connection.Unanswered > 0) await Task.Delay(1);
            for (float at = 0; at < Breath; at += Picture) app.Update(Picture);
            await Task.Yield();
        }
    }

    public static async Task<Dictionary<string, string>> Read(App app, string[] pages, bool withWords = false)
    {
        var all = new Dictionary<string, string>();
        foreach (string page in pages)
            foreach (var (place, text) in Of(await Open(app, page), withWords)) all[place] = text;
        return all;
    }

    /// <summary>What a player reads, by the places where it stands, and what a game shows there that has just begun.</summary>
    /// <returns>how many places both have, and those where they go on saying different things</returns>
    public static async Task<(int Compared, Dictionary<string, (string Own, string Anew)> Odd)> Compare(string[] pages,
        Func<string[], Task<Dictionary<string, string>>> read, Func<string[], Task<Dictionary<string, string>>> readAnew)
    {
        int compared = 0;
        Dictionary<string, (string Own, string Anew)> odd = [];
        // What others do at that moment has come when he looks again, and what goes with time or chance has changed by itself.
        for (int i = 0; i < Attempts && pages.Length > 0; i++)
        {
            var (own, anew, before) = (await read(pages), await readAnew(pages), odd);
            string[] both = [.. own.Keys.Intersect(anew.Keys)];
            if (i == 0) compared = both.Length;
            odd = both.Where(place => own[place] != anew[place] && (i == 0 || before.GetValueOrDefault(place) == (own[place], anew[place])))
                .ToDictionary(static place => place, place => (own[place], anew[place]));
            pages = [.. pages.Where(page => odd.Keys.Any(place => place.StartsWith(page + "/", StringComparison.Ordinal)))];
        }
        return (compared, odd);
    }

    /// <summary>By the places where they stand.</summary>
    /// <param name="withWords">also what has no number in it</param>
    public static Dictionary<string, string> Of(Panel page, bool withWords = false)
    {
        var all = new Dictionary<string, string>();
        Read(page.Widgets, page.Table);
        return all;

        void Read(Node node, string place)
        {
            if (!node.Visible || node.Ids.Any(static id => id.StartsWith("tipTxt", StringComparison.Ordinal))) return;      // a tip is another one each time
            if (node is Widget { Text: { Length: > 0 } text } && (withWords || Silent().Replace(text, "").Any(char.IsAsciiDigit))) all[place] = text;
            for (int i = 0; i < node.Kids.Count; i++) Read(node.Kids[i], $"{place}/{node.Kids[i].Name}{i}");
        }
    }

    /// <summary>Digits that count nothing: colours, and what newcomers are called.</summary>
    [GeneratedRegex(@"<[^>]*>|cat\d{8}")] private static partial Regex Silent();
}
