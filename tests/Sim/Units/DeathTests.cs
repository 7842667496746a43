/*
 * Checks what a fatal hit sets off: the wait for the respawn, coins, streaks and scores, and the
 * end of the match. Each test builds its own Arena, places units, and kills with Hit(victim,
 * source, damage). Heroes have 1000 health, so 2000 kills at once, while 10 only leaves the source
 * on record as an attacker. Run and RunSeconds then advance the game, and the results are read
 * back from the frame.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Units;

public class DeathTests
{
    [Fact]
    public void Dead_hero_respawns_after_a_time_that_grows_with_the_match()
    {
        using var arena = new Arena();
        EntityRef hero = arena.AddHero(0), opponent = arena.AddHero(1, 5);
        arena.Frame.Global.GameTime = 100;
        arena.Hit(hero, opponent, 2000);
        Assert.Equal(12, (int)arena.Unit(hero).Cooldown);
        Assert.Equal(1, arena.Frame.Get<Score>(hero).Deaths);
        // While the hero is dead its collider is only a trigger, so it doesn't block others. The
        // respawn has to undo this.
        Assert.True(arena.Frame.Get<PhysicsCollider2D>(hero).IsTrigger);

        // 11.9 and 11.9 + 0.2 = 12.1 seconds enclose the wait of 12, so a respawn that is clearly
        // too early or too late fails.
        arena.RunSeconds(11.9);
        Assert.True(arena.Unit(hero).IsDead);
        arena.RunSeconds(0.2);
        Assert.Equal(1000, arena.Unit(hero).BaseStats.Health.Value);
        Assert.Equal(Arena.Lanes.Sides[0].SpawnPoints[0], arena.Position(hero));
        Assert.False(arena.Frame.Get<PhysicsCollider2D>(hero).IsTrigger);

        arena.Frame.Global.GameTime = 900;
        arena.Hit(hero, opponent, 2000);
        Assert.Equal(50, (int)arena.Unit(hero).Cooldown);
    }

    [Fact]
    public void Reward_for_a_killed_hero_depends_on_its_streak()
    {
        using var arena = new Arena();
        EntityRef killer = arena.AddHero(0), helper = arena.AddHero(2, 1);
        EntityRef successfulOpponent = arena.AddHero(1, 5), unluckyOpponent = arena.AddHero(3, 6);
        // Kills in a row count as a positive number, deaths in a row as a negative one.
        arena.Unit(successfulOpponent).ContinuousKillingOrContinuousDeath = 4;
        arena.Unit(unluckyOpponent).ContinuousKillingOrContinuousDeath = -2;

        // The helper has to hit before the fatal blow, because the assist goes to a hero who hurt
        // the victim earlier.
        arena.Hit(successfulOpponent, helper, 10);
        arena.Hit(successfulOpponent, killer, 2000);
        // including 100 for the first kill of the match
        Assert.Equal((400, 100), ((int)arena.Unit(killer).Coins, (int)arena.Unit(helper).Coins));
        // This victim brings 550 - 400 = 150 coins. The one with four kills in a row brought 300
        // without the bonus.
        arena.Hit(unluckyOpponent, killer, 2000);
        Assert.Equal(550, (int)arena.Unit(killer).Coins);
        EntityRef[] heroes = [successfulOpponent, unluckyOpponent, killer];
        // A death turns a winning streak into -1 (from 4), but extends a losing one (from -2 to
        // -3).
        Assert.Equal([-1, -3, 2], heroes.Select(hero => arena.Unit(hero).ContinuousKillingOrContinuousDeath));
        Assert.Equal((2, 1), (arena.Frame.Get<Score>(killer).HeroKills, arena.Frame.Get<Score>(helper).HeroAssists));
    }

    [Theory]
    [InlineData(599, false, 200)]
    [InlineData(600, false, 0)]
    [InlineData(599, true, 300)]        // including 100 for the first kill of the match
    [InlineData(600, true, 0)]
    public void Death_that_no_hero_caused_is_credited_to_the_last_attacker_for_ten_seconds(int ticks,
        bool isWithoutKiller, int coins)
    {
        using var arena = new Arena();
        EntityRef hero = arena.AddHero(0), opponent = arena.AddHero(1, 5), tower = arena.AddTower(1, 20);
        arena.Hit(hero, opponent, 10);
        // 60 ticks are a second, so 599 is just within the ten seconds. Regular income hasn't
        // begun by then, so the coins come from the kill alone.
        arena.Run(ticks);
        arena.Hit(hero, isWithoutKiller ? EntityRef.None : tower, 2000);
        Assert.Equal(coins, (int)arena.Unit(opponent).Coins);
    }

    [Fact]
    public void Heroes_near_a_minion_killed_by_a_tower_get_a_share_of_the_reward()
    {
        using var arena = new Arena();
        EntityRef nearHero = arena.AddHero(0, 10), farHero = arena.AddHero(2, 14), minion = arena.AddMinion(1);
        // The tower belongs to the heroes' team. The limit for a share lies between the hero at 10
        // and the one at 14.
        arena.Hit(minion, arena.AddTower(0, 0, 5), 2000);
        Assert.Equal((75, 45), ((int)arena.Unit(nearHero).Coins, (int)arena.Unit(nearHero).XP));
        Assert.Equal(0, arena.Unit(farHero).Coins);
    }

    [Theory]
    [InlineData(true)]
    [InlineData(false)]
    public void Last_tower_counts_even_if_its_attacker_no_longer_exists(bool hasAttacker)
    {
        using var arena = new Arena(MatchModeType.Solo);
        EntityRef hero = arena.AddHero(0), frontTower = arena.AddTower(1, 10), backTower = arena.AddTower(1, 20);
        var spawner = arena.Frame.Create();
        arena.Frame.Add(spawner, new Spawner { TeamID = 0 });
        int winner = -1;
        arena.Events.Subscribe<EventGameEnded>(this, e => winner = e.VictoriousTeam);
        // Without an attacker, the tower count, the protection times and the end of the match must
        // come out the same; only the coins are missing.
        var attacker = hasAttacker ? hero : EntityRef.None;

        arena.Hit(frontTower, attacker, 2000);
        Assert.Equal((1, 12), (arena.Frame.Global.TowersTeam1, (int)arena.Frame.Global.TowerTeam1ProtectDuration));
        Assert.Equal(GamePlayStatus.Game, arena.Frame.Global.Status);
        arena.Hit(backTower, attacker, 2000);
        Assert.Equal((0, 16), (arena.Frame.Global.TowersTeam1, (int)arena.Frame.Global.BaseTeam1ProtectDuration));
        // In this mode the fall of the last tower is enough, and no palace has to be destroyed.
        Assert.Equal(GamePlayStatus.Finished, arena.Frame.Global.Status);
        Assert.Equal(hasAttacker ? 200 + 300 : 0, (int)arena.Unit(hero).Coins);
    }

    [Fact]
    public void Destroyed_palace_ends_the_match()
    {
        using var arena = new Arena();
        arena.Hit(arena.AddTower(0, 0, isBase: true), EntityRef.None, 2000);
        Assert.Equal(GamePlayStatus.Finished, arena.Frame.Global.Status);
    }
}
