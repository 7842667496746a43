/*
 * Checks how WindowSize combines the saved size with the size of the screen.
 */
using Velmora.Screen.Window;

namespace Velmora.Screen.Tests.Window;

public sealed class WindowSizeTests : IDisposable
{
    readonly TestApp test = new();

    public void Dispose() => test.Dispose();

    [Fact]
    public void Window_opens_in_its_last_size_but_never_larger_than_the_screen()
    {
        var size = new WindowSize(test.App.Preferences);
        Assert.Equal((1280, 720), size.Fit(1920, 1040));
        // Each side is limited separately: 720 shrinks to 688, while 1280 still fits into 1366.
        Assert.Equal((1280, 688), size.Fit(1366, 688));
        Assert.Equal((2560, 1440), size.Fit(3840, 2080));               // 1280 pixels would be tiny
        test.App.Preferences.SetInt("window-width", 1280);              // saved by an older version
        test.App.Preferences.SetInt("window-height", 720);
        // The saved size is multiplied by the old unit: 1280 * 1.5 = 1920 and 720 * 1.5 = 1080.
        Assert.Equal((1920, 1080), size.Fit(3840, 2080, oldUnit: 1.5f));
        size.Save(isFull: false, 1600, 900);
        // Saving in full screen must keep the 1600 x 900 of the window.
        size.Save(isFull: true, 1920, 1040);
        Assert.Equal((1600, 900), new WindowSize(test.App.Preferences).Fit(1920, 1040));
        Assert.Equal((1366, 688), size.Fit(1366, 688));
    }
}
