namespace Velmora.Engine;

/// <summary>
/// Tests rollbacks. Before every verified tick, it runs several ticks with wrong inputs, commands and records, and
/// rolls them back. If a rollback misses anything, the match differs from one without rollbacks.
/// </summary>
public sealed class RollbackDrill : IDisposable
{
    readonly Frame kept, work;
    readonly int ticks;
    readonly Random random;
    readonly TickInput guess = new();
    readonly Func<Random, int, SlotTick> wrong;

    /// <param name="wrong">creates a wrong input for a slot</param>
    public RollbackDrill(MatchSetup setup, int ticks, int seed, Func<Random, int, SlotTick> wrong)
    {
        this.ticks = ticks;
        this.wrong = wrong;
        random = new(seed);
        kept = setup.FirstFrame();
        work = setup.NewFrame();
    }

    public Frame Frame => kept;

    public void RunTick(TickInput input)
    {
        work.CopyFrom(kept);
        for (int i = 0; i < ticks; i++)
        {
            for (int slot = 0; slot < work.PlayerCount; slot++) guess.Slots[slot] = wrong(random, slot);
            work.Step(guess, verified: false);
        }
        work.CopyFrom(kept);
        work.Step(input, verified: true);
        kept.CopyFrom(work);
    }

    public void Dispose()
    {
        kept.Dispose();
        work.Dispose();
    }
}
