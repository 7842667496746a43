using Velmora.Screen.Window;

namespace Velmora.Screen.Tests.Window;

public sealed class SdlInputTests
{
    [Theory]
    [InlineData(20, 'й', Key.Q)]                   // Russian
    [InlineData(26, 'ς', Key.W)]                   // Greek
    [InlineData(30, '&', Key.D1)]                  // French
    [InlineData(31, 'é', Key.D2)]
    [InlineData(39, 'à', Key.D0)]
    [InlineData(20, 'a', null)]                    // French: the key at the position of Q writes A, and is named A
    [InlineData(16, ',', null)]
    [InlineData(30, '1', null)]
    [InlineData(51, 'ñ', null)]                    // not the position of a letter
    [InlineData(79, 1 << 30 | 79, null)]           // an arrow
    public void Key_whose_character_names_no_key_is_named_by_its_position(int position, int character, Key? name) =>
        Assert.Equal(name, SdlInput.GetKeyByPosition(position, character));
}
