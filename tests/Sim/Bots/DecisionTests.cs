/*
 * Tests the decisions of bots one at a time. A test sets up a small arena with AddHero and the
 * Arena helpers, writes health, state or ranges straight into the frame, and calls Decide on a
 * fresh decision object with that frame and the hero. Some decisions also choose an enemy, which
 * is read back through BotBrain.Target. By the way the tests use them, even hero numbers are the
 * bot's own team and odd ones its enemies, and the next arguments are the position. Arena.Run
 * moves the simulation on where a decision needs a newer tick.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests;

public sealed class DecisionTests : BotTestBase
{
    [Fact]
    public void Reaction_time_check_passes_once_per_interval_and_for_the_whole_tick()
    {
        var hero = AddHero(0);
        var check = new CheckReactionTime { MinReactionTim = 10, MaxReactionTim = 20 };
        // With gaps of 10 to 19 ticks, 200 ticks hold at most 20 reactions (1, 11, ... 191) and at
        // least 10 if the first one comes early.
        var reactionTicks = new List<int>();
        for (int i = 0; i < 200; i++)
        {
            Arena.Run();
            if (!check.Decide(Frame, hero)) continue;
            reactionTicks.Add(Frame.Tick);
            // A second question in the same tick must get the same yes. If the first call used up
            // the reaction, a later branch that asks in this tick would be refused.
            Assert.True(check.Decide(Frame, hero));
        }
        Assert.InRange(reactionTicks.Count, 10, 20);
        // Zip pairs each reaction with the one after it. The longest gap allowed is 19, so
        // MaxReactionTim = 20 is an exclusive limit.
        Assert.All(reactionTicks.Zip(reactionTicks.Skip(1)), pair => Assert.InRange(pair.Second - pair.First, 10, 19));
    }

    [Theory]
    [InlineData(0.15, 0, 1, false)]
    [InlineData(0.15, 900, 1, false)]
    [InlineData(0.15, 900, 2, true)]
    [InlineData(0.15, 50, 2, false)]   // both enemies are weaker than the bot
    [InlineData(0.25, 900, 2, false)]
    [InlineData(0.02, 0, 0, true)]
    public void Hurt_bots_retreat_from_two_enemies_with_more_health(double health, int enemyHealth, int opponents,
        bool flees)
    {
        var hero = AddHero(0);
        // The rows give health as a share of 1000, so 0.15 becomes 150. That is less than the 900
        // of each enemy in the third row, but more than the 50 in the fourth.
        Arena.Unit(hero).BaseStats.Health.Value = (Fp)(health * 1000);
        for (int i = 0; i < opponents; i++)
        {
            var opponent = AddHero(2 * i + 1, 3 + i);
            // Zero health would mean a dead enemy, as in the tests below, so a row with 0 gets a
            // living enemy with 1 health.
            Arena.Unit(opponent).BaseStats.Health.Value = FpMath.Max(enemyHealth, 1);
        }
        Assert.Equal(flees, new HasBackToCity { BackToCityType = BackToCityType.MoveBackToCity }.Decide(Frame, hero));
    }

    [Fact]
    public void Bots_recall_only_far_from_their_base_without_enemies_near_and_never_when_stunned()
    {
        var hero = AddHero(0);
        Arena.Unit(hero).BaseStats.Health.Value = 100;
        var recall = new HasBackToCity();
        Assert.True(recall.Decide(Frame, hero));
        Arena.Unit(hero).PlayerState = PlayerState.Stunned;
        Assert.False(recall.Decide(Frame, hero));
        Assert.False(new InDanger().Decide(Frame, hero));
        Assert.False(new HasRecovery().Decide(Frame, hero));
        // The stun must end here, or the next refusal could come from it and not from the place
        // near the base.
        Arena.Unit(hero).PlayerState = default;
        Frame.Get<Transform2D>(hero).Position = new(-25, 0);
        Assert.False(recall.Decide(Frame, hero));
        // Back at the starting place, where recall was allowed above, only the new enemy can be
        // the reason for the refusal.
        Frame.Get<Transform2D>(hero).Position = default;
        AddHero(1, 9);
        Arena.Run();
        Assert.False(recall.Decide(Frame, hero));
    }

    [Fact]
    public void Lone_bots_are_in_danger_from_two_enemies_but_not_from_one()
    {
        var hero = AddHero(0);
        AddHero(1, 3);
        Assert.False(new HasDanger().Decide(Frame, hero));
        AddHero(3, 4);
        Arena.Run();
        Assert.True(new HasDanger().Decide(Frame, hero));
        // The team mate stands 8 away. The default Company still reports danger, while Company = 9
        // reaches far enough to make it two against two.
        AddHero(2, 0, 8);   // a team mate that will arrive soon
        Arena.Run();
        Assert.True(new HasDanger().Decide(Frame, hero));
        Assert.False(new HasDanger { Company = 9 }.Decide(Frame, hero));
    }

    [Fact]
    public void Bots_chase_the_weakest_enemy_that_no_tower_protects()
    {
        EntityRef hero = AddHero(0), strongEnemy = AddHero(1, 3), weakEnemy = AddHero(3, 5);
        Arena.Unit(weakEnemy).BaseStats.Health.Value = 100;
        Arena.Run();
        Assert.False(new HasPrey().Decide(Frame, hero));   // both together are too strong
        Assert.True(new HasPrey { Odds = Fp.Half }.Decide(Frame, hero));
        // Decide doesn't just answer: it also stores the enemy it chose, so the target is checked
        // after each successful call.
        Assert.Equal(weakEnemy, BotBrain.Target(Frame, hero));
        var tower = Arena.AddTower(1, 9);
        Frame.Add<TowerData>(tower);
        // The tower at 9 is 4 away from the weak enemy at 5 and 6 away from the strong one at 3. A
        // range of 4 therefore protects the weak one only, and the choice must move to the strong
        // one.
        Frame.Open(Frame.Get<Abilities>(tower).Abilitys)[0].Data.AutoAbility.Range = 4;
        Assert.True(new HasPrey { Odds = Fp.Half }.Decide(Frame, hero));
        Assert.Equal(strongEnemy, BotBrain.Target(Frame, hero));
    }

    [Theory]
    [InlineData(true, 1, 1)]
    [InlineData(false, 1, 0.5)]           // the player wins without help
    [InlineData(false, 0.3, 1, 1)]        // even with help, the player loses against two enemies
    [InlineData(false, 1, 1, 0, 2)]       // nobody has hit the player for two seconds
    [InlineData(false, 1, 1, 0, 0, true)] // a bot controls the hero in need
    public void Bots_help_a_player_if_that_can_turn_the_fight(
        bool isHelped, double health, double enemyHealth, int moreEnemies = 0, int calmSeconds = 0, bool isBot = false)
    {
        EntityRef hero = AddHero(0), player = AddHero(2, 9), opponent = AddHero(1, 11);
        for (int i = 0; i < moreEnemies; i++) AddHero(3, 12);
        Arena.Unit(player).BaseStats.Health.Value = (Fp)(health * 1000);
        Arena.Unit(opponent).BaseStats.Health.Value = (Fp)(enemyHealth * 1000);
        Arena.Run(2);
        Frame.Get<PlayerData>(player).AITakeover = isBot;
        // Marks the player as hit in this tick. This has to come after the first Run and before
        // RunSeconds, since the calm seconds are meant to make the hit old.
        Arena.Unit(player).InjuredFrame = Frame.Tick;
        if (calmSeconds > 0) Arena.RunSeconds(calmSeconds);
        Assert.Equal(isHelped, new HasPlayerInNeed().Decide(Frame, hero));
        // A refusal must leave no target behind, or the bot could go after an enemy it decided not
        // to fight.
        Assert.Equal(isHelped ? opponent : default, BotBrain.Target(Frame, hero));
    }

    [Fact]
    public void Bots_push_an_undefended_tower_once_three_minions_attack_it()
    {
        var hero = AddHero(0);
        var tower = Arena.AddTower(1, 10);
        // The tower at 10 reaches from 3 to 17, so the minions at 8 are under fire while the hero
        // at 0 is outside.
        Frame.Open(Frame.Get<Abilities>(tower).Abilitys)[0].Data.AutoAbility.Range = 7;
        for (int i = 0; i < 3; i++) Arena.AddMinion(0, 8, i);
        var defender = Arena.AddMinion(1, 12);
        var push = new HasPushTowerOrBase();
        // The answer is partly random, so the same frame is asked 100 times and the agreements are
        // counted.
        int CountPushes() => Enumerable.Range(0, 100).Count(_ => push.Decide(Frame, hero));
        // Not one yes in 100 shows that a living defender rules the push out before chance plays a
        // part.
        Assert.Equal(0, CountPushes());
        Arena.Unit(defender).BaseStats.Health.Value = 0;
        // About 75 are expected with a standard deviation of about 4.3, so the limits leave
        // roughly three and a half deviations on either side.
        Assert.InRange(CountPushes(), 60, 90);   // three times out of four
    }

    [Theory]
    [InlineData(true, 2, 0, 1)]
    [InlineData(false, 2, 0, 1, 1)]       // a tower is left
    [InlineData(false, 1, 0, 1)]          // one hero isn't enough for an undamaged palace
    [InlineData(true, 1, 0, 0.5)]
    [InlineData(false, 2, 1, 1)]
    [InlineData(true, 2, 1, 0.5)]
    [InlineData(false, 2, 0, 1, 0, 8)]   // an enemy respawns too soon
    [InlineData(true, 2, 0, 1, 0, 40)]
    public void Bots_attack_the_palace_only_if_they_outnumber_its_defenders(
        bool isOpen, int heroes, int opponents, double health, int towers = 0, int respawnSeconds = 0)
    {
        var hero = AddHero(0);
        for (int i = 1; i < heroes; i++) AddHero(2 * i, 5);
        for (int i = 0; i < opponents; i++) AddHero(2 * i + 1, 30);
        if (respawnSeconds > 0)
        {
            // A dead enemy has no health, and its Cooldown holds the seconds until it returns: 8
            // are too few for the attack, 40 are enough.
            ref var deadEnemy = ref Arena.Unit(AddHero(5, 30));
            (deadEnemy.BaseStats.Health.Value, deadEnemy.Cooldown) = (0, respawnSeconds);
        }
        Arena.Unit(Arena.AddTower(1, 30, isBase: true)).BaseStats.Health.Value = (Fp)(health * 1000);
        // Written after the palace has been added, so the number from the row is what the decision
        // reads.
        Frame.Global.TowersTeam1 = towers;
        Assert.Equal(isOpen, new IsPalaceOpen().Decide(Frame, hero));
    }

    /// <summary>
    /// An ability has the values of one type, such as a shot or an automatic attack. Accessing the values of another
    /// type clears them, so bots must check the type before they read the range.
    /// </summary>
    [Fact]
    public unsafe void Bots_read_the_range_of_an_ability_without_clearing_its_values()
    {
        var tower = Arena.AddTower(1, 5);
        // A reference into the frame and not a copy, so the later assertion sees whether the call
        // cleared the stored range.
        ref var shot = ref Frame.Open(Frame.Get<Abilities>(tower).Abilitys)[0];
        shot.Data.AutoAbility.Range = 7;
        // This ability holds the values of an automatic attack and no skill range, so the answer
        // is 0 although its own range is 7.
        Assert.Equal(0, AIUtils.RangeOf(Frame.Get<Abilities>(tower).GetAbility(Frame, AbilityType.Attack)));
        Assert.Equal(7, shot.Data.AutoAbility.Range);

        var hero = AddHero(0);
        ref var attack = ref SetSkill(hero, AbilityType.Attack, 0);
        attack.Data.RangeSkill.AttackRange = 3;
        // Runs the action itself next to a tower, because it reads ranges too and must leave the
        // hero's 3 as it is.
        new PushTowerOrBase().Update(Frame, hero);
        Assert.Equal(3, attack.Data.RangeSkill.AttackRange);
    }
}
