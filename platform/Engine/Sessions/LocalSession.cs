/*
 * Turns elapsed time into due ticks and builds each from polled input and queued messages.
 * SendCommand and SendRecord only enqueue. RunTick later takes at most one of each per slot,
 * records the tick and then runs it on the verified frame.
 */
namespace Velmora.Engine;

/// <summary>A match that runs on this machine only, so every tick is verified at once.</summary>
public sealed class LocalSession(MatchSetup setup, params int[] localSlots) : Session(setup, localSlots)
{
    readonly TickInput input = new();
    readonly Queue<INetworkMessage>[] commands = NewQueues(), records = NewQueues();
    TickClock clock = new(setup.TickRate);

    public override Frame Predicted => Verified;
    public override double TickFraction => clock.Fraction;

    public override TickLog Recording { get; } = new(setup.Rules);

    public override void SendCommand(int slot, INetworkMessage command) => commands[slot].Enqueue(command);
    public override void SendRecord(int slot, INetworkMessage record) => records[slot].Enqueue(record);

    /// <summary>
    /// A tick takes one record per slot, so three records queued for one player keep this true
    /// until the third tick has taken the last.
    /// </summary>
    public override bool IsSendingRecord => Array.Exists(records, static waiting => waiting.Count > 0);

    protected override void Advance(double seconds)
    {
        for (int dueTicks = clock.TakeDueTicks(seconds); dueTicks > 0; dueTicks--) RunTick();
    }

    /// <summary>Runs one tick, regardless of the time.</summary>
    public void RunTick()
    {
        input.Clear();
        for (int slot = 0; slot < Verified.PlayerCount; slot++)
        {
            ref var slotInput = ref input.Slots[slot];
            // Stands before the local check, so a slot that isn't local still delivers records,
            // while its commands stay queued. An empty queue gives null.
            records[slot].TryDequeue(out slotInput.Record);
            if (!Verified.IsLocal(slot))
            {
                slotInput.Flags = SlotTick.NotPresent;
                continue;
            }
            slotInput.Input = PollInput?.Invoke(slot) ?? 0;
            commands[slot].TryDequeue(out slotInput.Command);
        }
        Recording.Add(input);
        RunVerified(input);
    }

    internal static Queue<INetworkMessage>[] NewQueues() =>
        [.. Enumerable.Range(0, Frame.MaxPlayers).Select(_ => new Queue<INetworkMessage>())];
}
