/*
 * Checks how a match answers commands and held inputs: learning skills, raising a stake, locking a
 * target, changing practice settings and standing idle. A test builds its own Arena, adds heroes
 * to slots, and then either queues a command with Send or writes into the lasting input of a slot
 * through arena[slot]. Nothing happens until Run or RunSeconds steps the match, so the assertions
 * come after it. They read the components of the hero, or count events that the test has
 * subscribed to before the ticks run.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Heroes;

public class CommandTests
{
    [Fact]
    public void Learning_a_skill_needs_a_skill_point_and_the_right_level()
    {
        using var arena = new Arena();
        // This reference stays bound to the component in the frame, so the assertions below see
        // what the ticks have changed without fetching the unit again.
        ref var unit = ref arena.Unit(arena.AddHero(0));
        void Learn(int skill)
        {
            arena.Send(0, new OptionSkillCommand { LevelUpSkillId = skill });
            arena.Run();
        }

        // The new hero can pay for one step. Skill 3 is refused without using the point, skill 1
        // takes it, and skill 2 finds none left, which gives (1, 0, 0).
        Learn(3);
        Learn(1);
        Learn(2);
        Assert.Equal((1, 0, 0), (unit.InputInfo.Skill1Level, unit.InputInfo.Skill2Level, unit.InputInfo.Skill3Level));
        // Three more levels pay for three more steps: skill 1 goes from 1 to 2, and skill 2 from 0
        // to 2. The second request for skill 1 is over the cap and mustn't use up a point, or
        // skill 2 would stop at 1. The last request, for skill 3, gets nothing.
        unit.Level = 3;
        foreach (int skill in new[] { 1, 1, 2, 2, 3 }) Learn(skill);
        Assert.Equal((2, 2, 0), (unit.InputInfo.Skill1Level, unit.InputInfo.Skill2Level, unit.InputInfo.Skill3Level));

        // With 4, the caps add up to 5, so they can't replace the count of points. With 15, they
        // add up to exactly 15.
        HeroMovementSystem.GetCurMaxSkillLevel(4, out int first, out int second, out int third);
        Assert.Equal((2, 2, 1), (first, second, third));
        HeroMovementSystem.GetCurMaxSkillLevel(15, out first, out second, out third);
        Assert.Equal((6, 6, 3), (first, second, third));
    }

    /// <summary>
    /// 300 lies between two accepted amounts and is still refused, so a check of the range wouldn't
    /// do. A refused amount leaves the stake at 0.
    /// </summary>
    [Theory]
    [InlineData(100, 100)]
    [InlineData(500, 500)]
    [InlineData(300, 0)]
    [InlineData(-100, 0)]
    [InlineData(1_000_000, 0)]
    public void Stake_can_only_be_raised_by_the_amounts_on_offer(int amount, int stake)
    {
        using var arena = new Arena(MatchModeType.LadderMatching);
        var hero = arena.AddHero(0);
        arena.Send(0, new RaiseCommand { RaiseCount = amount });
        arena.Run();
        Assert.Equal(stake, arena.Frame.Get<PlayerData>(hero).RaiseCount);
    }

    /// <summary>
    /// Players who attack a palace only hold the attack button. So do absent players who have put a weight on the key.
    /// </summary>
    [Theory]
    [InlineData("nothing", true)]
    [InlineData("walks to and fro", false)]
    [InlineData("pushes against a wall", true)]
    [InlineData("strikes", false)]
    [InlineData("holds the button for nothing", true)]
    public void Player_is_idle_if_the_hero_does_nothing_despite_held_buttons(string behaviour, bool isIdle)
    {
        using var arena = new Arena();
        var hero = arena.AddHero(0);
        int warnings = 0;
        arena.Events.Subscribe<EventHangUpPrompt>(this, _ => warnings++);
        // Set once before the loop, because the input of a slot lasts from tick to tick. The
        // button therefore counts as held for all 42 seconds.
        if (behaviour is "strikes" or "holds the button for nothing") arena[0].curPressedSkillId = 4;
        for (int second = 0; second < 42; second++)
        {
            // Stamping the current tick as the release frame stands for a strike once a second. It
            // is what separates this case from a button held for nothing.
            if (behaviour == "strikes") arena.Frame.Get<Abilities>(hero).CurReleaseAbilityFrame = arena.Frame.Tick;
            // The walker alternates between 91 and 1, while the other hero keeps to 91 until
            // something stops it. Both send a direction all the time, so the input alone can't
            // tell them apart.
            if (behaviour == "pushes against a wall" || behaviour == "walks to and fro" && second % 2 == 0)
                arena[0].Direction = 91;
            else if (behaviour == "walks to and fro") arena[0].Direction = 1;
            arena.RunSeconds(1);
        }
        // An idle hero causes exactly one warning in 42 seconds, not one for each tick that it
        // stays idle.
        Assert.Equal(isIdle ? 1 : 0, warnings);
        Assert.Equal(isIdle, arena.Frame.Get<Score>(hero).HangUpTime > 4);
    }

    [Theory]
    [InlineData(0, false)]
    [InlineData(2, false)]
    [InlineData(1, true)]
    public void Only_enemies_can_be_locked_as_targets(int slot, bool isLocked)
    {
        using var arena = new Arena();
        EntityRef hero = arena.AddHero(0);
        arena.AddHero(1, 3);
        arena.AddHero(2, 2);
        ref var abilities = ref arena.Frame.Get<Abilities>(hero);
        ref var shot = ref arena.Frame.Open(abilities.Abilitys)[0].Data.SkillShot;
        // The range is set so that distance doesn't decide the result: the enemy at 3 can be
        // locked, the team mate at 2 can't.
        shot.ViewRange = 8;
        // The input counts heroes from 1, so slot 1 is sent as 2.
        arena[0].LockHeroId = (byte)(slot + 1);
        arena[0].skillId = 4;
        arena.Run();
        var expected = isLocked ? HeroMovementSystem.GetHeroEntity(arena.Frame, slot) : EntityRef.None;
        Assert.Equal((expected, expected), (abilities.LockTarget, shot.Target));
    }

    [Fact]
    public void Practice_settings_only_work_in_practice_mode()
    {
        // The mode is fixed when the Arena is built, so each pass needs a new one. The same
        // command then yields 1000 coins or none.
        foreach (var (mode, coins) in new[] { (MatchModeType.Practice, 1000), (MatchModeType.Matching, 0) })
        {
            using var arena = new Arena(mode);
            ref var unit = ref arena.Unit(arena.AddHero(0));
            arena.Send(0, new PracticeSettingCommand { IsAddCoins = true });
            arena.Run();
            Assert.Equal(coins, unit.Coins);
        }
    }

    [Fact]
    public void Resetting_the_level_doesnt_revive_a_dead_hero()
    {
        using var arena = new Arena(MatchModeType.Practice);
        EntityRef hero = arena.AddHero(0);
        arena.Unit(hero).Level = 2;
        arena.Hit(hero, EntityRef.None, 5000);
        // The reset still lowers the level of the dead hero from 2 to 0. It just mustn't bring the
        // hero back to life on the way.
        arena.Send(0, new PracticeSettingCommand { IsResetLevel = true });
        arena.Run();
        Assert.True(arena.Unit(hero).IsDead);
        Assert.Equal(0, arena.Unit(hero).Level);
    }

    [Fact]
    public void Resetting_the_level_restores_the_stats_of_the_first_level()
    {
        using var arena = new Arena(MatchModeType.Practice);
        EntityRef hero = arena.AddHero(0);
        ref var unit = ref arena.Unit(hero);
        arena.Frame.SetPlayerData(0, new() { MaxHealth = 150, Speed = 5, PhysicalDamage = 30 });
        // Health grows and damage shrinks with the level here, so the reset has to undo changes in
        // both directions.
        unit.LevelUpStats = new() { HealthAdd = 100, BaseDamageAdd = -6 };
        unit.LevelXP = unit.GetLevelXP(1);
        var before = (unit.BaseStats, unit.Level, unit.LevelXP);
        // A slot carries one command per tick, so three level-ups need three runs.
        for (int i = 0; i < 3; i++)
        {
            arena.Send(0, new PracticeSettingCommand { IsLevelUp = true });
            arena.Run();
        }
        Assert.Equal(3, unit.Level);
        arena.Send(0, new PracticeSettingCommand { IsResetLevel = true });
        arena.Run();
        Assert.Equal(before, (unit.BaseStats, unit.Level, unit.LevelXP));
    }
}
