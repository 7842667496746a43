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
    [InlineData(20, 'a', null)]                    // French: what is at the place of Q is A, and is called so
    [InlineData(16, ',', null)]
    [InlineData(30, '1', null)]
    [InlineData(51, 'ñ', null)]                    // no letter's place
    [InlineData(79, 1 << 30 | 79, null)]           // an arrow
    public void Every_keyboard_has_the_letters_and_digits_that_stand_on_the_buttons(int place, int written, Key? name) =>
        Assert.Equal(name, SdlInput.NameByPlace(place, written));
}
