using Velmora.Engine;

namespace Velmora.Sim;

// Makes new minions stronger during the match. They get much stronger at each of four times, and a little stronger in
// each minute between these times.
public partial struct Spawner
{
    readonly record struct Step(int Resistance, int Health, int HealthEachMinute, int Damage, int DamageEachMinute);

    /// <summary>Match times in seconds at which new minions get much stronger.</summary>
    static readonly int[] StepTimes = [240, 540, 960, 1260];
    /// <summary>
    /// FullGrown: match time in seconds from which minions don't get any stronger. MinutesOfFullGrown: minutes that
    /// then count for the last step.
    /// </summary>
    const int FullGrown = 1800, MinutesOfFullGrown = 10;

    static readonly Step[] Soldier =
    [
        new(40, 1600, 200, 0, 8),
        new(80, 2600, 300, 40, 10),
        new(150, 4700, 600, 110, 25),
        new(150, 7700, 1200, 235, 50)
    ];
    static readonly Step[] Mage =
    [
        new(30, 1200, 160, 0, 10),
        new(60, 2000, 240, 50, 12),
        new(100, 3680, 480, 134, 30),
        new(100, 6080, 960, 284, 60)
    ];
    static readonly Step[] Tank =
    [
        new(100, 4000, 300, 40, 0),
        new(160, 5500, 400, 120, 0),
        new(260, 8300, 800, 320, 0),
        new(260, 12300, 1600, 720, 0)
    ];
    static readonly Step[] SuperSoldier =
    [
        new(80, 6000, 400, 0, 10),
        new(160, 8000, 500, 50, 15),
        new(260, 11500, 1000, 155, 40),
        new(260, 16500, 2000, 355, 80)
    ];

    /// <summary>Sets the stats of a new minion, depending on the match time.</summary>
    public static void InitMinionBaseStats(Frame frame, ref CharacterData minion)
    {
        var time = frame.Global.GameTime;
        var steps = minion.MinionType switch
        {
            MinionType.Soldier => Soldier,
            MinionType.Mage => Mage,
            MinionType.Tank => Tank,
            MinionType.SuperSoldier => SuperSoldier,
            _ => null,
        };
        if (steps == null || time < StepTimes[0]) return;

        int index = StepTimes.Length - 1;
        while (time < StepTimes[index]) index--;
        int minutes = time >= FullGrown ? MinutesOfFullGrown : (int)((time - StepTimes[index]) / 60) + 1;
        var step = steps[index];
        Set(ref minion.BaseStats.PhysicalResistance, step.Resistance);
        Set(ref minion.BaseStats.Health, step.Health + step.HealthEachMinute * minutes);
        Set(ref minion.BaseStats.BaseDamage, -step.Damage - step.DamageEachMinute * minutes);
    }

    static void Set(ref StatsData stat, int value)
    {
        stat.Value = value;
        stat.MaxValue = value;
    }
}
