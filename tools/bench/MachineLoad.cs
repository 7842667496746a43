using System.Diagnostics;

namespace Velmora.Tools;

/// <summary>
/// Measures how busy the machine is: a fixed piece of work takes longer if other programs need the CPU.
/// </summary>
static class MachineLoad
{
    const int Pieces = 400, Steps = 200_000;

    /// <summary>If <see cref="Delay"/> is higher, measured times say little about the program.</summary>
    public const double BusyThreshold = 1.25;

    static double delaySum;
    static int measurementCount;

    /// <summary>Average time of the work, divided by the time of its fastest run; 1 if the machine is idle.</summary>
    public static double Delay => delaySum / Math.Max(1, measurementCount);

    public static void Measure()
    {
        double totalTime = 0, min = double.MaxValue;
        for (int i = 0; i < Pieces; i++)
        {
            long start = Stopwatch.GetTimestamp();
            Work();
            double duration = Stopwatch.GetElapsedTime(start).TotalMilliseconds;
            totalTime += duration;
            min = Math.Min(min, duration);
        }
        delaySum += totalTime / Pieces / min;
        measurementCount++;
    }

    static void Work()
    {
        uint x = 1;
        for (int i = 0; i < Steps; i++) x = x * 1664525 + 1013904223;
        if (x == 0) throw new UnreachableException();
    }
}
