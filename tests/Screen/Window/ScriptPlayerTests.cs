/*
 * Plays short input scripts in a TestApp and checks the touches, keys, taps, screenshot path and
 * errors that come out. Run advances script and app together in frames of 1/60 s, so the times in
 * a script can be compared with App.Time. Widgets must be added to test.Root before Run, because
 * the script finds them by name.
 */
using Velmora.Screen.Window;

namespace Velmora.Screen.Tests.Window;

public sealed class ScriptPlayerTests : IDisposable
{
    readonly TestApp test = new();

    public void Dispose() => test.Dispose();

    /// <summary>
    /// Stops after the given seconds even if lines are left, so the duration must cover what the
    /// test expects.
    /// </summary>
    void Run(string text, float seconds)
    {
        var script = new ScriptPlayer("run.txt", text.Split('\n'));
        for (float time = 0; time < seconds; time += 1 / 60f)
        {
            script.Update(test.App, 1 / 60f);
            test.App.Update(1 / 60f);
        }
    }

    [Fact]
    public void Script_sends_touches_and_keys_at_the_given_times()
    {
        var touches = new List<string>();
        var stick = test.Root.Add(TestApp.CreateButton("stick", 100, 100));
        stick.Touched += t => touches.Add($"{test.App.Time:0.0} {t.Id} {t.Phase} {t.Position.X:0}");
        // A plus sign counts from the line before, so the move comes at 0.5 + 0.1 = 0.6. Space is
        // held from 1.2 to 1.3, so it is still down when the run ends at 1.25.
        Run("""
            # a drag of finger 2
            0.5  down 2 stick
            +0.1 move 2 stick+60,0
            1    up 2
            1.2  key Space 0.1
            """, 1.25f);
        Assert.Equal(["0.5 2 Down 150", "0.6 2 Move 210", "1.0 2 Up 210"], touches);
        Assert.True(test.App.Keys.IsDown(Key.Space));
    }

    [Fact]
    public void Script_saves_screenshots_to_paths_with_spaces()
    {
        var script = new ScriptPlayer("run.txt", ["0 shot /home/the cat/a.png"]);
        script.Update(test.App, 1 / 60f);
        Assert.Equal("/home/the cat/a.png", script.ScreenshotFile);
    }

    [Fact]
    public void Script_waits_until_a_widget_is_visible()
    {
        var delayedButton = test.Root.Add(TestApp.CreateButton("late", 100, 100));
        double? tapTime = null;
        delayedButton.Visible = false;
        delayedButton.Clicked += () => tapTime = test.App.Time;
        test.App.Scheduler.After(delayedButton, .5f, () => delayedButton.Visible = true);
        // The wait ends when the button appears at 0.5, and +0.2 counts from there, which gives
        // 0.7. The tolerance of .05 allows for three frames.
        Run("0 wait late\n+0.2 tap late", 1);
        Assert.Equal(.7, tapTime!.Value, .05);
    }

    [Theory]
    [InlineData("soon tap play", "line 1")]
    [InlineData("\n0 tap nowhere", "line 2")]
    [InlineData("0 dance", "line 1, dance")]
    [InlineData("0 wait nobody 0", "line 1, wait nobody 0: timed out")]
    public void Script_error_names_the_line_that_caused_it(string text, string expected) =>
        Assert.Contains(expected, Assert.ThrowsAny<Exception>(() => Run(text, .1f)).Message);
}
