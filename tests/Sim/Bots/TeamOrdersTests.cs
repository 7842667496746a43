/*
 * Tests the orders that AISystem gives to bots as a team, and their reaction to a player's
 * signals. A test places heroes, runs GankAI, a whole update or a few ticks, and then reads which
 * events reached each bot with RemoveEvents, where an empty string means none. Some also read
 * values such as Target or DefendTime that are stored in the bot's state machine.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests;

public sealed class TeamOrdersTests : BotTestBase
{
    [Fact]
    public void Bots_hunt_the_weakest_enemy_if_stronger_and_retreat_if_weaker()
    {
        EntityRef strongHero = AddHero(0);
        EntityRef teamMate = AddHero(2, 1);
        // Stands 18 away from the nearest enemy and must be left out. That leaves two against two,
        // so the order has to follow from strength and not from numbers.
        EntityRef farHero = AddHero(4, -15);
        EntityRef weakEnemy = AddHero(1, 3, 0, "kitten");
        EntityRef weakestEnemy = AddHero(3, 4, 0, "kitten");
        Arena.Unit(weakestEnemy).BaseStats.Health.Value = 900;
        AISystem.GankAI(Frame);
        Assert.Equal(("OnGank", "OnGank", ""), (RemoveEvents(strongHero), RemoveEvents(teamMate),
            RemoveEvents(farHero)));
        Assert.Equal(("OnCollectiveRetreat", "OnCollectiveRetreat"),
            (RemoveEvents(weakEnemy), RemoveEvents(weakestEnemy)));
        // Both enemies are of the same kind, so the health of 900 is what singles this one out.
        Assert.Equal(weakestEnemy, HFSM.GetEntity(Frame, teamMate, "Target"));
    }

    /// <summary>
    /// Bots gather at the player, attack the enemy near the player, or retreat to the next building behind the player.
    /// </summary>
    [Fact]
    public void Bots_follow_the_signals_of_their_team()
    {
        EntityRef player = AddHero(0, -8), teamMate = AddHero(2), opponent = AddHero(1, 2);
        Frame.Global.Towers(0) = 2;
        var nextTower = Frame.LanePaths.GetTowerPoint(0, 1);   // the player stands next to the foremost tower
        // The rows share one arena and build on each other. RemoveEvents takes away the events of
        // a row, so the next one sees only its own. The last row expects the place of the Defend
        // row again, and no event.
        foreach (var (signal, place, expectedEvent) in new[]
        {
            (InputMessageType.Gather, Arena.Position(player), ""),
            (InputMessageType.Attack, Arena.Position(opponent), "OnTagAttack"),
            (InputMessageType.Defend, nextTower, "OnCollectiveRetreat"), (InputMessageType.QuickMessage, nextTower, ""),
        })
        {
            Arena.Send(0, new InputMessageCommand { IsEnabled = true, Type = signal });
            Arena.Run();
            Assert.Equal(place, Frame.Global.Calls[0].Place);
            // The opponent must receive nothing, since a signal is meant for the sender's team.
            Assert.Equal((expectedEvent, ""), (RemoveEvents(teamMate), RemoveEvents(opponent)));
        }
    }

    [Fact]
    public void Bots_get_no_order_if_equally_strong_or_without_an_enemy_in_sight()
    {
        EntityRef leftHero = AddHero(0), rightHero = AddHero(1, 5);
        AISystem.GankAI(Frame);
        Frame.Get<Transform2D>(rightHero).Position = new(15, 0);
        // With 1 health this enemy would be easy prey, so at a distance of 15 only its being out
        // of sight can hold the order back.
        Arena.Unit(rightHero).BaseStats.Health.Value = 1;
        Arena.Run();
        AISystem.GankAI(Frame);
        Assert.Equal(("", ""), (RemoveEvents(leftHero), RemoveEvents(rightHero)));
    }

    [Fact]
    public void Expected_fight_damage_counts_three_attacks_and_all_ready_skills()
    {
        var hero = AddHero(0);
        var table = Frame.Assets.Find<AiHeroConfig>("damage")!;
        Assert.Equal(600, AIUtils.FightDamage(Frame, hero, table, onlyLearned: true));
        // The 100 more come from skills that the hero hasn't learned yet.
        Assert.Equal(700, AIUtils.FightDamage(Frame, hero, table, onlyLearned: false));
        // A skill that is still cooling down isn't ready, and without it the sum falls from 600 to
        // 300.
        SetSkill(hero, AbilityType.Skill_1, 6).TimeControl.Time = 5;
        Assert.Equal(300, AIUtils.FightDamage(Frame, hero, table, onlyLearned: true));
        Frame.Get<PlayerData>(hero).Info = default;
        // Heroes that aren't in the table have default values.
        Assert.Equal(450, AIUtils.FightDamage(Frame, hero, table, onlyLearned: true));
    }

    [Theory]
    [InlineData(900, 2000, false, false, true)]
    [InlineData(900, 3000, false, false, false)]    // the tower has less than a third of the hero's health
    [InlineData(900, 2000, true, false, false)]     // minions take the tower's shots
    [InlineData(900, 2000, true, true, true)]       // the tower aims at the hero nevertheless
    public void Bots_leave_the_range_of_a_tower_without_minions_to_cover_them(
        int towerHealth, int health, bool hasCover, bool isShotAt, bool isWarned)
    {
        var tower = Arena.AddTower(1);
        ref var shot = ref Frame.Open(Frame.Get<Abilities>(tower).Abilitys)[0];
        shot.Data.AutoAbility.Range = 7;
        // The hero's 7.5 lies slightly beyond the range of 7, so the warning has to come before
        // the hero is well inside.
        var hero = AddHero(0, (Fp)7.5);
        // A tower with 900 is worth a warning to a hero with 2000 (0.45) but not to one with 3000
        // (0.3, less than a third).
        Arena.Unit(tower).BaseStats.Health.Value = towerHealth;
        Arena.Unit(hero).BaseStats.Health.Value = health;
        if (hasCover) Arena.AddMinion(0, -5);
        if (isShotAt) Arena.Unit(tower).AttackingTarget = hero;
        // A target counts only with a recent shot. Without one, the last attack is put at tick
        // -100, long past.
        Arena.Unit(tower).AttackingFrame = isShotAt ? Frame.Tick : -100;
        new AISystem().Update(Frame);
        Assert.Equal(isWarned ? "OnAvoidAttackTower" : "", RemoveEvents(hero));
        // DefendTime is set together with the warning, to between 1 and 2, and stays 0 without it.
        Assert.InRange(HFSM.GetInt(Frame, hero, "DefendTime"), isWarned ? 1 : 0, isWarned ? 2 : 0);
    }
}
