using System.Runtime.InteropServices;
using System.Text;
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

    const int KeyDown = 0x300, ComposedText = 0x302, TypedText = 0x303, EnterKey = 13;

    [DllImport("SDL2")] static extern int SDL_Init(uint systems);
    [DllImport("SDL2")] static extern int SDL_PushEvent(byte[] sdlEvent);

    /// <summary>Sends an event to the game. Returns whether other code may handle it, too.</summary>
    static bool Send(int type, string text = "", int key = 0)
    {
        const int eventSize = 56, textOffset = 12, keyOffset = 20;
        var sdlEvent = new byte[eventSize];
        BitConverter.TryWriteBytes(sdlEvent, type);
        if (type == KeyDown) BitConverter.TryWriteBytes(sdlEvent.AsSpan(keyOffset), key);
        else Encoding.UTF8.GetBytes(text, sdlEvent.AsSpan(textOffset));
        return SDL_PushEvent(sdlEvent) == 1;
    }

    /// <summary>On macOS, the game also gets the Enter with which players choose characters.</summary>
    [Fact]
    public void Enter_belongs_to_the_input_method_until_letters_have_become_characters()
    {
        const uint events = 0x4000;
        NativeLibrary.SetDllImportResolver(typeof(SdlInputTests).Assembly, static (_, _, _) => SdlInput.LoadLibrary());
        Assert.Equal(0, SDL_Init(events));
        SdlInput.Start();
        Assert.True(Send(KeyDown, key: EnterKey));
        Send(ComposedText, "ni hao");
        Assert.Equal("ni hao", SdlInput.ComposedText);
        Assert.False(Send(KeyDown, key: EnterKey));
        Send(TypedText, "你好");
        Assert.Equal(("", "你好"), (SdlInput.ComposedText, string.Join('|', SdlInput.TypedTexts)));
        Assert.True(Send(KeyDown, key: EnterKey));
    }

    [Theory]
    [InlineData(0x40, true)]                       // Ctrl
    [InlineData(0x80 | 0x1000, true)]              // the right Ctrl key, and Num Lock
    [InlineData(0x40 | 0x200, false)]              // AltGr on Windows
    [InlineData(0x4000, false)]                    // AltGr on Linux
    [InlineData(0x1, false)]                       // Shift
    [InlineData(0, false)]
    public void Letters_typed_with_ctrl_are_part_of_a_shortcut(int modifiers, bool isShortcut) =>
        Assert.Equal(isShortcut, SdlInput.IsShortcut(modifiers));
}
