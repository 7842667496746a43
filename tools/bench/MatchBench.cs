using System.Diagnostics;
using System.Runtime;
using System.Runtime.InteropServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>Measures the simulation: a whole match of six bots, and its most crowded fight.</summary>
sealed unsafe class MatchBench
{
    const int MatchRuns = 4, LateTicks = 12, Repeats = 200, ThoughtTicks = 30;

    readonly Content content = Content.Load();
    readonly TickInput nobody = new();

    /// <summary>
    /// The fastest run of each tick, in stopwatch ticks. The match is always the same, so slower runs were disturbed by
    /// other programs.
    /// </summary>
    readonly List<long> quickest = [];

    public IEnumerable<Measurement> Run(bool isOnce)
    {
        var plan = MatchPlan.OfBots(content, 7, 6, MatchModeType.CreateRoom, 0, null);
        var setup = plan.Setup(content);
        RulesWarmup.Run(setup);       // as the client does before a match
        using var frame = setup.FirstFrame();
        using var fullest = setup.NewFrame();
        int max = 0;
        int begun = 0;
        long bytes = 0, methods = 0;
        var calm = new List<Frame>();
        while (frame.Global.Status != GamePlayStatus.Finished)
        {
            var (allocated, compiled) = Time(frame);
            methods += compiled;
            if (frame.Global.Status != GamePlayStatus.Game || frame.Global.GameTime < 1) continue;
            if (begun == 0) begun = frame.Tick;
            bytes += allocated;
            int units = 0;
            foreach (var _ in frame.All()) units++;
            if (units > max)
            {
                max = units;
                fullest.CopyFrom(frame);
            }
            if (frame.Tick % 3600 != 0) continue;
            var kept = setup.NewFrame();
            kept.CopyFrom(frame);
            calm.Add(kept);
        }
        for (int run = 1; run < (isOnce ? 1 : MatchRuns); run++)
        {
            using var again = setup.FirstFrame();
            while (again.Tick < frame.Tick) Time(again);
        }
        double second = Stopwatch.Frequency;
        double speed = frame.Tick / 60.0 / (quickest.Sum() / second);
        yield return new("match of six bots on one core, times real time", speed, 80, "x", IsLeast: true);
        yield return new("share of six bots in a tick", 100 * ShareOfBots(setup, calm), 33.3, "%");
        yield return new("bytes allocated per tick after the first second", bytes / (double)frame.Tick, 0, "");
        double longest = quickest.Skip(begun).Max() * 1000 / second;
        yield return new("longest tick after the match has begun", longest, 2, " ms");
        yield return new("methods compiled during the first match", methods, 0, "");
        yield return new($"copying a frame of {max} entities, times a plain copy", Copying(setup, fullest), 1.2, "x");
        double late = LateInput(setup, fullest);
        yield return new($"late input: {LateTicks} ticks of that fight rolled back and repeated", late, 4, " ms");
        foreach (var kept in calm) kept.Dispose();
        yield return new("skipping ten minutes of a replay", Jump(setup), 3, " s");
    }

    /// <summary>
    /// Returns the seconds in which a replay skips ten minutes. It skips frame by frame, as in the window.
    /// </summary>
    double Jump(MatchSetup setup)
    {
        var log = new TickLog(setup.Rules);
        for (int tick = 0; tick < 10 * 60 * setup.TickRate; tick++) log.Add(nobody);
        using var replay = new ReplaySession(setup, log);
        replay.JumpTo(1);
        var watch = Stopwatch.StartNew();
        while (!replay.IsOver) replay.Update(0);
        return watch.Elapsed.TotalSeconds;
    }

    (long Allocated, long Compiled) Time(Frame frame)
    {
        long bytes = GC.GetAllocatedBytesForCurrentThread();
        long methods = JitInfo.GetCompiledMethodCount(true);
        long start = Stopwatch.GetTimestamp();
        frame.Step(nobody, verified: true);
        long took = Stopwatch.GetTimestamp() - start;
        bytes = GC.GetAllocatedBytesForCurrentThread() - bytes;
        methods = JitInfo.GetCompiledMethodCount(true) - methods;
        if (frame.Tick > quickest.Count) quickest.Add(took);
        else quickest[frame.Tick - 1] = Math.Min(quickest[frame.Tick - 1], took);
        return (bytes, methods);
    }

    double Copying(MatchSetup setup, Frame full)
    {
        using var copy = setup.NewFrame();
        copy.CopyFrom(full);
        nuint size = (nuint)full.UsedBytes;
        void* from = NativeMemory.AllocZeroed(size), to = NativeMemory.AllocZeroed(size);
        double ours = Best(() => copy.CopyFrom(full));
        double plain = Best(() => Buffer.MemoryCopy(from, to, size, size));
        NativeMemory.Free(from);
        NativeMemory.Free(to);
        return ours / plain;
    }

    double LateInput(MatchSetup setup, Frame full)
    {
        using var ahead = setup.NewFrame();
        return Best(() =>
        {
            ahead.CopyFrom(full);
            for (int i = 0; i < LateTicks; i++) ahead.Step(nobody, verified: false);
        });
    }

    /// <summary>Runs the same ticks with and without bots, and returns the share of time that the bots take.</summary>
    double ShareOfBots(MatchSetup setup, List<Frame> frames)
    {
        using var work = setup.NewFrame();
        double with = 0, without = 0;
        foreach (var frame in frames)
        {
            with += Best(() => Run(work, frame, thinks: true), 20);
            without += Best(() => Run(work, frame, thinks: false), 20);
        }
        return Math.Max(0, with - without) / with;
    }

    void Run(Frame work, Frame from, bool thinks)
    {
        work.CopyFrom(from);
        if (!thinks)
            foreach (var hero in work.With<PlayerData>()) work.Get<PlayerData>(hero).IsAiDisable = true;
        for (int i = 0; i < ThoughtTicks; i++) work.Step(nobody, verified: false);
    }

    /// <summary>
    /// Returns the milliseconds of the fastest run, because the others were disturbed by other programs.
    /// </summary>
    static double Best(Action run, int repeats = Repeats)
    {
        double best = double.MaxValue;
        for (int i = 0; i < repeats; i++)
        {
            long start = Stopwatch.GetTimestamp();
            run();
            best = Math.Min(best, Stopwatch.GetElapsedTime(start).TotalMilliseconds);
        }
        return best;
    }
}
