using System.Buffers;
using System.IO.Pipelines;
using System.Net.WebSockets;

namespace Velmora.Server;

/// <summary>
/// What comes over a player's line. As long as he hasn't ended a call, its beginning lies here, and is counted. Whoever says more than
/// anybody has to say, be it nonsense, is read more slowly. Before he has signed in his line has a part of its own: he doesn't wait for neighbours.
/// </summary>
/// <param name="slow">the turnstile for those who say long things</param>
/// <param name="gone">he doesn't wait there any more</param>
sealed class Incoming(PipeReader line, Visitor from, Backlog calls, Ledger ledger, Turnstile turnstile, Turnstile slow, CancellationToken gone) : PipeReader
{
    ReadOnlySequence<byte> read;
    Backlog.Load? begun;

    void Keep(long size)
    {
        if (size == 0 && begun == null) return;
        calls.Set(begun ??= new(from), size);
        if (size == 0) begun = null;
    }

    public override async ValueTask<ReadResult> ReadAsync(CancellationToken end = default)
    {
        if (ledger.Debt(Limits.Said, from.Who, from.From) is { Ticks: > 0 } debt) await Task.Delay(debt, end);
        ReadResult result;
        try { result = await line.ReadAsync(end); }
        catch (Exception fault) when (fault is WebSocketException or IOException) { return new(default, isCanceled: false, isCompleted: true); }
        if (from.Account == null) await (begun is { Size: > Limits.SizeOfCall } ? slow : turnstile).Enter(from.From, gone);
        read = result.Buffer;
        return result;
    }

    public override bool TryRead(out ReadResult result)
    {
        bool isRead = line.TryRead(out result);
        read = result.Buffer;
        return isRead;
    }

    public override void AdvanceTo(SequencePosition consumed) => AdvanceTo(consumed, consumed);

    public override void AdvanceTo(SequencePosition consumed, SequencePosition examined)
    {
        long left = read.Slice(consumed).Length;
        ledger.Add(Limits.Said, from.Who, from.From, (read.Length - left) / 1024.0);
        Keep(left);
        if (from.Account == null && left > Limits.LargestOfStrangers) from.Close();
        read = default;
        line.AdvanceTo(consumed, examined);
    }

    public override void CancelPendingRead() => line.CancelPendingRead();

    public override void Complete(Exception? why = null)
    {
        Keep(0);
        line.Complete(why);
    }
}
