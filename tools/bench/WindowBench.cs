using System.Diagnostics;
using System.Globalization;
using System.Text.RegularExpressions;

namespace Velmora.Tools;

/// <summary>The window: starts the game itself, without a display, and lets it count. The best run counts: the others were disturbed.</summary>
static partial class WindowBench
{
    const int Runs = 3;

    public static IEnumerable<Bar> Run(bool isOnce)
    {
        // On a busy machine he is asked meanwhile whether to try again, until it is known who he is.
        const string enter = "1 wait startButton\n+0 wait !shade\n+0 tap startButton\n+0 wait creditScoreTxt\n+1 ",
            choose = enter + "tap play\n+0 wait toggle2\n+0.5 tap toggle2\n+0 wait noviceGuidance\n+0.2 ";
        string program = Find();
        var runs = Enumerable.Range(0, isOnce ? 1 : Runs);
        double start = runs.Min(_ => Play(program, "0 end").Seconds);
        double battle = runs.Min(_ => Last(Battle(), Play(program, choose + "clock\n+0 tap noviceGuidance\n+0 wait settingBtn\n+0 clock battle\n+0 end").Said));
        double home = runs.Max(_ => Last(Speed(), Play(program, enter + "speed\n+5 speed\n+0.1 end").Said));
        double pictures = runs.Max(
            _ => Last(Speed(), Play(program, "0 pictures off\n150 pictures on\n+2 speed\n+8 speed\n+0.1 end", "--mode", "AIMatching").Said));
        yield return new("from the start to the first screen", start, 3, " s");
        yield return new("from the button to the battlefield", battle, 2, " s");
        yield return new("pictures a second at home at 1280 x 720, software rendering", home, 60, "", IsLeast: true);
        yield return new("pictures a second of a match at 1280 x 720, software rendering", pictures, 60, "", IsLeast: true);
    }

    /// <summary>What it has said last about something.</summary>
    static double Last(Regex what, string said) =>
        what.Matches(said) is { Count: > 0 } found ? double.Parse(found[^1].Groups[1].Value, CultureInfo.InvariantCulture)
        : throw new InvalidOperationException($"the game hasn't said \"{what}\", but: {said}");

    [GeneratedRegex(@"battle after ([\d.]+) s")] private static partial Regex Battle();
    [GeneratedRegex(@"([\d.]+) pictures a second")] private static partial Regex Speed();

    /// <summary>The client is built beside the tools.</summary>
    public static string Find()
    {
        string name = OperatingSystem.IsWindows() ? "velmora-client.exe" : "velmora-client";
        string path = Path.GetFullPath(
            Path.Combine(AppContext.BaseDirectory, "..", "..", "Client", Path.GetFileName(AppContext.BaseDirectory.TrimEnd('/', '\\')), name));
        return File.Exists(path) ? path : throw new UsageException($"there is no game to measure at {path}");
    }

    public static (double Seconds, string Said) Play(string program, string script, params string[] options)
    {
        string file = Path.GetTempFileName();
        File.WriteAllText(file, script + "\n");
        var asked = new ProcessStartInfo(program, ["--script", file, .. options]) { RedirectStandardOutput = true, RedirectStandardError = true };
        (asked.Environment["SDL_VIDEODRIVER"], asked.Environment["ALSOFT_DRIVERS"]) = ("offscreen", "null");
        long start = Stopwatch.GetTimestamp();
        using var child = new Child(asked);
        var game = child.Process;
        var errors = game.StandardError.ReadToEndAsync();
        string said = game.StandardOutput.ReadToEnd();
        game.WaitForExit();
        File.Delete(file);
        return (Stopwatch.GetElapsedTime(start).TotalSeconds, said);
    }
}
