/*
 * Steps a match tick by tick until the tick limit, the finished status or the end of the input.
 * Each Of method supplies the callback that fills the input, from a plan or from a recording.
 * After Drill, which must come before Run, a second run gets the same input and has to reach the
 * same checksum in each tick.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>A match that runs without a network, with bots or from a recording.</summary>
/// <param name="fillInput">fills in the input of a tick; returns false if there are no more ticks</param>
sealed class BotMatch(MatchSetup setup, TextWriter output, Func<TickInput, int, bool> fillInput) : IDisposable
{
    readonly TickInput input = new();
    readonly StraightRun run = new(setup, output);
    RollbackDrill? drill;

    public static BotMatch Of(MatchPlan plan, Content content, TextWriter output) =>
        new(plan.CreateSetup(content), output, (input, tick) =>
        {
            for (int slot = 0; slot < plan.Players; slot++)
                input.Slots[slot] = new()
                {
                    Record = tick == 1 ? plan.Records[slot] : null,
                    Flags = plan.ArePlayersAbsent ? SlotTick.NotPresent : (byte)0
                };
            return true;
        });

    public static BotMatch Of(TickLog recording, MatchSetup setup, TextWriter output) =>
        new(setup, output, (input, tick) =>
    {
        // Ticks count from 1 but the log from 0: with 300 recorded ticks, tick 300 reads entry 299
        // and tick 301 ends the run.
        if (tick > recording.Count) return false;
        recording.Read(recording[tick - 1], input);
        return true;
    });

    /// <summary>Before each tick, predicts the given number of wrong ticks and rolls them back.</summary>
    public void Drill(int ticks, int seed)
    {
        var record = new RuntimePlayer();
        // With 0 ticks no drill exists, and Run skips the comparison.
        if (ticks > 0)
            drill = new(setup, ticks, seed, (random, slot) => RandomPlayer.CreateInput(random, slot, record));
    }

    public int Run(int ticks, string? recordingFile = null, string? dumpFile = null)
    {
        // Fetched once, so the loop relies on Step advancing this same frame.
        var frame = run.Verified;
        while (frame.Tick < ticks && frame.Global.Status != GamePlayStatus.Finished && fillInput(input, frame.Tick + 1))
        {
            run.Step(input);
            if (drill == null) continue;
            drill.RunTick(input);
            if (drill.Frame.Checksum() == frame.Checksum()) continue;
            Console.Error.WriteLine($"tick {frame.Tick}: ticks that were rolled back have changed the match: "
                + drill.Frame.Difference(frame));
            // Leaves before Finish, so a mismatch skips the recording and the dump.
            return 1;
        }
        run.Finish(recordingFile, dumpFile);
        return Log.ErrorCount > 0 ? 1 : 0;
    }

    public void Dispose()
    {
        run.Dispose();
        drill?.Dispose();
    }
}
