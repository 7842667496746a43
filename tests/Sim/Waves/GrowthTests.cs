/*
 * Checks the stats that Spawner.InitMinionBaseStats gives a minion, depending on its type and the
 * game time. The rows lie around the times where a new stage begins, such as 239 and 240.
 */
namespace Velmora.Sim.Tests.Waves;

public sealed class GrowthTests : IDisposable
{
    /// <summary>
    /// xUnit creates an object of this class for each row, so no row sees the arena of another.
    /// </summary>
    readonly Arena arena = new();

    public void Dispose() => arena.Dispose();

    [Theory]
    [InlineData(MinionType.Soldier, 239, 1000, 0, 0)]
    [InlineData(MinionType.Soldier, 240, 1800, 40, -8)]
    [InlineData(MinionType.Soldier, 539, 2600, 40, -40)]
    [InlineData(MinionType.Mage, 540, 2240, 60, -62)]
    [InlineData(MinionType.Tank, 960, 9100, 260, -320)]
    [InlineData(MinionType.SuperSoldier, 1799, 34500, 260, -1075)]
    [InlineData(MinionType.Tank, 2000, 28300, 260, -720)]
    [InlineData(MinionType.None, 2000, 1000, 0, 0)]
    public void Minions_get_stronger_during_the_match(MinionType type, int time, int health, int resistance, int damage)
    {
        ref var minion = ref arena.Unit(arena.AddMinion(1));
        minion.MinionType = type;
        arena.Frame.Global.GameTime = time;
        // Type and time have to be set before this call. From 240 to 539 a soldier's resistance
        // stays at 40, while health grows from 1800 to 2600. Type None keeps its stats.
        Spawner.InitMinionBaseStats(arena.Frame, ref minion);
        Assert.Equal((health, resistance, damage),
            ((int)minion.BaseStats.Health.Value, (int)minion.BaseStats.PhysicalResistance.Value,
                (int)minion.BaseStats.BaseDamage.Value));
    }
}
