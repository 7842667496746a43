/*
 * Checks which player names count as equal by comparing the keys that PlayerName.GetLookalikeKey
 * makes of them.
 */
namespace Velmora.Rules.Tests;

public sealed class NameTests
{
    [Theory]
    [InlineData("tiger", "Tiger")]
    [InlineData("Alex", "AIex")]
    [InlineData("A|ex", "Alex")]
    [InlineData("tiger7", "tiger\uFF17")]
    [InlineData("勇者Ⅳ", "勇者IV")]
    [InlineData("猫❤", "猫❤\uFE0F")]
    [InlineData("José", "Jose\u0301")]
    [InlineData("Don Miau", "Don  Miau")]
    [InlineData("Тигр", "тигр")]
    public void Player_names_that_look_alike_count_as_the_same_name(string name, string other) =>
        Assert.Equal(PlayerName.GetLookalikeKey(name), PlayerName.GetLookalikeKey(other));

    [Theory]
    [InlineData("Ian", "lan")]
    [InlineData("José", "Jose")]
    [InlineData("Don Miau", "Donmiau")]
    [InlineData("猫", "貓")]
    public void Player_names_that_look_different_count_as_different_names(string name, string other) =>
        Assert.NotEqual(PlayerName.GetLookalikeKey(name), PlayerName.GetLookalikeKey(other));
}
