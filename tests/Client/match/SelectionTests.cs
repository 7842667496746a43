using Velmora.Client.Match;
using Velmora.Sim;

namespace Velmora.Client.Tests.Match;

public sealed class SelectionTests
{
    [Fact]
    public void Hero_selection_hides_the_battlefield_until_play_begins()
    {
        using var test = new TestScene();
        var match = (GameScene)LocalMatch.Choose(MatchModeType.AIMatching, seed: 7);
        test.App.Scenes.Load(match);
        while (!HasBegun())
        {
            Assert.False(IsSeen());
            test.Run(.1f, .05f);
        }
        test.Run(1, .05f);
        Assert.True(IsSeen());

        static bool HasBegun() => MatchSimulation.Verified!.Global.Status >= GamePlayStatus.Game;

        bool IsSeen()
        {
            test.App.Stage.UpdateLayout();
            var top = test.App.Stage.Root.HitTest(test.App.Stage.Root.Bounds.Middle);
            while (top != null && top.Parent != match.Root) top = top.Parent;
            return top == null || top == match.World || top == match.Canvas;
        }
    }
}
