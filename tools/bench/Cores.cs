using System.Diagnostics;
using System.Runtime.Versioning;

namespace Velmora.Tools;

/// <summary>
/// Gives programs that are measured together cores of their own, and whoever measures them the rest: on machines of their own none takes time
/// from another. Only Linux has the tool for it.
/// </summary>
sealed class Cores : IDisposable
{
    /// <summary>Those that this program may use, by their numbers.</summary>
    static readonly int[] all = OperatingSystem.IsLinux() ? Mine() : [];

    Cores() { }

    public static int Count => all.Length;

    /// <param name="count">for the programs that are measured</param>
    /// <param name="others">for whoever measures: the players, and the database</param>
    /// <returns>null: the machine has too few</returns>
    public static Cores? For(int count, int others = 2)
    {
        if (count == 0 || all.Length < count + others) return null;
        Stay(all[count..]);
        return new();
    }

    [SupportedOSPlatform("linux")]
    static int[] Mine()
    {
        using var own = Process.GetCurrentProcess();
        long mask = own.ProcessorAffinity;
        return [.. Enumerable.Range(0, 64).Where(core => (mask >> core & 1) == 1)];
    }

    /// <summary>So it starts there, and stays.</summary>
    /// <param name="cores">counted from the first that is there</param>
    public static ProcessStartInfo On(Range cores, ProcessStartInfo start)
    {
        string[] words = ["--cpu-list", string.Join(',', all[cores]), start.FileName, .. start.ArgumentList];
        start.ArgumentList.Clear();
        foreach (string word in words) start.ArgumentList.Add(word);
        start.FileName = "taskset";
        return start;
    }

    /// <summary>This program, and what it starts from now on.</summary>
    static void Stay(int[] cores)
    {
        var start = new ProcessStartInfo("taskset", ["--all-tasks", "--cpu-list", "--pid", string.Join(',', cores), $"{Environment.ProcessId}"])
            { RedirectStandardOutput = true };
        using var set = Process.Start(start)!;
        set.StandardOutput.ReadToEnd();
        set.WaitForExit();
        if (set.ExitCode != 0) throw new InvalidOperationException("this program can't be kept to some cores");
    }

    public void Dispose() => Stay(all);
}
