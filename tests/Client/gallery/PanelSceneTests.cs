using System.Text.Json.Nodes;
using Velmora.Client.Gallery;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Running;
using Velmora.Screen.Storage;
using Velmora.Screen.Tables;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Gallery;

public sealed class PanelSceneTests
{
    /// <summary>A test for each, as they run beside each other.</summary>
    public static TheoryData<string> Languages => [.. TextTable.Languages];

    [Theory]
    [MemberData(nameof(Languages))]
    public void Every_table_fits_every_window_in_all_its_faces_and_languages(string language)
    {
        using var test = new TestScene();
        var check = new ScreenFaults(test.App);
        var faults = new List<string>();
        test.App.Texts.Language = language;
        foreach (string screen in test.App.Screens.Names)
        {
            var table = new ScreenTable(DataPath.Of("screens"), screen);
            foreach (string? state in table.States.Prepend(null))
            {
                var drawn = table.Tree(state);
                var face = test.Root.Add(test.App.Screens.Build(screen, state, samples: true));
                MakeButtons(face, drawn);
                faults.AddRange(check.Of(face).Select(fault => $"{screen} {state}, {language}, {fault}"));
                face.Destroy();
            }
        }
        Assert.True(faults.Count == 0, string.Join('\n', faults));
    }

    /// <summary>Nobody listens to the buttons of a table that is only drawn. Its widgets stand in the same order.</summary>
    static void MakeButtons(Node node, JsonObject drawn)
    {
        if (drawn["tap"] != null) ((Widget)node).Clicked += static () => { };
        if (drawn["kids"] is JsonArray kids) foreach (var (kid, own) in node.Kids.Zip(kids)) MakeButtons(kid, own!.AsObject());
    }

    /// <summary>Whoever adds a panel is tested here without a word: widgets that its table lacks, taps that go wrong, and whatever doesn't fit.</summary>
    [Theory, Trait("Long", "")]
    [MemberData(nameof(Languages))]
    public void Home_a_match_and_every_panel_fit_and_answer_every_tap(string language) => Visit(Sample.Usual, language);

    [Theory]
    [InlineData(Sample.Newcomer, "es")]
    [InlineData(Sample.Veteran, "pt")]
    public void They_do_so_with_empty_lists_long_names_and_high_numbers(Sample kind, string language) => Visit(kind, language);

    /// <summary>Those of a match in a row: they open in one and the same as long as it lasts. To choose a hero takes another.</summary>
    static readonly string[] tables =
        [.. Panel.Tables.OrderBy(static table => Panel.OfTable(table) is var panel && panel is CharacterSelectionManager ? "~" : panel!.GetType().Namespace)];

    static void Visit(Sample kind, string language) => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        test.App.Browse = static _ => { };
        await using var account = await SampleAccount.SignIn(test.App.Preferences, kind);
        var check = new ScreenFaults(test.App) { Written = [.. account.Written] };
        var faults = new List<string>();
        string where = "";
        void Hear(LogKind kind, string text) { if (kind == LogKind.Error) faults.Add($"{where}: {text}"); }
        Log.Heard += Hear;
        test.App.Texts.Language = language;
        await Watch(test, check, new MainMenu(), fault => faults.Add($"home, {language}, {fault}"));
        await Watch(test, check, LocalMatch.Make(GameData.Heroes[0], MatchModeType.AIMatching, 0, seed: 7, language),
            fault => faults.Add($"match, {language}, {fault}"));
        foreach (string table in tables)
            await TapThrough(test, check, table, tap => where = $"{table}, {language}, {tap}", fault => faults.Add($"{where}, {fault}"));
        Assert.True(faults.Count == 0, string.Join('\n', faults.Distinct()));
    });

    /// <summary>The start screen, and a match with all its controls.</summary>
    static async Task Watch(TestScene test, ScreenFaults check, Scene scene, Action<string> blames)
    {
        test.App.Scenes.Load(scene);
        for (int i = 0; i < 30; i++) await Pass(test);
        foreach (string fault in check.Of(scene.Root)) blames(fault);
        await Escape(test, scene, blames);
    }

    static async Task TapThrough(TestScene test, ScreenFaults check, string table, Action<string> tells, Action<string> blames)
    {
        tells("open");
        var scene = test.App.Scenes.All[^1];
        var panel = scene is GameScene ? Panel.In(scene, table) : null;
        if (panel != null) PanelScene.Open(panel);
        else test.App.Scenes.Load(scene = PanelScene.Of(Panel.OfTable(table)!));
        for (int i = 0; panel is not { IsOpen: true }; i++)
        {
            Assert.True(i < 1000, table + " never opens");
            await Pass(test);
            panel = Panel.In(scene, table);
        }
        var tapped = new HashSet<Node>();
        Look();
        while (test.App.Scenes.All.Contains(scene) && Next(test.App.Stage, panel.Widgets, tapped) is { } button)
        {
            tells(button.Name);
            test.App.Stage.Tap(button);
            await Pass(test);
            if (!panel.IsOpen) panel.Open();
            Look();
        }
        tells("close");
        await Escape(test, scene, blames);
        panel.Close();
        await Pass(test);
        Assert.False(panel.Widgets.IsShown);

        void Look()
        {
            test.Run(.8f, .1f);                          // all that slides in has come to rest
            foreach (var layer in scene.Root.Kids.SkipWhile(layer => layer != panel.Widgets).ToArray())
                foreach (string fault in check.Of(layer)) blames(fault);
            panel.Widgets.ToFront();                     // what a tap has opened over it hides no other button
        }
    }

    /// <summary>The next button that a finger reaches and hasn't tapped yet. Of a list's rows one is enough.</summary>
    static Widget? Next(Stage stage, Node node, HashSet<Node> tapped)
    {
        if (!node.Visible) return null;
        stage.Lay();
        if (node is Widget { IsButton: true, IsActive: true } button && stage.Root.Hit(button.Place.Middle) is { } hit
            && IsIn(hit, button) && tapped.Add(button))
            return button;
        foreach (var kid in node is ScrollList ? node.Kids.Take(1) : node.Kids)
            if (Next(stage, kid, tapped) is { } found) return found;
        return null;
    }

    internal static bool IsIn(Node? node, Node outer)
    {
        while (node != null && node != outer) node = node.Parent;
        return node != null;
    }

    /// <summary>Esc presses every cross and every arrow that a finger reaches, until there is none.</summary>
    static async Task Escape(TestScene test, Scene scene, Action<string> blames)
    {
        string[] names = ["close", "closeBtn", "back"];
        for (int i = 0; names.SelectMany(scene.Root.FindAll<Widget>).FirstOrDefault(way => way.IsShown && Next(test.App.Stage, way, []) == way) is { } way; i++)
        {
            if (i == 20)
            {
                blames($"Esc doesn't press \"{way.Name}\"");
                return;
            }
            test.App.Keys.Down(Key.Escape);
            await Pass(test);
            test.App.Keys.Up(Key.Escape);
            await Pass(test);
        }
    }

    /// <summary>A moment passes, and whatever was asked has its answer.</summary>
    static async Task Pass(TestScene test)
    {
        do
        {
            await Wait.Until(static () => Cloud.Connection.Unanswered == 0, pause: 1);
            test.Run(.3f, .05f);
            await Task.Yield();
        }
        while (Cloud.Connection.Unanswered > 0);
    }
}
