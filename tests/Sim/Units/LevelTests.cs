/*
 * Checks how a unit changes over time: levels and experience, regular income, the end of stuns and
 * silence, and regeneration. The tests change a unit through a reference into the frame, so what
 * they set is what the next ticks of the Arena work with. Experience goes through AddXPAndCoin,
 * which raises the level by at most one per call and keeps the surplus.
 */
namespace Velmora.Sim.Tests.Units;

public class LevelTests
{
    [Fact]
    public void Surplus_experience_counts_with_the_next_gain()
    {
        using var arena = new Arena();
        var hero = arena.AddHero(0);
        ref var unit = ref arena.Unit(hero);
        unit.LevelUpStats = new() { HealthAdd = 50, BaseDamageAdd = -7 };
        // The first level costs 159, so 466 - 159 = 307 remain. That would pay for the second
        // level (297) as well, but it has to wait for another call.
        unit.AddXPAndCoin(arena.Frame, hero, 159 + 297 + 10, 40);
        Assert.Equal((1, 307, 297, 40), (unit.Level, (int)unit.XP, (int)unit.LevelXP, (int)unit.Coins));
        Assert.Equal((1050, 1050), ((int)unit.BaseStats.Health.Value, (int)unit.BaseStats.Health.MaxValue));
        Assert.Equal(-7, unit.BaseStats.BaseDamage.Value);

        // A gain of 0 is enough to use the surplus: 307 - 297 = 10.
        unit.AddXPAndCoin(arena.Frame, hero, 0, 0);
        Assert.Equal((2, 10), (unit.Level, (int)unit.XP));

        unit.Level = 13;
        // 10 + 2400 - 1200 = 1210 remain at level 14.
        unit.AddXPAndCoin(arena.Frame, hero, 1200 + 1200, 0);
        Assert.Equal((14, 1210), (unit.Level, (int)unit.XP));
        unit.AddXPAndCoin(arena.Frame, hero, 0, 0);
        // Level 14 is the highest. Experience is now held at 1200 despite the surplus and the new
        // 500, while coins still add up (40 + 5).
        unit.AddXPAndCoin(arena.Frame, hero, 500, 5);
        Assert.Equal((14, 1200, 45), (unit.Level, (int)unit.XP, (int)unit.Coins));
    }

    [Fact]
    public void Each_level_adds_a_fifteenth_of_the_heirlooms_bonus()
    {
        using var arena = new Arena();
        var hero = arena.AddHero(0);
        arena.Frame.SetPlayerData(0, new() { MaxHealth = 150, Speed = 5, PhysicalDamage = 30, MagicDamage = 45 });
        ref var unit = ref arena.Unit(hero);
        // Init needs the player data, so it comes after SetPlayerData. It already grants the first
        // fifteenth, which is why level 0 is expected to have level + 1 shares.
        unit.Init(arena.Frame, 0);
        for (int level = 0; level < 2; level++)
        {
            ref var stats = ref unit.BaseStats;
            Assert.Equal(1000 + 10 * (level + 1), (int)stats.Health.MaxValue);
            // Speed is compared in raw units of 1/65536. Its bonus is also divided by 100: 5 / 15
            // / 100 * 65536 = 218.45, cut to 218.
            Assert.Equal(4 * 65536 + 218 * (level + 1), stats.Speed.Value.Raw);
            // Damage stats are negative, so the bonus lowers them.
            Assert.Equal((-2 * (level + 1), -3 * (level + 1)),
                ((int)stats.PhysicalDamage.Value, (int)stats.MagicDamage.Value));
            unit.AddXPAndCoin(arena.Frame, hero, unit.GetLevelXP(level + 1), 0);
        }
    }

    [Fact]
    public void Income_begins_after_fifteen_seconds()
    {
        using var arena = new Arena();
        var hero = arena.AddHero(0);
        arena.RunSeconds(15.9);
        Assert.Equal(0, arena.Unit(hero).Coins);
        // The first payment falls between 15.9 and 16.2 seconds, and the second one is not yet
        // due.
        arena.RunSeconds(0.3);
        Assert.Equal((5, 2), ((int)arena.Unit(hero).Coins, (int)arena.Unit(hero).XP));
    }

    [Fact]
    public void Tutorial_opponent_never_levels_up()
    {
        using var arena = new Arena(MatchModeType.NoviceGuidance);
        var opponent = arena.AddHero(1);
        // 1000 would be plenty for a hero in another mode, where the first level costs 159.
        arena.Unit(opponent).AddXPAndCoin(arena.Frame, opponent, 1000, 0);
        Assert.Equal(0, arena.Unit(opponent).Level);
    }

    [Fact]
    public void Silence_continues_after_a_stun()
    {
        using var arena = new Arena();
        ref var unit = ref arena.Unit(arena.AddHero(0));
        unit.PlayerState = PlayerState.Stunned;
        unit.StateTime = 1;
        unit.PlayerStateTime.SilencedTime = 2;
        arena.RunSeconds(0.5);
        Assert.Equal(PlayerState.Stunned, unit.PlayerState);
        arena.RunSeconds(0.6);
        Assert.Equal(PlayerState.Silenced, unit.PlayerState);
        // Both times run from the start: after 2.6 seconds the silence of 2 is over, although 1 +
        // 2 = 3 would not be.
        arena.RunSeconds(1.5);
        Assert.Equal(PlayerState.Normal, unit.PlayerState);
    }

    [Fact]
    public void Regeneration_is_only_displayed_above_50_per_second()
    {
        using var arena = new Arena();
        int displayCount = 0;
        arena.Events.Subscribe<EventChangesHealth>(this, _ => displayCount++);
        ref var stats = ref arena.Unit(arena.AddHero(0)).BaseStats;
        stats.Health.Value = 100;
        stats.HealthRegen.Value = 40;
        arena.RunSeconds(1);
        // Health is rounded because the share of each tick, such as 40 / 60, has no exact
        // fixed-point value.
        Assert.Equal((140, 0), (stats.Health.Value.RoundToInt, displayCount));
        stats.HealthRegen.Value = 60;
        arena.RunSeconds(1);
        // The event comes with each of the 60 ticks, not once per second.
        Assert.Equal((200, 60), (stats.Health.Value.RoundToInt, displayCount));
    }
}
