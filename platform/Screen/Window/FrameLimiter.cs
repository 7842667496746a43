using System.Diagnostics;
using System.Runtime.InteropServices;

namespace Velmora.Screen.Window;

/// <summary>
/// Limits the frame rate to that of the display if the driver doesn't, as in
/// software rendering. More frames than can be shown only waste power.
/// </summary>
sealed class FrameLimiter
{
    [StructLayout(LayoutKind.Sequential)]
    struct DisplayMode { public uint Format; public int Width, Height, Rate; public nint Data; }

    [DllImport("SDL2")] static extern int SDL_GetCurrentDisplayMode(int display, out DisplayMode mode);

    readonly double frameTime = 1 / Math.Max(60.0, SDL_GetCurrentDisplayMode(0, out var mode) == 0 ? mode.Rate : 60);
    readonly Stopwatch clock = Stopwatch.StartNew();
    double nextFrame;

    public void Wait()
    {
        double now = clock.Elapsed.TotalSeconds;
        // The delay is slightly short, so that it never conflicts with a driver that waits for the display.
        nextFrame = Math.Max(nextFrame + frameTime * .99, now);
        if (nextFrame - now is > .0005 and var remaining) Thread.Sleep(TimeSpan.FromSeconds(remaining));
    }
}
