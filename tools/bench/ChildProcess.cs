using System.Diagnostics;

namespace Velmora.Tools;

/// <summary>A child process that is killed when this process ends, for whatever reason.</summary>
sealed class ChildProcess : IDisposable
{
    public ChildProcess(ProcessStartInfo start)
    {
        Process = Process.Start(start)!;
        AppDomain.CurrentDomain.ProcessExit += KillProcess;
    }

    public Process Process { get; }

    void KillProcess(object? sender, EventArgs e)
    {
        Process.Kill();             // has no effect if the process has already ended
        Process.WaitForExit();
    }

    public void Dispose()
    {
        AppDomain.CurrentDomain.ProcessExit -= KillProcess;
        KillProcess(null, EventArgs.Empty);
        Process.Dispose();
    }
}
