using System.Runtime.InteropServices;

namespace Velmora.Screen.Window;

/// <summary>
/// Why the game can't begin, or had to end, also for who opened it by a double click: he sees no console.
/// </summary>
public static class LastWords
{
    const uint IsError = 0x10;

    [DllImport("SDL2")]
    static extern int SDL_ShowSimpleMessageBox(
        uint flags, [MarshalAs(UnmanagedType.LPUTF8Str)] string title, [MarshalAs(UnmanagedType.LPUTF8Str)] string message, nint window);

    /// <summary>Somebody has started the game from a console, or nobody could press a button: this is no desktop.</summary>
    public static bool AreReadThere => OperatingSystem.IsLinux()
        && (!Console.IsInputRedirected || string.IsNullOrEmpty(Environment.GetEnvironmentVariable("XDG_CURRENT_DESKTOP")));

    public static void Say(string text)
    {
        Console.Error.WriteLine(text);
        if (AreReadThere) return;
        try
        {
            SdlInput.FindLibrary();
            SDL_ShowSimpleMessageBox(IsError, "Velmora", text, 0);
        }
        catch (DllNotFoundException) { }                           // then this is what is wrong, and only the console can tell
    }
}
