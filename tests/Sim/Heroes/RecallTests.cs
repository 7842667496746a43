/*
 * Checks how long a recall to the spawn point takes, what interrupts it and who can't begin one.
 * The constructor puts a hero at 10, sends the recall command and runs the match, so every test
 * starts with the recall under way. Tests subscribe to the stop event after that and count how
 * often the sound is told to stop.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Heroes;

public sealed class RecallTests : IDisposable
{
    readonly Arena arena = new();
    readonly EntityRef hero;

    public RecallTests()
    {
        hero = arena.AddHero(0, 10);
        arena.Send(0, new OptionSkillCommand { BackToCity = true });
        arena.Run();
    }

    public void Dispose() => arena.Dispose();

    [Fact]
    public void Recall_takes_five_and_a_half_seconds()
    {
        // 5.4 and 5.6 seconds lie on either side of the expected time, which leaves room for the
        // ticks that the constructor has already run.
        arena.RunSeconds(5.4);
        Assert.Equal(10, arena.Position(hero).X);
        arena.RunSeconds(0.2);
        Assert.Equal(Arena.Lanes.Sides[0].SpawnPoints[0], arena.Position(hero));
        Assert.False(arena.Unit(hero).IsBackToCity);
    }

    [Theory]
    [InlineData("walks")]
    [InlineData("strikes")]
    [InlineData("is hurt")]
    public void Recall_stops_when_the_hero_moves_attacks_or_is_hit(string action)
    {
        int stopCount = 0;
        arena.Events.Subscribe<EventStopRecallSfx>(this, _ => stopCount++);
        arena.RunSeconds(3);
        if (action == "walks") arena[0].Direction = 1;
        else if (action == "strikes") arena[0].skillId = 4;
        else arena.Hit(hero, arena.AddHero(1, 12), 10);
        // 3 + 4 seconds are more than a recall takes. If the action hadn't stopped it, the hero
        // would be at the spawn point by now and not near 10.
        arena.RunSeconds(4);
        Assert.Equal(10, arena.Position(hero).X.RoundToInt);
        Assert.Equal(1, stopCount);
    }

    [Fact]
    public void Recall_sound_stops_once_when_the_hero_dies()
    {
        int stopCount = 0;
        arena.Events.Subscribe<EventStopRecallSfx>(this, _ => stopCount++);
        arena.Unit(hero).Cooldown = 9;
        arena.Hit(hero, arena.AddHero(1, 12), 5000);
        arena.RunSeconds(1);
        // The match must ignore this command. Otherwise, the sound would start and stop a second time.
        arena.Send(0, new OptionSkillCommand { BackToCity = true });
        // Six seconds are enough for a whole recall, so one that began after the death would have
        // ended by now and raised the count to 2.
        arena.RunSeconds(6);
        Assert.Equal((true, 1), (arena.Unit(hero).IsDead, stopCount));
    }

    [Fact]
    public void Stunned_hero_cant_start_a_recall()
    {
        // The hero of the constructor is already recalling, so the test needs another one.
        var other = arena.AddHero(2, 10);
        ref var unit = ref arena.Unit(other);
        unit.PlayerState = PlayerState.Stunned;
        unit.StateTime = 1;
        unit.Level = 3;
        arena.Send(2, new OptionSkillCommand { BackToCity = true, LevelUpSkillId = 1 });
        arena.Run();
        Assert.False(unit.IsBackToCity);
        Assert.Equal(0, unit.InputInfo.Skill1Level);   // the rest of the command is dropped, too
    }
}
