using System.Diagnostics;
using Velmora.Client.Core;
using Velmora.Screen.Storage;
using Velmora.Screen.Tables;

namespace Velmora.Tools;

/// <summary>Checks all data of the game: a line for each breach, with file, line and mend.</summary>
static class CheckCommand
{
    public static int Run(Options options)
    {
        bool showsCoverage = options.Flag("coverage", "besides plays a case for each thing that skills and gear can do, and names what changes nothing");
        if (options.Flag("tidy", "writes the tables of screens anew before")) ScreenCheck.Tidy(DataPath.Root);
        options.End();
        var watch = Stopwatch.StartNew();
        List<string> breaches = [.. DataCheck.Run()];
        // A misspelt name leaves its row unread, too.
        if (breaches.Count == 0) breaches = [.. UnreadFields.Find(DataPath.Root), .. UnreadWords.Find(DataPath.Root)];
        breaches.AddRange(FieldsCommand.Unexplained);
        foreach (string breach in breaches) Console.Error.WriteLine(breach);
        if (breaches.Count == 0) Console.WriteLine($"all data of the game are in order ({watch.ElapsedMilliseconds} ms)");
        return breaches.Count == 0 && (!showsCoverage || Coverage.Run() == 0) ? 0 : 1;
    }
}
