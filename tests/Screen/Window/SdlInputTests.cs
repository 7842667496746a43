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
    public void Keys_whose_character_cant_be_their_name_are_named_by_position(int position, int written, Key? name) =>
        Assert.Equal(name, SdlInput.GetKeyByPosition(position, written));
}
