/*
 * Checks that a match scene and its panels can be garbage collected once another scene is loaded:
 * Visit plays the match and returns only weak references, which the test then polls while it
 * forces collections.
 */
using System.Runtime.CompilerServices;
using Velmora.Client.Match;
using Velmora.Sim;

namespace Velmora.Client.Tests.Match;

public sealed class LeftMatchTests
{
    sealed class OtherScene : Scene;

    [Fact]
    public void Match_is_freed_with_all_its_panels_after_leaving_it()
    {
        using var test = new TestScene();
        var objects = Visit(test);
        test.App.Scenes.Load(new OtherScene());
        test.Run(1, .1f);
        // Pictures and sounds that are still being loaded hold the match until they are done.
        Wait.BlockUntil(() =>
        {
            GC.Collect();
            return !objects.Any(static item => item.IsAlive);
        }, DescribeLeftovers, "the match and its panels are freed");

        // Target is null for a collected object, so the message names only the types that are
        // still alive.
        string DescribeLeftovers() => string.Join(", ", objects.Select(static item => item.Target?.GetType().Name)
            .Where(static name => name != null));
    }

    /// <summary>A separate method, so that no local variable of the test holds the match.</summary>
    [MethodImpl(MethodImplOptions.NoInlining)]
    static WeakReference[] Visit(TestScene test)
    {
        var match = LocalMatch.CreateScene(GameData.Heroes[0], MatchModeType.AIMatching, 0, seed: 7);
        test.App.Scenes.Load(match);
        test.RunUntil(static () => MatchSimulation.Verified!.Global.Status == GamePlayStatus.Game);
        // FindOrNull can give null for a table, which OfType drops. The NotEmpty check below keeps
        // the test from passing without having opened a single panel.
        Panel[] panels = [.. Panel.Tables.Select(table => Panel.FindOrNull(match, table)).OfType<Panel>()];
        foreach (var panel in panels)
        {
            panel.Open();
            test.Run(.5f, .1f);
            panel.Close();
            test.Run(.5f, .1f);
        }
        Assert.NotEmpty(panels);
        return [new(match), .. panels.Select(static panel => new WeakReference(panel))];
    }
}
