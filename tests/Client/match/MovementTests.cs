using Velmora.Client.Match;
using Velmora.Sim;

namespace Velmora.Client.Tests.Match;

public sealed class MovementTests
{
    /// <summary>
    /// A client learns late that another hero has turned round. Until then, it predicts that the hero walks on.
    /// </summary>
    /// <param name="maxStep">ground units per rendered frame; a walking hero moves by .08</param>
    [Theory, InlineData(60, .2f), InlineData(100, .25f), InlineData(250, .4f)]
    public void Heroes_of_others_turn_round_without_jumping(int ping, float maxStep)
    {
        using var match = new TwoClients(otherTeam: 0, ping);
        var hero = HeroMovementSystem.GetHeroEntity(MatchSimulation.Verified!, 1);
        var view = EntityViews.Instance!.Find(hero)!;
        float longestStep = 0;
        for (int i = 0; i < 240; i++)
        {
            match.OtherInput = new() { Direction = Input.ConvertDirectionSet(new(i / 40 % 2 == 0 ? 1 : -1, 0)) };
            var earlierPosition = view.Ground;
            match.Run(1 / 60f);
            longestStep = Math.Max(longestStep, Vector2.Distance(view.Ground, earlierPosition));
        }
        Assert.InRange(longestStep, .05f, maxStep);
    }
}
