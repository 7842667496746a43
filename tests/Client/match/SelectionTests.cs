/*
 * Loads a hero selection for a local match and checks, whenever it polls until play begins, that
 * something covers the middle of the battlefield. One more update then has to uncover it.
 */
using Velmora.Client.Match;
using Velmora.Sim;

namespace Velmora.Client.Tests.Match;

public sealed class SelectionTests
{
    [Fact]
    public void Hero_selection_hides_the_battlefield_until_play_begins()
    {
        using var test = new TestScene();
        var match = (GameScene)LocalMatch.CreateHeroSelection(MatchModeType.AIMatching, seed: 7);
        test.App.Scenes.Load(match);
        test.RunUntil(() =>
        {
            if (HasBegun()) return true;
            Assert.False(IsBattlefieldVisible());
            return false;
        }, "the battle begins");
        test.Run(1, .05f);
        Assert.True(IsBattlefieldVisible());

        static bool HasBegun() => MatchSimulation.Verified!.Global.Status >= GamePlayStatus.Game;

        bool IsBattlefieldVisible()
        {
            test.App.Stage.UpdateLayout();
            // The loop climbs from the node that was hit to the direct child of the match's root;
            // no hit at all also counts as an open view.
            var topmostNode = test.App.Stage.Root.HitTest(test.App.Stage.Root.Bounds.Middle);
            while (topmostNode != null && topmostNode.Parent != match.Root) topmostNode = topmostNode.Parent;
            return topmostNode == null || topmostNode == match.World || topmostNode == match.Canvas;
        }
    }
}
