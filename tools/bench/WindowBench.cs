using System.Diagnostics;
using System.Globalization;
using System.Text.RegularExpressions;

namespace Velmora.Tools;

/// <summary>
/// Measures the window: starts the client without a display, and lets it measure its own speed. The best run counts,
/// because other programs may have disturbed the other runs.
/// </summary>
static partial class WindowBench
{
    const int Runs = 3;

    public static IEnumerable<Measurement> Run(bool isOnce)
    {
        // The shade covers the screen until the player is signed in. On a busy machine, the shade may ask
        // whether to try again.
        const string enter = "1 wait startButton\n+0 wait !shade\n+0 tap startButton\n+0 wait creditScoreTxt\n+1 ";
        const string choose = enter + "tap play\n+0 wait toggle2\n+0.5 tap toggle2\n+0 wait noviceGuidance\n+0.2 ";
        const string fight = choose + "clock\n+0 tap noviceGuidance\n+0 wait settingBtn\n+0 clock battle\n+0 end";
        const string watch = "0 pictures off\n150 pictures on\n+2 speed\n+8 speed\n+0.1 end";
        string program = FindClient();
        var runs = Enumerable.Range(0, isOnce ? 1 : Runs);
        double start = runs.Min(_ => Play(program, "0 end").Seconds);
        double battle = runs.Min(_ => GetLastValue(BattlePattern(), Play(program, fight).Output));
        double home =
            runs.Max(_ => GetLastValue(FrameRatePattern(), Play(program, enter + "speed\n+5 speed\n+0.1 end").Output));
        double matchFrames =
            runs.Max(_ => GetLastValue(FrameRatePattern(), Play(program, watch, "--mode", "AIMatching").Output));
        yield return new("from the start of the client to the first screen", start, 3, " s");
        yield return new("from the button to the battlefield", battle, 2, " s");
        yield return new("frames per second at home, 1280 x 720 without a GPU", home, 60, "", IsMinimum: true);
        yield return new("frames per second in a match, 1280 x 720 without a GPU", matchFrames, 60, "",
            IsMinimum: true);
    }

    /// <summary>Returns the last value that the client has printed for a measurement.</summary>
    static double GetLastValue(Regex pattern, string output)
    {
        if (pattern.Matches(output) is not { Count: > 0 } found)
            throw new InvalidOperationException($"the client didn't print \"{pattern}\", but: {output}");
        return double.Parse(found[^1].Groups[1].Value, CultureInfo.InvariantCulture);
    }

    [GeneratedRegex(@"battle after ([\d.]+) s")] private static partial Regex BattlePattern();
    [GeneratedRegex(@"([\d.]+) pictures a second")] private static partial Regex FrameRatePattern();

    /// <summary>Returns the path of the client, which is built next to the tools.</summary>
    public static string FindClient()
    {
        string name = OperatingSystem.IsWindows() ? "velmora-client.exe" : "velmora-client";
        string configuration = Path.GetFileName(AppContext.BaseDirectory.TrimEnd('/', '\\'));
        string folder = Path.Combine(AppContext.BaseDirectory, "..", "..", "Client", configuration);
        string path = Path.GetFullPath(Path.Combine(folder, name));
        return File.Exists(path) ? path
            : throw new UsageException($"the client is missing at {path}; build the solution first");
    }

    public static (double Seconds, string Output) Play(string program, string script, params string[] options)
    {
        string file = Path.GetTempFileName();
        File.WriteAllText(file, script + "\n");
        var info = new ProcessStartInfo(program, ["--script", file, .. options])
        {
            RedirectStandardOutput = true,
            RedirectStandardError = true,
        };
        info.Environment["SDL_VIDEODRIVER"] = "offscreen";
        info.Environment["ALSOFT_DRIVERS"] = "null";
        long start = Stopwatch.GetTimestamp();
        using var child = new ChildProcess(info);
        var game = child.Process;
        var errors = game.StandardError.ReadToEndAsync();
        string output = game.StandardOutput.ReadToEnd();
        game.WaitForExit();
        File.Delete(file);
        return (Stopwatch.GetElapsedTime(start).TotalSeconds, output);
    }
}
