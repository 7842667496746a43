namespace Velmora.Engine;

/// <summary>
/// Tests rollbacks. Before every verified tick, it runs several ticks with wrong inputs, commands and records, and
/// rolls them back. If a rollback misses anything, the match differs from one without rollbacks.
/// </summary>
public sealed class RollbackDrill : IDisposable
{
    readonly Frame verifiedFrame, workFrame;
    readonly int wrongTicks;
    readonly Random random;
    readonly TickInput wrongInput = new();
    readonly Func<Random, int, SlotTick> createInput;

    /// <param name="createInput">creates a wrong input for a slot</param>
    public RollbackDrill(MatchSetup setup, int wrongTicks, int seed, Func<Random, int, SlotTick> createInput)
    {
        this.wrongTicks = wrongTicks;
        this.createInput = createInput;
        random = new(seed);
        verifiedFrame = setup.FirstFrame();
        workFrame = setup.NewFrame();
    }

    public Frame Frame => verifiedFrame;

    public void RunTick(TickInput input)
    {
        workFrame.CopyFrom(verifiedFrame);
        for (int i = 0; i < wrongTicks; i++)
        {
            for (int slot = 0; slot < workFrame.PlayerCount; slot++) wrongInput.Slots[slot] = createInput(random, slot);
            workFrame.Step(wrongInput, verified: false);
        }
        workFrame.CopyFrom(verifiedFrame);
        workFrame.Step(input, verified: true);
        verifiedFrame.CopyFrom(workFrame);
    }

    public void Dispose()
    {
        verifiedFrame.Dispose();
        workFrame.Dispose();
    }
}
