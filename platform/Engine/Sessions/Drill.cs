namespace Velmora.Engine;

/// <summary>
/// The rollback drill: before every verified tick it runs several with wrong inputs, commands and records on the very
/// frame that goes on afterwards, and takes them back. If anything survives, the match differs from a straight run.
/// </summary>
public sealed class Drill : IDisposable
{
    readonly Frame kept, work;
    readonly int ticks;
    readonly Random random;
    readonly TickInput guess = new();
    readonly Func<Random, int, SlotTick> wrong;

    /// <param name="wrong">Makes up what a slot might have done.</param>
    public Drill(MatchSetup setup, int ticks, int seed, Func<Random, int, SlotTick> wrong)
    {
        (this.ticks, this.wrong) = (ticks, wrong);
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
