using System.Buffers;
using System.IO.Pipelines;
using System.Net.WebSockets;

namespace Velmora.Server;

/// <summary>
/// What a player says. As long as he hasn't ended a call, its beginning lies here, and is counted. Before he has signed in he takes turns with the
/// others from his address.
/// </summary>
/// <param name="slow">the turnstile for those who say long things</param>
/// <param name="gone">he doesn't wait there any more</param>
sealed class Incoming(PipeReader line, Visitor from, Backlog calls, Turnstile turnstile, Turnstile slow, CancellationToken gone) : PipeReader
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
