using System.Globalization;
using System.Text;
using System.Text.RegularExpressions;
using Velmora.Client.Core;
using Velmora.Client.Match;

namespace Velmora.Tools;

/// <summary>
/// Measures all screens. A player who has data on each screen opens them one after the other.
/// </summary>
static partial class ScreenBench
{
    const int Runs = 3;

    /// <summary>
    /// A match against bots, which accept the player's surrender. Each button is tapped as soon as it is visible,
    /// except for the one that chooses a hero. That button may have disappeared, so the script taps its position.
    /// </summary>
    const string MatchScript = """
        0    wait play
        +1   panel modes
        +0.5 tap playBtn
        +0   wait startMatchingBnt
        +1   tap startMatchingBnt
        +0   wait confirmBtn
        +0   pace on
        +0.5 tap confirmBtn
        +0   wait LockInButton
        +1   tap 700,430
        +0.5 tap 1654,1008
        +0   wait settingBtn
        +2   tap settingBtn
        +0.5 tap surrenderBtn
        +0.5 tap confirmLabel
        +0   wait !settingBtn
        +0   clock
        +0   wait backButton
        +0   tap backButton
        +0   wait backRoomBtn
        +0   tap backRoomBtn
        +0   wait startMatchingBnt
        +0   clock team room
        +0.1 end
        """;

    /// <summary>Screens with many elements. <see cref="WindowBench"/> measures the home screen.</summary>
    static readonly (string Table, string Description)[] busyScreens =
        [("heroes", "of the longest list"), ("shop", "of the shop"), ("pethome", "of the pet home")];

    /// <summary>The screens of matches (true), and all others (false).</summary>
    static readonly ILookup<bool, string> screens = Panel.Tables.ToLookup(static table =>
        Panel.CreateFor(table)!.GetType().Namespace == typeof(GameScene).Namespace);

    public static IEnumerable<Measurement> Run(bool isOnce)
    {
        string program = WindowBench.FindClient();
        var times = Enumerable.Range(0, isOnce ? 1 : Runs);
        var runs = times.Select(_ => Play(program, CreateRound(isMeasured: true, isOnce) + "+0 end")).ToArray();
        var openings = runs.SelectMany(static output =>
            OpeningPattern().Matches(output).DistinctBy(static line => line.Groups[1].Value));
        var (slowest, opening) = openings
            .GroupBy(static line => line.Groups[1].Value, static line => ParseNumber(line.Groups[2]))
            .Select(static screen => (screen.Key, screen.Min())).MaxBy(static screen => screen.Item2);
        yield return new($"slowest screen ({slowest}), from the tap to the first frame", opening / 1000, .1, " s");
        foreach (var (table, description) in busyScreens)
        {
            string speed = $@"^in {table}\n(\d+)";
            double frames =
                runs.Max(output => ParseNumber(Regex.Match(output, speed, RegexOptions.Multiline).Groups[1]));
            yield return new($"frames per second {description}, 1280 x 720", frames, 60, "", IsMinimum: true);
        }
        double returnTime = times.Min(_ => ParseNumber(ReturnPattern().Match(Play(program, MatchScript)).Groups[1]));
        yield return new("from the end of a match to the team room", returnTime, 5, " s");
        int earlyRound = isOnce ? 1 : 5;
        int lastRound = isOnce ? 2 : 50;
        int sampleCount = isOnce ? 1 : 10;
        string RoundWithMemory(int round)
        {
            bool isSampled = round >= earlyRound && round < earlyRound + sampleCount || round > lastRound - sampleCount;
            return CreateRound(isMeasured: false, isOnce) + (isSampled ? "+0 memory\n" : "");
        }
        string rounds = string.Concat(Enumerable.Range(1, lastRound).Select(RoundWithMemory));
        // Rendered images are cached until the cache is full, which takes some rounds. Of ten rounds in a row, the
        // lowest value counts.
        var samples = MemoryPattern().Matches(Play(program, rounds + "+0 end"))
            .Select(static line => ParseNumber(line.Groups[1]));
        double[] memory = [.. samples.Chunk(sampleCount).Select(static period => period.Min())];
        string which = isOnce ? "some" : "all";
        yield return new($"memory after {lastRound} rounds through {which} screens, relative to {earlyRound}",
            memory[1] / memory[0], 1.05, "x");
    }

    static string Play(string program, string script) => WindowBench.Play(program, script, "--gallery", "home").Output;

    /// <summary>
    /// Returns a script that opens all screens at home, and then all screens of a match. If nothing is measured, the
    /// screens at home open as slowly as for a player, because the server delays clients that send too many requests.
    /// </summary>
    static string CreateRound(bool isMeasured, bool isOnce)
    {
        var script = new StringBuilder();
        foreach (bool isMatch in (bool[])[false, true])
        {
            if (!isMeasured) script.Append($"+0 pace {(isMatch ? "off" : "on")}\n");
            script.Append($"+0 go {(isMatch ? "match" : "home")}\n");
            script.Append($"+{(isMeasured ? "3" : "0.2")} wait {(isMatch ? "settingBtn" : "play")}\n");
            foreach (string table in isOnce ? ChooseFew(isMatch) : screens[isMatch])
                script.Append(CreateVisit(table, isMeasured));
        }
        return script.ToString();
    }

    static IEnumerable<string> ChooseFew(bool isMatch) =>
        isMatch ? screens[isMatch].Take(busyScreens.Length) : busyScreens.Select(static screen => screen.Table);

    static string CreateVisit(string table, bool isMeasured)
    {
        if (!isMeasured) return $"+0.02 panel {table}\n+0.02 panel {table}\n";
        bool isBusy = Array.Exists(busyScreens, screen => screen.Table == table);
        string speed = isBusy ? $"+1 speed\n+2 print in {table}\n+0 speed\n" : "";
        return $"+0.3 time panel {table}\n{speed}+0.3 time panel {table}\n";
    }

    static double ParseNumber(Group found) =>
        found.Success ? double.Parse(found.Value, CultureInfo.InvariantCulture)
            : throw new InvalidOperationException("the client didn't reach the part that is measured");

    /// <summary>The client prints this line twice for each screen: when it opens, and when it closes.</summary>
    [GeneratedRegex(@"^panel (\w+) took (\d+) ms",
        RegexOptions.Multiline)] private static partial Regex OpeningPattern();
    [GeneratedRegex(@"team room after ([\d.]+) s")] private static partial Regex ReturnPattern();
    [GeneratedRegex(@"([\d.]+) MB of memory")] private static partial Regex MemoryPattern();
}
