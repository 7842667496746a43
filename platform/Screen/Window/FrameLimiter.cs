using System.Diagnostics;
using System.Runtime.InteropServices;

namespace Velmora.Screen.Window;

/// <summary>
/// Limits the frame rate to the display's rate, because additional frames would only waste power. With a graphics card,
/// the driver does this by itself, but not in software rendering.
/// </summary>
sealed class FrameLimiter
{
    [StructLayout(LayoutKind.Sequential)]
    struct DisplayMode { public uint Format; public int Width, Height, Rate; public nint Data; }

    [DllImport("SDL2")] static extern int SDL_GetCurrentDisplayMode(int display, out DisplayMode mode);

    [DllImport("SDL2")] static extern int SDL_GetWindowDisplayIndex(nint window);

    const double MinRate = 60;

    readonly Stopwatch clock = Stopwatch.StartNew();
    double frameTime = 1 / MinRate, nextFrame;

    /// <summary>Uses the rate of the display that shows most of the window. The player may move the window.</summary>
    public void FollowDisplay(nint window)
    {
        if (SDL_GetCurrentDisplayMode(SDL_GetWindowDisplayIndex(window), out var mode) == 0)
            frameTime = 1 / Math.Max(MinRate, mode.Rate);
    }

    public void Wait()
    {
        double currentTime = clock.Elapsed.TotalSeconds;
        // The delay is slightly too short on purpose: if the driver waits for the display, this method must not wait
        // longer.
        nextFrame = Math.Max(nextFrame + frameTime * .99, currentTime);
        if (nextFrame - currentTime is > .0005 and var remaining) Thread.Sleep(TimeSpan.FromSeconds(remaining));
    }
}
