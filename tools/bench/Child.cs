using System.Diagnostics;

namespace Velmora.Tools;

/// <summary>A program that is measured. It ends with whoever measures it, however that goes.</summary>
sealed class Child : IDisposable
{
    public Child(ProcessStartInfo start)
    {
        Process = Process.Start(start)!;
        AppDomain.CurrentDomain.ProcessExit += End;
    }

    public Process Process { get; }

    void End(object? sender, EventArgs e)
    {
        Process.Kill();             // of one that has ended nothing is left to kill
        Process.WaitForExit();
    }

    public void Dispose()
    {
        AppDomain.CurrentDomain.ProcessExit -= End;
        End(null, EventArgs.Empty);
        Process.Dispose();
    }
}
