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
    /// <summary>One test for each language, because tests run in parallel.</summary>
    public static TheoryData<string> Languages => [.. TextTable.Languages];

    [Theory]
    [MemberData(nameof(Languages))]
    public void Every_screen_fits_every_window_in_all_states_and_languages(string language)
    {
        using var test = new TestScene();
        var check = new LayoutCheck(test.App);
        var errors = new List<string>();
        test.App.Texts.Language = language;
        foreach (string screen in test.App.Screens.Names)
        {
            var table = new ScreenTable(DataPath.Combine("screens"), screen);
            foreach (string? state in table.States.Prepend(null))
            {
                var tree = table.CreateTree(state);
                var root = test.Root.Add(test.App.Screens.Build(screen, state, samples: true));
                AddTapHandlers(root, tree);
                errors.AddRange(check.FindErrors(root).Select(error => $"{screen} {state}, {language}, {error}"));
                root.Destroy();
            }
        }
        Assert.True(errors.Count == 0, string.Join('\n', errors));
    }

    /// <summary>
    /// Adds a tap handler to each button of a screen, as its panel would. Without one, a widget doesn't count as a
    /// button. The nodes have the same order as the widgets in the table.
    /// </summary>
    static void AddTapHandlers(Node node, JsonObject tree)
    {
        if (tree["tap"] != null) ((Widget)node).Clicked += static () => { };
        if (tree["kids"] is not JsonArray kids) return;
        foreach (var (child, childTree) in node.Children.Zip(kids)) AddTapHandlers(child, childTree!.AsObject());
    }

    /// <summary>
    /// Finds widgets that are missing in a table, taps that fail, and everything that doesn't fit. New panels are
    /// tested automatically.
    /// </summary>
    [Theory, Trait("Long", "")]
    [MemberData(nameof(Languages))]
    public void Home_screen_match_and_every_panel_fit_and_handle_every_tap(string language) =>
        CheckAllPanels(SampleKind.Usual, language);

    [Theory]
    [InlineData(SampleKind.Newcomer, "es")]
    [InlineData(SampleKind.Veteran, "pt")]
    public void Every_panel_fits_empty_lists_long_names_and_high_numbers(SampleKind kind, string language) =>
        CheckAllPanels(kind, language);

    /// <summary>
    /// All panels, in an order that needs few matches. The panels of a match come one after the other and share the
    /// match. Choosing a hero comes last, because it needs a new match.
    /// </summary>
    static readonly string[] tables = [.. Panel.Tables.OrderBy(static table =>
    {
        var panel = Panel.CreateFor(table)!;
        return panel is CharacterSelectionManager ? "~" : panel.GetType().Namespace;
    })];

    static void CheckAllPanels(SampleKind kind, string language) => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        test.App.OpenWebPage = static _ => { };
        await using var account = await SampleAccount.SignIn(test.App.Preferences, kind);
        var check = new LayoutCheck(test.App) { PlayerTexts = [.. account.PlayerTexts] };
        var errors = new List<string>();
        string step = "";
        Log.LineLogged += (kind, text) =>
        {
            if (kind == LogKind.Error) errors.Add($"{step}: {text}");
        };
        test.App.Texts.Language = language;
        await CheckScene(test, check, new MainMenu(), error => errors.Add($"home, {language}, {error}"));
        var match = LocalMatch.CreateScene(GameData.Heroes[0], MatchModeType.AIMatching, 0, seed: 7, language);
        await CheckScene(test, check, match, error => errors.Add($"match, {language}, {error}"));
        foreach (string table in tables)
            await TapThrough(test, check, table, button => step = $"{table}, {language}, {button}",
                error => errors.Add($"{step}, {error}"));
        Assert.True(errors.Count == 0, string.Join('\n', errors.Distinct()));
    });

    /// <summary>Checks the home screen, or a match with all its controls.</summary>
    static async Task CheckScene(TestScene test, LayoutCheck check, Scene scene, Action<string> report)
    {
        test.App.Scenes.Load(scene);
        for (int i = 0; i < 30; i++) await WaitUntilIdle(test);
        foreach (string error in check.FindErrors(scene.Root)) report(error);
        await CloseWithEscape(test, scene, check, report);
    }

    static async Task TapThrough(TestScene test, LayoutCheck check, string table, Action<string> setStep,
        Action<string> report)
    {
        setStep("open");
        var scene = test.App.Scenes.All[^1];
        var panel = scene is GameScene ? Panel.FindOrNull(scene, table) : null;
        if (panel != null) PanelScene.Open(panel);
        else
        {
            scene = PanelScene.CreateFor(Panel.CreateFor(table)!);
            test.App.Scenes.Load(scene);
        }
        for (int i = 0; panel is not { IsOpen: true }; i++)
        {
            Assert.True(i < 1000, table + " never opens");
            await WaitUntilIdle(test);
            panel = Panel.FindOrNull(scene, table);
        }
        var tappedButtons = new HashSet<Node>();
        CheckLayout();
        while (test.App.Scenes.All.Contains(scene)
            && FindButton(test.App.Stage, panel.Widgets, tappedButtons) is { } button)
        {
            setStep(button.Name);
            test.App.Stage.Tap(button);
            await WaitUntilIdle(test);
            if (!panel.IsOpen) panel.Open();
            CheckLayout();
        }
        setStep("close");
        await CloseWithEscape(test, scene, check, report);
        panel.Close();
        await WaitUntilIdle(test);
        Assert.False(panel.Widgets.IsShown);

        void CheckLayout()
        {
            test.Run(.8f, .1f);                          // until everything has slid into place
            if (!test.App.Scenes.All.Contains(scene)) return;        // the button has started a match
            foreach (var layer in scene.Root.Children.SkipWhile(layer => layer != panel.Widgets).ToArray())
                foreach (string error in check.FindErrors(layer)) report(error);
            panel.Widgets.MoveToFront();                     // so that windows above the panel don't hide its buttons
        }
    }

    /// <summary>
    /// Returns the next button that a finger can reach and that hasn't been tapped yet. One row of a list is enough.
    /// </summary>
    static Widget? FindButton(Stage stage, Node node, HashSet<Node> tappedButtons)
    {
        if (!node.Visible) return null;
        stage.UpdateLayout();
        if (node is Widget { IsButton: true, IsActive: true } button
            && stage.Root.HitTest(button.Bounds.Middle) is { } touchedNode
            && IsInside(touchedNode, button) && tappedButtons.Add(button))
            return button;
        foreach (var child in node is ScrollList ? node.Children.Take(1) : node.Children)
            if (FindButton(stage, child, tappedButtons) is { } nextButton) return nextButton;
        return null;
    }

    internal static bool IsInside(Node? node, Node outer)
    {
        while (node != null && node != outer) node = node.Parent;
        return node != null;
    }

    /// <summary>
    /// Presses Esc until no reachable close or back button is left. What is behind the closed panel must appear in the
    /// same frame.
    /// </summary>
    static async Task CloseWithEscape(TestScene test, Scene scene, LayoutCheck check, Action<string> report)
    {
        for (int i = 0; FindExit() is { } button; i++)
        {
            if (i == 20)
            {
                report($"Esc doesn't press \"{button.Name}\"");
                return;
            }
            test.App.Keys.PressKey(Key.Escape);
            bool isFull = check.FindGap(scene.Root) == null;
            for (int frame = 0; frame < 3 && isFull; frame++)
            {
                test.App.Update(1 / 60f);
                if (check.FindGap(scene.Root) is { } gap) report($"nothing covers {gap} while Esc closes a panel");
            }
            await WaitUntilIdle(test);
            test.App.Keys.ReleaseKey(Key.Escape);
            await WaitUntilIdle(test);
        }

        Widget? FindExit() => ((string[])["close", "closeBtn", "back"]).SelectMany(scene.Root.FindAll<Widget>)
            .FirstOrDefault(button => button.IsShown && FindButton(test.App.Stage, button, []) == button);
    }

    /// <summary>Waits until all requests have got their responses.</summary>
    static async Task WaitUntilIdle(TestScene test)
    {
        do
        {
            await Wait.Until(static () => Cloud.Connection.PendingRequests == 0, pause: 1);
            test.Run(.3f, .05f);
            await Task.Yield();
        }
        while (Cloud.Connection.PendingRequests > 0);
    }
}
