using System.Diagnostics;
using System.Runtime.Versioning;

namespace Velmora.Tools;

/// <summary>
/// Reserves CPU cores for programs that are measured, and keeps this process on the other cores, so that it doesn't
/// slow those programs down. Only works on Linux.
/// </summary>
sealed class CpuReservation : IDisposable
{
    /// <summary>Numbers of the cores that this process may use.</summary>
    static readonly int[] availableCores = OperatingSystem.IsLinux() ? FindAvailableCores() : [];

    CpuReservation() { }

    public static int Count => availableCores.Length;

    /// <param name="count">number of cores for the programs that are measured</param>
    /// <param name="otherCores">number of cores for this process, with its simulated players, and for the
    /// database</param>
    /// <returns>null if the machine has too few cores</returns>
    public static CpuReservation? Reserve(int count, int otherCores = 2)
    {
        if (count == 0 || availableCores.Length < count + otherCores) return null;
        Restrict(availableCores[count..]);
        return new();
    }

    [SupportedOSPlatform("linux")]
    static int[] FindAvailableCores()
    {
        using var process = Process.GetCurrentProcess();
        long mask = process.ProcessorAffinity;
        return [.. Enumerable.Range(0, 64).Where(core => ((mask >> core) & 1) == 1)];
    }

    /// <summary>Changes how a process starts, so that it stays on these cores.</summary>
    /// <param name="cores">counted from the first available core</param>
    public static ProcessStartInfo PinTo(Range cores, ProcessStartInfo start)
    {
        string[] args = ["--cpu-list", string.Join(',', availableCores[cores]), start.FileName, .. start.ArgumentList];
        start.ArgumentList.Clear();
        foreach (string word in args) start.ArgumentList.Add(word);
        start.FileName = "taskset";
        return start;
    }

    /// <summary>Restricts this process, and all processes that it starts afterwards, to some cores.</summary>
    static void Restrict(int[] cores)
    {
        string[] args = ["--all-tasks", "--cpu-list", "--pid", string.Join(',', cores), $"{Environment.ProcessId}"];
        using var process = Process.Start(new ProcessStartInfo("taskset", args) { RedirectStandardOutput = true })!;
        process.StandardOutput.ReadToEnd();
        process.WaitForExit();
        if (process.ExitCode != 0)
            throw new InvalidOperationException("taskset can't restrict this process to some cores");
    }

    public void Dispose() => Restrict(availableCores);
}
