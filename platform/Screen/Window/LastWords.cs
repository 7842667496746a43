using System.Runtime.InteropServices;

namespace Velmora.Screen.Window;

/// <summary>
/// Why the game can't begin, or had to end, for who opened it by a double click: on Windows and macOS such a program has no console.
/// </summary>
public static class LastWords
{
    const uint IsError = 0x10;

    [DllImport("SDL2")]
    static extern int SDL_ShowSimpleMessageBox(
        uint flags, [MarshalAs(UnmanagedType.LPUTF8Str)] string title, [MarshalAs(UnmanagedType.LPUTF8Str)] string message, nint window);

    public static void Say(string text)
    {
        Console.Error.WriteLine(text);
        if (OperatingSystem.IsLinux()) return;
        try
        {
            SdlInput.FindLibrary();
            SDL_ShowSimpleMessageBox(IsError, "Velmora", text, 0);
        }
        catch (DllNotFoundException) { }                           // then this is what is wrong, and only the console can tell
    }
}
