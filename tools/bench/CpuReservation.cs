using System.Diagnostics;
using System.Runtime.Versioning;

namespace Velmora.Tools;

/// <summary>
/// Reserves CPU cores for programs that are measured together, and keeps this process on the others,
/// so that they don't slow each other down. Only works on Linux.
/// </summary>
sealed class CpuReservation : IDisposable
{
    /// <summary>Numbers of the cores that this process may use.</summary>
    static readonly int[] all = OperatingSystem.IsLinux() ? FindOwn() : [];

    CpuReservation() { }

    public static int Count => all.Length;

    /// <param name="count">for the programs that are measured</param>
    /// <param name="others">for this process: simulated players, and the database</param>
    /// <returns>null if the machine has too few cores</returns>
    public static CpuReservation? Reserve(int count, int others = 2)
    {
        if (count == 0 || all.Length < count + others) return null;
        Restrict(all[count..]);
        return new();
    }

    [SupportedOSPlatform("linux")]
    static int[] FindOwn()
    {
        using var own = Process.GetCurrentProcess();
        long mask = own.ProcessorAffinity;
        return [.. Enumerable.Range(0, 64).Where(core => (mask >> core & 1) == 1)];
    }

    /// <summary>Changes how a process starts, so that it stays on these cores.</summary>
    /// <param name="cores">counted from the first available core</param>
    public static ProcessStartInfo PinTo(Range cores, ProcessStartInfo start)
    {
        string[] words = ["--cpu-list", string.Join(',', all[cores]), start.FileName, .. start.ArgumentList];
        start.ArgumentList.Clear();
        foreach (string word in words) start.ArgumentList.Add(word);
        start.FileName = "taskset";
        return start;
    }

    /// <summary>Restricts this process, and those that it starts from now on.</summary>
    static void Restrict(int[] cores)
    {
        var start = new ProcessStartInfo("taskset", ["--all-tasks", "--cpu-list", "--pid", string.Join(',', cores),
            $"{Environment.ProcessId}"])
            { RedirectStandardOutput = true };
        using var set = Process.Start(start)!;
        set.StandardOutput.ReadToEnd();
        set.WaitForExit();
        if (set.ExitCode != 0) throw new InvalidOperationException("taskset can't restrict this process to some cores");
    }

    public void Dispose() => Restrict(all);
}
