using System.Runtime.InteropServices;
using Velmora.Screen.Storage;

namespace Velmora.Screen.Window;

/// <summary>Opens the window in the size that it had last time, but never larger than the screen.</summary>
sealed class WindowSize(Preferences preferences)
{
    const string WidthKey = "window-pixels-x", HeightKey = "window-pixels-y", MaximizedKey = "window-full";

    /// <summary>
    /// The size that versions before 1.13 saved. On Windows, it is in units that grow with the scaling of the display.
    /// </summary>
    const string OldWidthKey = "window-width", OldHeightKey = "window-height";

    /// <summary>Pixels per inch of a Windows display without scaling.</summary>
    const float UnscaledDpi = 96;

    /// <summary>Height of the title bar in pixels.</summary>
    const int TitleBarHeight = 40;
    const uint Minimized = 0x40, Maximized = 0x80;

    [DllImport("SDL2")] static extern int SDL_GetDisplayUsableBounds(int display, [Out] int[] bounds);
    [DllImport("SDL2")] static extern int SDL_GetDisplayDPI(int display, nint diagonal, out float dpi, nint vertical);
    [DllImport("SDL2")] static extern uint SDL_GetWindowFlags(nint window);
    [DllImport("SDL2")] static extern void SDL_MaximizeWindow(nint window);

    public (int Width, int Height) GetInitialSize()
    {
        SdlInput.FindLibrary();
        var screen = new int[4];                                // x, y, width, height
        if (SDL_GetDisplayUsableBounds(0, screen) < 0) return Fit(int.MaxValue, int.MaxValue);
        float oldUnit = OperatingSystem.IsWindows() && SDL_GetDisplayDPI(0, 0, out float dpi, 0) == 0
            ? dpi / UnscaledDpi : 1;
        return Fit(screen[2], screen[3] - TitleBarHeight, oldUnit);
    }

    /// <param name="oldUnit">pixels per unit of the sizes that older versions saved</param>
    internal (int Width, int Height) Fit(int maxWidth, int maxHeight, float oldUnit = 1)
    {
        // At first, two thirds of the screen's width, because 1280 pixels are tiny on a screen with very small pixels.
        int width = maxWidth == int.MaxValue ? 1280 : Math.Max(1280, maxWidth * 2 / 3);
        return (Math.Min(GetSize(WidthKey, OldWidthKey, width), maxWidth),
            Math.Min(GetSize(HeightKey, OldHeightKey, width * 9 / 16), maxHeight));

        int GetSize(string key, string oldKey, int defaultSize)
        {
            if (!preferences.Has(oldKey)) return preferences.GetInt(key, defaultSize);
            return preferences.GetInt(key, (int)(preferences.GetInt(oldKey) * oldUnit));
        }
    }

    public void RestoreMaximized(nint window)
    {
        if (preferences.GetInt(MaximizedKey) == 1) SDL_MaximizeWindow(window);
    }

    public static bool IsMinimized(nint window) => (SDL_GetWindowFlags(window) & Minimized) != 0;

    public void Save(nint window, int width, int height)
    {
        uint state = SDL_GetWindowFlags(window);
        if ((state & Minimized) == 0) Save((state & Maximized) != 0, width, height);
    }

    /// <summary>
    /// Saves the size. The size of a maximized window isn't saved, so that the previous size can be restored.
    /// </summary>
    internal void Save(bool isFull, int width, int height)
    {
        preferences.SetInt(MaximizedKey, isFull ? 1 : 0);
        if (isFull) return;
        preferences.SetInt(WidthKey, width);
        preferences.SetInt(HeightKey, height);
    }
}
