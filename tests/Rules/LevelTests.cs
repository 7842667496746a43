/*
 * Checks that PlayerLevels.Normalize turns experience into levels: 450 at level 1 pays 100, then
 * 300, and leaves 50 at level 3.
 */
namespace Velmora.Rules.Tests;

public sealed class LevelTests
{
    [Theory]
    [InlineData(1, 0, 450, 3, 50)]
    [InlineData(1, 0, 100, 2, 0)]
    [InlineData(5, 70, 0, 5, 70)]
    [InlineData(31, 79_999, 1, 32, 0)]
    [InlineData(98, 0, 400_000, 99, 80_000)]
    public void Player_level_rises_with_experience_up_to_99(int level, int exp, int gained, int newLevel, int newExp) =>
        Assert.Equal((newLevel, newExp), PlayerLevels.Normalize(level, exp + gained));
}
