using System.Diagnostics;

namespace Velmora.Tools;

/// <summary>
/// Gives servers that are measured together a core each, and whoever measures them the rest: on a machine of their own none takes time from
/// another. Only Linux has the tool for it.
/// </summary>
sealed class Cores : IDisposable
{
    /// <summary>For the players and the database.</summary>
    const int Others = 2;

    static readonly int all = Environment.ProcessorCount;

    Cores() { }

    /// <returns>null: the machine has too few</returns>
    public static Cores? For(int servers)
    {
        if (!OperatingSystem.IsLinux() || all < servers + Others) return null;
        Stay(servers);
        return new();
    }

    /// <summary>So it starts there, and stays.</summary>
    public static ProcessStartInfo On(int core, ProcessStartInfo start)
    {
        string[] words = ["--cpu-list", $"{core}", start.FileName, .. start.ArgumentList];
        start.ArgumentList.Clear();
        foreach (string word in words) start.ArgumentList.Add(word);
        start.FileName = "taskset";
        return start;
    }

    /// <summary>This program, and what it starts from now on.</summary>
    static void Stay(int first)
    {
        var start = new ProcessStartInfo("taskset", ["--all-tasks", "--cpu-list", "--pid", $"{first}-{all - 1}", $"{Environment.ProcessId}"])
            { RedirectStandardOutput = true };
        using var set = Process.Start(start)!;
        set.StandardOutput.ReadToEnd();
        set.WaitForExit();
        if (set.ExitCode != 0) throw new InvalidOperationException("this program can't be kept to some cores");
    }

    public void Dispose() => Stay(0);
}
