/*
 * Tests DunmoLog on real files in a temporary folder. The date comes from DateTimeUtil.Clock,
 * which the tests replace before they log, so that a new day begins without waiting. The static
 * Log methods reach the DunmoLog that the test has constructed, and LogMessage writes to it
 * directly. Files and Read inspect the folder while the log is still open.
 */
using DunmoTools;
using Velmora.Engine;

namespace Velmora.Client.Tests.Core;

public sealed class LogTests : IDisposable
{
    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora");

    public void Dispose() => folder.Delete(true);

    /// <summary>
    /// The dates in the names are padded with zeros, so ordinal order is also the order of days and
    /// Files[0] is the oldest log.
    /// </summary>
    string[] Files => [.. folder.GetFiles().Select(f => f.Name).Order(StringComparer.Ordinal)];

    [Fact]
    public void Log_has_one_file_per_day_and_keeps_a_month()
    {
        for (int day = 1; day <= 31; day++)
            File.WriteAllText(Path.Combine(folder.FullName, $"Log_2024_05_{day:D2}.txt"), "");
        DateTimeUtil.Clock = new DateTimeTests.FixedClock("2024-05-31T12:00:00Z");
        using var log = new DunmoLog(folder.FullName + "//");
        // Of the 31 files, the constructor deletes only that of 1 May. Today's file exists
        // already, so it counts among the 30.
        Assert.Equal((30, "Log_2024_05_02.txt"), (Files.Length, Files[0]));

        Log.Message("a message");
        Log.Warning("a warning");
        Log.Error("an error");
        DateTimeUtil.Clock = new DateTimeTests.FixedClock("2024-06-01T00:00:01Z");
        log.LogMessage("tomorrow", "here", LogKind.Message);
        // Entries are on disk at once, although the file is still open.
        string firstLog = Read("Log_2024_05_31.txt");
        string secondLog = Read("Log_2024_06_01.txt");
        Assert.Contains("System Start at 12:00:00", firstLog);
        Assert.Contains("--------------------------[12:00:00.000000]--------------------------\na message\n", firstLog);
        Assert.DoesNotContain("a warning", firstLog);
        Assert.Matches("an error\n +at [\\s\\S]*LogTests", firstLog);
        Assert.Equal("--------------------------[00:00:01.000000]--------------------------\ntomorrow\nhere\n",
            secondLog.ReplaceLineEndings("\n"));
        // The file for 1 June would be the 31st, so the one for 2 May had to go when the day
        // changed.
        Assert.Equal("Log_2024_05_03.txt", Files[0]);
        log.Dispose();
        // A message after Dispose must be dropped without an exception, and the shutdown lines
        // must stay the last in the file.
        log.LogMessage("too late", "", LogKind.Error);
        Assert.EndsWith("System Shutdown at 00:00:01\n" + new string('*', 57) + "\n\n",
            Read("Log_2024_06_01.txt").ReplaceLineEndings("\n"));
    }

    [Fact]
    public void Logging_survives_a_full_disk_and_a_throwing_listener()
    {
        // On Linux, writes to /dev/full fail for lack of space. Only the file of 31 May leads
        // there, so logging has to recover with the next day's file.
        File.CreateSymbolicLink(Path.Combine(folder.FullName, "Log_2024_05_31.txt"), "/dev/full");
        DateTimeUtil.Clock = new DateTimeTests.FixedClock("2024-05-31T12:00:00Z");
        using var log = new DunmoLog(folder.FullName);
        Log.Message("lost");
        DateTimeUtil.Clock = new DateTimeTests.FixedClock("2024-06-01T00:00:01Z");
        for (int i = 0; i < 2; i++) log.LogMessage("tomorrow", "", LogKind.Message);
        // Split returns one part more than there are matches: two messages make three parts.
        Assert.Equal(3, Read("Log_2024_06_01.txt").Split("tomorrow").Length);
        Log.LineLogged += static (_, _) => throw new ObjectDisposedException("a listener");
        Log.Message("still here");
    }

    string Read(string name)
    {
        // The log still has this file open for writing, so the reader has to share it with a
        // writer.
        using var file = new StreamReader(new FileStream(Path.Combine(folder.FullName, name), FileMode.Open,
            FileAccess.Read, FileShare.ReadWrite));
        return file.ReadToEnd();
    }
}
