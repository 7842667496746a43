/*
 * Checks what a tower reports when a hero approaches: the range circle for players and the steps
 * of the tutorial. CreateArena sets up a hostile tower, then the tests move the hero by writing
 * its position and give the game two ticks to send its events.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Units;

public class TowerWarningTests
{
    static Arena CreateArena(MatchModeType mode, out EntityRef tower)
    {
        var arena = new Arena(mode);
        tower = arena.AddTower(1);
        // The ability is changed by reference, inside the frame's own list, so the tower uses this
        // range and only looks for enemies. The caller has to dispose of the arena.
        ref var attack = ref arena.Frame.Open(arena.Frame.Get<Abilities>(tower).Abilitys)[0];
        attack.Data.AutoAbility.Range = 7;
        attack.Data.AutoAbility.Conditions = BehaviorConditions.EnemyTeam;
        return arena;
    }

    [Fact]
    public void Tower_shows_its_range_to_a_player_who_comes_near()
    {
        using var arena = CreateArena(MatchModeType.Matching, out var tower);
        var hero = arena.AddHero(0, 12);
        string shownCircle = "";
        arena.Events.Subscribe<EventShowRangeCircle>(this,
            e => shownCircle = (e.Player == hero, e.NearRange, e.InRange).ToString());
        (int, (bool, bool, bool))[] steps =
            [(12, (false, false, false)), (9, (true, true, false)), (7, (true, false, true))];
        foreach (var (x, expected) in steps)
        {
            arena.Frame.Get<Transform2D>(hero).Position.X = x;
            arena.Run(2);
            Assert.Equal(expected.ToString(), shownCircle);
        }
    }

    [Fact]
    public void Tutorial_reacts_to_the_hero_of_team_0_near_a_tower()
    {
        using var arena = CreateArena(MatchModeType.NoviceGuidance, out var tower);
        var steps = new List<int>();
        arena.Events.Subscribe<EventNoviceGuidanceStep>(this, e => steps.Add(e.Step));
        var hero = arena.AddHero(8, 9);   // no local player controls this hero
        arena.Run(2);
        arena.Frame.Get<Transform2D>(hero).Position.X = 6;
        // The target is set by hand, so the test doesn't depend on when the tower picks one.
        arena.Frame.Open(arena.Frame.Get<Abilities>(tower).Abilitys)[0].Data.AutoAbility.Target = hero;
        arena.Run(2);
        // Each stage lasts two ticks, yet each step may be reported only once.
        Assert.Equal([11, 12], steps);
        Assert.True(arena.Frame.Global.NoviceGuidance is { CarefulTower: true, LeaveTowerAttackRange: true });
    }
}
