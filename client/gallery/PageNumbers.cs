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

    /// <summary>By the places where they stand.</summary>
    public static Dictionary<string, string> Of(Panel page)
    {
        var all = new Dictionary<string, string>();
        Read(page.Widgets, page.Table);
        return all;

        void Read(Node node, string place)
        {
            if (!node.Visible) return;
            if (node is Widget { Text: { Length: > 0 } text } && Silent().Replace(text, "").Any(char.IsAsciiDigit)) all[place] = text;
            for (int i = 0; i < node.Kids.Count; i++) Read(node.Kids[i], $"{place}/{node.Kids[i].Name}{i}");
        }
    }

    /// <summary>Digits that count nothing: colours, and what newcomers are called.</summary>
    [GeneratedRegex(@"<[^>]*>|cat\d{8}")] private static partial Regex Silent();
}
