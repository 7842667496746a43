/*
 * Measures the speed, allocations and compilation of a simulated bot match, and the cost of
 * copying, predicting and skipping frames. Run first plays the whole match once, and on the way
 * keeps a copy of the most crowded frame and a sample per minute; the later measurements start
 * from these. TimeTick fills fastestTimes, which repeated matches then lower tick by tick. Run is
 * an iterator, so a measurement is only taken when the caller asks for the next one.
 */
using System.Diagnostics;
using System.Runtime;
using System.Runtime.InteropServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>Measures the simulation: a whole match of six bots, and its most crowded fight.</summary>
sealed unsafe class MatchBench
{
    const int MatchRuns = 4, LateTicks = 12, Repeats = 200, TicksPerSample = 30;

    readonly Content content = Content.Load();
    readonly TickInput emptyInput = new();

    /// <summary>
    /// The fastest run of each tick, in stopwatch ticks. The match is always the same, so slower runs were disturbed by
    /// other programs.
    /// </summary>
    readonly List<long> fastestTimes = [];

    public IEnumerable<Measurement> Run(bool isOnce)
    {
        var plan = MatchPlan.OfBots(content, 7, 6, MatchModeType.CreateRoom, 0, null);
        var setup = plan.CreateSetup(content);
        // Has to come before the first frame: methods compiled during the match are counted, and
        // the limit is 0.
        RulesWarmup.Run(setup);       // as the client does before a match
        using var frame = setup.FirstFrame();
        using var crowdedFrame = setup.NewFrame();
        int maxUnits = 0;
        int startTick = 0;
        long allocatedBytes = 0, compiledMethods = 0;
        var samples = new List<Frame>();
        while (frame.Global.Status != GamePlayStatus.Finished)
        {
            var (allocated, compiled) = TimeTick(frame);
            // Counted from the very first tick, unlike the allocations, which only count once the
            // game has run for a second.
            compiledMethods += compiled;
            if (frame.Global.Status != GamePlayStatus.Game || frame.Global.GameTime < 1) continue;
            if (startTick == 0) startTick = frame.Tick;
            allocatedBytes += allocated;
            int units = 0;
            foreach (var _ in frame.All()) units++;
            if (units > maxUnits)
            {
                maxUnits = units;
                // A copy, because the frame itself is stepped on. Of equally crowded ticks the
                // first is kept.
                crowdedFrame.CopyFrom(frame);
            }
            // At 60 ticks per second this takes one sample per minute of the match.
            if (frame.Tick % 3600 != 0) continue;
            var sample = setup.NewFrame();
            sample.CopyFrom(frame);
            samples.Add(sample);
        }
        // The match above is run 0, so four runs mean three repetitions, and a brief benchmark has
        // none.
        for (int run = 1; run < (isOnce ? 1 : MatchRuns); run++)
        {
            using var repetition = setup.FirstFrame();
            while (repetition.Tick < frame.Tick) TimeTick(repetition);
        }
        double frequency = Stopwatch.Frequency;
        // Seconds of the match divided by seconds of computing: 54,000 ticks are 900 s, and if
        // their fastest times add up to 9 s, the speed is 100.
        double speed = frame.Tick / 60.0 / (fastestTimes.Sum() / frequency);
        yield return new("match of six bots on one core, relative to real time", speed, 80, "x", IsMinimum: true);
        yield return new("share of a tick that six bots take", 100 * MeasureBotShare(setup, samples), 33.3, "%");
        yield return new("bytes allocated per tick after the first second", allocatedBytes / (double)frame.Tick, 0, "");
        // The entry of a tick is at its number minus one, so with a startTick of 600 the first
        // tick considered is 601.
        double longestTick = fastestTimes.Skip(startTick).Max() * 1000 / frequency;
        yield return new("longest tick after the match has begun", longestTick, 2, " ms");
        yield return new("methods compiled during the first match", compiledMethods, 0, "");
        yield return new($"copying a frame of {maxUnits} entities, relative to a plain copy",
            TimeCopy(setup, crowdedFrame), 1.2, "x");
        double time = TimeLateInput(setup, crowdedFrame);
        yield return new($"late input: {LateTicks} ticks of the most crowded fight repeated", time, 4, " ms");
        foreach (var sample in samples) sample.Dispose();
        yield return new("skipping ten minutes of a replay", TimeJump(setup), 3, " s");
    }

