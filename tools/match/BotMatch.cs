/*
 * Plays a match on the calling thread without a network and reports how it ended. The constructors
 * differ in next, which fills the one shared input for a tick, from a plan or from a recording,
 * and tells whether there is such a tick. Run steps the session with that input until the tick
 * limit, the end of the match or the end of the recording. Drill has to be called before Run to
 * take part.
 */
using System.Diagnostics;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Tools;

/// <summary>A match on this machine alone, or one from a recording.</summary>
sealed class BotMatch : IDisposable
{
    readonly MatchSetup setup;
    readonly TickLog log;
    readonly TickInput input = new();
    readonly Func<int, bool> next;
    readonly MatchSession session;
    Drill? drill;

    public BotMatch(MatchSetup setup, MatchPlan plan)
    {
        (this.setup, log, session) = (setup, new(setup.Rules), new(setup));
        next = tick =>
        {
            // Player records go in with tick 1 alone; later ticks carry only flags.
            for (int slot = 0; slot < plan.Players; slot++)
                input.Slots[slot] = new() { Record = tick == 1 ? plan.Records[slot] : null, Flags = plan.AreAbsent ? SlotTick.NotPresent : (byte)0 };
            return true;
        };
    }

    public BotMatch(MatchSetup setup, TickLog recording)
    {
        (this.setup, log, session) = (setup, new(setup.Rules), new(setup));
        next = tick =>
        {
            // Ticks count from 1, entries from 0: of 300 entries, tick 300 reads entry 299, and
            // tick 301 ends the run.
            if (tick > recording.Count) return false;
            recording.Read(recording[tick - 1], input);
            return true;
        };
    }

    /// <summary>Before each tick, runs so many wrong ones and takes them back.</summary>
    public void Drill(int ticks, int seed)
    {
        var anybody = new RuntimePlayer();
        if (ticks > 0) drill = new(setup, ticks, seed, (random, slot) => RandomPlayer.Anything(random, slot, anybody));
    }

    public int Run(int ticks, string? record, string? dump)
    {
        var timeline = new Timeline(session, Console.Out);
        var watch = new Stopwatch();
        long bytes = 0, counted = 0;
        // Fetched once for the whole loop, which relies on Verified remaining the same object.
        var frame = session.Verified;
        while (frame.Tick < ticks && frame.Global.Status != GamePlayStatus.Finished && next(frame.Tick + 1))
        {
            if (record != null) log.Add(input);
            // Keeps the start of the match, where more may be set up, out of the memory average.
            bool counts = frame.Global.Status == GamePlayStatus.Game && frame.Global.GameTime > 1;
            long before = GC.GetAllocatedBytesForCurrentThread();
            watch.Start();
            session.Step(input);
            watch.Stop();
            if (counts) (bytes, counted) = (bytes + GC.GetAllocatedBytesForCurrentThread() - before, counted + 1);
            session.Update(0);
            if (drill == null) continue;
            drill.RunTick(input);
            // The drill had the same input, so once its wrong ticks are undone both frames must
            // match. If not, the run ends here, without dump or recording.
            if (drill.Frame.Checksum() == frame.Checksum()) continue;
            Console.Error.WriteLine($"tick {frame.Tick}: what was taken back left a trace: {drill.Frame.Difference(frame)}");
            return 1;
        }
        if (dump != null) File.WriteAllText(dump, frame.Dump());
        MatchCommand.Save(record, log, (RuntimeConfig)setup.Config);
        // Whole bytes per counted tick, scaled to the match: 12,000 bytes in 10 ticks give 1,200
        // each, so 60,000 for 50 ticks.
        Console.WriteLine(MatchCommand.Result(frame, timeline.Winner, frame.Tick, watch.Elapsed, counted == 0 ? 0 : bytes / counted * frame.Tick));
        return Log.Errors > 0 ? 1 : 0;
    }

    public void Dispose()
    {
        session.Dispose();
        drill?.Dispose();
    }

    /// <summary>Runs ticks as they are handed to it.</summary>
    sealed class MatchSession(MatchSetup setup) : Session(setup)
    {
        public override Frame Predicted => Verified;
        public void Step(TickInput input) => RunVerified(input);
        protected override void Advance(double seconds) { }
    }
}
