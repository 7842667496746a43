using System.Runtime.InteropServices;

namespace Velmora.Screen.Window;

/// <summary>
/// Tells the player why the game can't start, or had to end. Players who opened the game by a double click see no
/// console, so they get a message box.
/// </summary>
public static class FatalErrorMessage
{
    const uint IsError = 0x10;

    [DllImport("SDL2")]
    static extern int SDL_ShowSimpleMessageBox(uint flags, [MarshalAs(UnmanagedType.LPUTF8Str)] string title,
        [MarshalAs(UnmanagedType.LPUTF8Str)] string message, nint window);
    [DllImport("user32", CharSet = CharSet.Unicode)]
    static extern int MessageBoxW(nint window, string message, string title, uint flags);

    /// <summary>
    /// Whether the game was started from a console, or there is no desktop on which anybody could click a button.
    /// Always false on Windows and macOS, where most players have none.
    /// </summary>
    public static bool HasConsole => OperatingSystem.IsLinux()
        && (!Console.IsInputRedirected
            || string.IsNullOrEmpty(Environment.GetEnvironmentVariable("XDG_CURRENT_DESKTOP")));

    public static void Show(string text)
    {
        Console.Error.WriteLine(text);
        if (HasConsole) return;
        if (OperatingSystem.IsWindows())
        {
            // SDL is missing if the player opened the program inside the zip file.
            _ = MessageBoxW(0, text, "Velmora", IsError);
            return;
        }
        try
        {
            SdlInput.FindLibrary();
            SDL_ShowSimpleMessageBox(IsError, "Velmora", text, 0);
        }
        catch (DllNotFoundException) { }                // SDL itself is missing, so only the console can show the text
    }
}