    /// <summary>
    /// Returns the seconds in which a replay skips ten minutes. It skips frame by frame, as in the window.
    /// </summary>
    double TimeJump(MatchSetup setup)
    {
        var log = new TickLog(setup.Rules);
        for (int tick = 0; tick < 10 * 60 * setup.TickRate; tick++) log.Add(emptyInput);
        using var replay = new ReplaySession(setup, log);
        replay.JumpTo(1);
        // Starts after JumpTo, so only the updates are timed. They get no elapsed time, so normal
        // playback adds nothing.
        var watch = Stopwatch.StartNew();
        while (!replay.IsOver) replay.Update(0);
        return watch.Elapsed.TotalSeconds;
    }

    (long Allocated, long Compiled) TimeTick(Frame frame)
    {
        long bytes = GC.GetAllocatedBytesForCurrentThread();
        long methods = JitInfo.GetCompiledMethodCount(true);
        // The clock is read last before the step and first after it, so that reading the counters
        // isn't timed. Both counters cover only the current thread, so other parts of the
        // benchmark that run in parallel don't disturb them.
        long start = Stopwatch.GetTimestamp();
        frame.Step(emptyInput, verified: true);
        long duration = Stopwatch.GetTimestamp() - start;
        bytes = GC.GetAllocatedBytesForCurrentThread() - bytes;
        methods = JitInfo.GetCompiledMethodCount(true) - methods;
        // The first match appends, later ones lower what is there. This only works if a frame
        // starts at the beginning and is stepped without gaps, and if repetitions stop at the tick
        // where the first match ended.
        if (frame.Tick > fastestTimes.Count) fastestTimes.Add(duration);
        else fastestTimes[frame.Tick - 1] = Math.Min(fastestTimes[frame.Tick - 1], duration);
        return (bytes, methods);
    }

    double TimeCopy(MatchSetup setup, Frame source)
    {
        using var copy = setup.NewFrame();
        copy.CopyFrom(source);
        // The plain copy moves as many bytes as the frame uses, so the ratio shows what CopyFrom
        // costs beyond moving memory.
        nuint size = (nuint)source.UsedBytes;
        void* from = NativeMemory.AllocZeroed(size), to = NativeMemory.AllocZeroed(size);
        double copyTime = TimeFastest(() => copy.CopyFrom(source));
        double plainCopyTime = TimeFastest(() => Buffer.MemoryCopy(from, to, size, size));
        NativeMemory.Free(from);
        NativeMemory.Free(to);
        return copyTime / plainCopyTime;
    }

    double TimeLateInput(MatchSetup setup, Frame source)
    {
        using var prediction = setup.NewFrame();
        return TimeFastest(() =>
        {
            // Goes back to the same state before each repeat, as otherwise the ticks would run on
            // from the last one. The copy is part of the measured time.
            prediction.CopyFrom(source);
            for (int i = 0; i < LateTicks; i++) prediction.Step(emptyInput, verified: false);
        });
    }

    /// <summary>Runs the same ticks with and without bots, and returns the share of time that the bots take.</summary>
    double MeasureBotShare(MatchSetup setup, List<Frame> frames)
    {
        using var workFrame = setup.NewFrame();
        double timeWith = 0, timeWithout = 0;
        foreach (var frame in frames)
        {
            timeWith += TimeFastest(() => Run(workFrame, frame, hasBots: true), 20);
            timeWithout += TimeFastest(() => Run(workFrame, frame, hasBots: false), 20);
        }
        // Noise can make the run without bots the slower one; the share is then 0 instead of
        // negative. For example, 30 ms with bots and 21 ms without give 0.3.
        return Math.Max(0, timeWith - timeWithout) / timeWith;
    }

    void Run(Frame workFrame, Frame source, bool hasBots)
    {
        // Overwrites what the last run left, including the disabled bots, and leaves the sample
        // unchanged for the next run.
        workFrame.CopyFrom(source);
        if (!hasBots)
            foreach (var hero in workFrame.With<PlayerData>()) workFrame.Get<PlayerData>(hero).IsAiDisable = true;
        for (int i = 0; i < TicksPerSample; i++) workFrame.Step(emptyInput, verified: false);
    }

    /// <summary>
    /// Returns the milliseconds of the fastest run, because the others were disturbed by other programs.
    /// </summary>
    static double TimeFastest(Action action, int repeats = Repeats)
    {
        double minTime = double.MaxValue;
        for (int i = 0; i < repeats; i++)
        {
            long start = Stopwatch.GetTimestamp();
            action();
            minTime = Math.Min(minTime, Stopwatch.GetElapsedTime(start).TotalMilliseconds);
        }
        return minTime;
    }
}
