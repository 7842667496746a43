/*
 * Damages copies of the screen files and checks that a match still runs on them. Each case renames
 * a sixth of the widget ids in the listed screens to "gone" and writes the copies to a temporary
 * folder. The first match must throw, because no error handler is set. After that, a handler
 * collects the reports, and the second match must start and move the hero.
 */
using System.Text.RegularExpressions;
using Velmora.Client.Match;
using Velmora.Screen.Storage;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

public sealed class MissingWidgetTests
{
    const int MatchCount = 6;

    static readonly string[] tables =
    [
        "hud", "matchshop", "scoreboard", "heropanel", "bigmap", "messages", "layout", "matchsettings", "surrender"
    ];

    /// <summary>In each of the six matches, another sixth of the widgets is missing.</summary>
    [Theory]
    [InlineData(0)]
    [InlineData(1)]
    [InlineData(2)]
    [InlineData(3)]
    [InlineData(4)]
    [InlineData(5)]
    public void Match_can_be_played_when_widgets_are_missing(int matchNumber)
    {
        var folder = Directory.CreateTempSubdirectory("velmora");
        var reports = new List<string>();
        try
        {
            // The count runs on across files. For matchNumber 2, it renames the ids counted as 2,
            // 8, 14 and so on.
            int widgetCount = 0;
            foreach (string file in Directory.GetFiles(DataPath.Combine("screens"), "*.json"))
            {
                string text = File.ReadAllText(file);
                if (tables.Contains(Path.GetFileNameWithoutExtension(file)))
                    text = Regex.Replace(text, "\"id\": \"[^\"]+\"",
                        id => widgetCount++ % MatchCount == matchNumber ? "\"id\": \"gone\"" : id.Value);
                File.WriteAllText(Path.Combine(folder.FullName, Path.GetFileName(file)), text);
            }
            // In tests, a missing widget is an error.
            Assert.ThrowsAny<Exception>(() => new TestMatch(screens: folder.FullName).Dispose());
            // The failed constructor returned no match to dispose of, so what it had started is
            // ended here before the next match.
            RunningMatches.ShutdownAll();
            ErrorReporter.Report = reports.Add;
            using var match = new TestMatch(screens: folder.FullName);
            match.Run(.5f);
            Assert.NotEmpty(reports);
            Assert.NotNull(GameManager.Instance);
            var start = match.Frame.Get<Transform2D>(match.Me).Position;
            match.App.Keys.PressKey(Key.Right);
            match.Run(.5f);
            Assert.True(match.Frame.Get<Transform2D>(match.Me).Position.X > start.X + 1);
        }
        finally
        {
            ErrorReporter.Report = null;
            folder.Delete(true);
        }
    }
}
