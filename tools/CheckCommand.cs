using System.Diagnostics;
using Velmora.Client.Core;
using Velmora.Screen.Storage;
using Velmora.Screen.Tables;

namespace Velmora.Tools;

/// <summary>Checks all data files, and prints one line for each error, with file, line and fix.</summary>
static class CheckCommand
{
    public static int Run(CommandLineOptions options)
    {
        bool showsCoverage = options.HasFlag("coverage",
            "short test cases for all skills and equipment, to find parts without any effect");
        if (options.HasFlag("tidy", "consistent formatting of the screen tables before the check"))
            ScreenCheck.FormatTables(DataPath.Root);
        options.RejectUnknown();
        var watch = Stopwatch.StartNew();
        List<string> errors = [.. DataCheck.Run()];
        // Only if there are no other errors, because a misspelt name also makes fields or texts look unused.
        if (errors.Count == 0) errors = [.. UnreadFields.Find(DataPath.Root), .. UnusedTexts.Find(DataPath.Root)];
        errors.AddRange(FieldsCommand.MissingDescriptions);
        foreach (string error in errors) Console.Error.WriteLine(error);
        if (errors.Count == 0) Console.WriteLine($"all data files are valid ({watch.ElapsedMilliseconds} ms)");
        if (errors.Count > 0) return 1;
        return showsCoverage ? Coverage.Run() : 0;
    }
}
