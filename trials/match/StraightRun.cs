using System.Diagnostics;
using System.Globalization;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Runs each tick of a match exactly once, prints what happens, and measures time and memory.</summary>
sealed class StraightRun : Session
{
    readonly TextWriter output;
    readonly Timeline timeline;
    readonly Stopwatch stopwatch = new();
    long allocatedBytes, countedTicks;

    public StraightRun(MatchSetup setup, TextWriter output) : base(setup)
    {
        RulesWarmup.Run(setup);   // warms up, so that the time for compiling isn't measured
        this.output = output;
        Recording = new(setup.Rules);
        timeline = new(this, output);
    }

    public override Frame Predicted => Verified;
    public override TickLog Recording { get; }

    public void Step(TickInput input)
    {
        Recording.Add(input);
        bool isCounted = Verified.Global.Status == GamePlayStatus.Game && Verified.Global.GameTime > 1;
        long bytesBefore = GC.GetAllocatedBytesForCurrentThread();
        stopwatch.Start();
        RunVerified(input);
        stopwatch.Stop();
        if (isCounted)
        {
            allocatedBytes += GC.GetAllocatedBytesForCurrentThread() - bytesBefore;
            countedTicks++;
        }
        Update(0);
    }

    protected override void Advance(double seconds) { }

    /// <summary>Writes the requested files, and prints one line with the result and the cost per tick.</summary>
    public void Finish(string? recordingFile, string? dumpFile)
    {
        if (recordingFile != null)
        {
            using var file = File.Create(recordingFile);
            Recording.Save(file, ((RuntimeConfig)Setup.Config).ToByteArray());
        }
        if (dumpFile != null) File.WriteAllText(dumpFile, FrameDumper.Dump(Verified));
        double tickTime = stopwatch.Elapsed.TotalMicroseconds / Math.Max(1, Verified.Tick);
        double tickBytes = allocatedBytes / (double)Math.Max(1, countedTicks);
        output.WriteLine(string.Create(CultureInfo.InvariantCulture,
            $"result winner={timeline.Winner} seconds={Verified.Global.GameTime.ToDouble():0.0} ticks={Verified.Tick} "
                + $"checksum={Verified.Checksum():x16} tick_us={tickTime:0.0} bytes_per_tick={tickBytes:0.##}"));
    }
}
