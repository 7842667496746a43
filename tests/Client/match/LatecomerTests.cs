/*
 * Starts a match in which one of two clients is missing, lets him come, and checks heroes, teams,
 * the mirrored view and the names in the statistics.
 */
using Velmora.Client.Match;

namespace Velmora.Client.Tests.Match;

public sealed class LatecomerTests
{
    /// <summary>The player himself, a friend, a foe.</summary>
    [Theory]
    [InlineData(0, 1, 0)]
    [InlineData(1, 0, 0)]
    [InlineData(1, 0, 1)]
    public void Who_comes_after_play_has_begun_has_his_hero_and_his_place(int late, int ownTeam, int otherTeam)
    {
        using var match = new TwoClients(otherTeam, ownTeam, late);
        // Only the punctual client has a hero so far, so the local player is missing just when
        // client 0 is late.
        Assert.Equal((1, late == 0), (GameManager.Heroes.Count, GameManager.GetLocalPlayer().IsNone));
        match.Come(late);
        match.Run(1);
        Assert.False(GameManager.GetLocalPlayer().IsNone);
        Assert.Equal(ownTeam == otherTeam ? 0 : 1, GameManager.EnemyHeroes.Count);
        Assert.Equal(ownTeam == 1, match.Scene.World.IsMirrored);
        match.App.Stage.Tap("statisticsBtn");
        match.Run(.5f);
        var names = match.Scene.Root.FindAll<Widget>("playerName").Where(name => name.IsShown).Select(name => name.Text);
        // Descending order puts #FFD800 before both #83E0F5 and #FF7273, so P0 comes first
        // whatever the order of the widgets.
        Assert.Equal(["<color=#FFD800>P0</color>", $"<color={(ownTeam == otherTeam ? "#83E0F5" : "#FF7273")}>P1</color>"], names.OrderDescending());
    }
}
