using Velmora.Client.Gallery;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Screen.Text;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Tests.Gallery;

[Trait("Needs", "server")]
public sealed class PanelSceneTests
{
    /// <summary>Whoever adds a panel is tested here without a word: widgets that its table lacks, and taps that go wrong.</summary>
    [Fact]
    public void Every_panel_opens_answers_every_tap_and_closes_in_every_language() => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        test.App.Browse = static _ => { };
        await using var account = await SampleAccount.SignIn(test.App.Preferences);
        var faults = new List<string>();
        string where = "";
        void Hear(LogKind kind, string text) { if (kind == LogKind.Error) faults.Add($"{where}: {text}"); }
        Log.Heard += Hear;
        try
        {
            foreach (string language in TextTable.Languages)
                foreach (string table in Panel.Tables)
                {
                    where = $"{table}, {language}";
                    test.App.Texts.Language = language;
                    await TapThrough(test, table, tap => where = $"{table}, {language}, {tap}", fault => faults.Add($"{table}, {fault}"));
                }
        }
        finally { Log.Heard -= Hear; }
        Assert.Empty(faults.Distinct());
    });

    [Fact]
    public void Home_and_the_controls_of_a_match_fit_every_window() => MainLoop.Run(async () =>
    {
        using var test = new TestScene();
        await using var account = await SampleAccount.SignIn(test.App.Preferences);
        foreach (var scene in (Scene[])[new MainMenu(), LocalMatch.Make(GameData.Heroes[0], MatchModeType.AIMatching, 0, seed: 7)])
        {
            test.App.Scenes.Load(scene);
            for (int i = 0; i < 30; i++) await Pass(test);
            Assert.Empty(Shapes.Faults(test.App.Stage, scene.Root));
        }
    });

    static async Task TapThrough(TestScene test, string table, Action<string> tells, Action<string> blames)
    {
        var scene = PanelScene.Of(Panel.OfTable(table)!);
        test.App.Scenes.Load(scene);
        Panel? panel = null;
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
        panel.Close();
        await Pass(test);
        Assert.False(panel.Widgets.IsShown);

        void Look()
        {
            test.Run(.8f, .1f);                          // all that slides in has come to rest
            foreach (string fault in Shapes.Faults(test.App.Stage, panel.Widgets)) blames(fault);
        }
    }

    /// <summary>The next button that a finger reaches and hasn't tapped yet. Of a list's rows one is enough.</summary>
    static Widget? Next(Stage stage, Node node, HashSet<Node> tapped)
    {
        if (!node.Visible) return null;
        stage.Lay();
        if (node is Widget { IsButton: true, IsActive: true } button && stage.Root.Hit(button.Place.Middle) is { } hit && IsIn(hit, button) && tapped.Add(button)) return button;
        foreach (var kid in node is Rows ? node.Kids.Take(1) : node.Kids)
            if (Next(stage, kid, tapped) is { } found) return found;
        return null;
    }

    internal static bool IsIn(Node? node, Node outer)
    {
        while (node != null && node != outer) node = node.Parent;
        return node != null;
    }

    static async Task Pass(TestScene test)
    {
        test.Run(.3f, .05f);
        await Task.Yield();
    }
}
