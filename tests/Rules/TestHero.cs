using Velmora.Engine;
using Velmora.Sim;

namespace Velmora.Tests;

static class TestHero
{
    /// <summary>Returns what a player's hero has done in a match.</summary>
    public static HeroResult Create(int team, string accountId, Score score = default, int raisedStake = 0) =>
        new(new EntityRef(accountId.FirstOrDefault(), 1), team, accountId, accountId, 0, 0, 1, score, 100, raisedStake,
            [], IsRemote: true);
}
