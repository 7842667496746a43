using System.Buffers;
using System.IO.Pipelines;
using System.Net.WebSockets;

namespace Velmora.Server;

/// <summary>
/// Reads the requests of a client. The received part of an unfinished request counts towards the client's limits.
/// Before sign-in, clients at the same IP address take turns.
/// </summary>
/// <param name="slow">The queue for long requests before sign-in.</param>
/// <param name="gone">Cancelled when the client has disconnected.</param>
sealed class RequestReader(PipeReader line, ClientConnection from, CapacityLimiter calls, AdmissionQueue admissionQueue,
    AdmissionQueue slow, CancellationToken gone) : PipeReader
{
    ReadOnlySequence<byte> read;
    CapacityLimiter.Usage? begun;

    void SetPendingSize(long size)
    {
        if (size == 0 && begun == null) return;
        begun ??= new(from);
        calls.SetSize(begun, size);
        if (size == 0) begun = null;
    }

    public override async ValueTask<ReadResult> ReadAsync(CancellationToken end = default)
    {
        ReadResult result;
        try { result = await line.ReadAsync(end); }
        catch (Exception exception) when (exception is WebSocketException or IOException)
        {
            return new(default, isCanceled: false, isCompleted: true);
        }
        if (from.Account == null)
        {
            var queue = begun is { Size: > Limits.BytesPerCall } ? slow : admissionQueue;
            await queue.WaitForTurn(from.IpAddress, gone);
        }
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
        SetPendingSize(left);
        if (from.Account == null && left > Limits.MaxAnonymousRequestBytes) from.Close();
        read = default;
        line.AdvanceTo(consumed, examined);
    }

    public override void CancelPendingRead() => line.CancelPendingRead();

    public override void Complete(Exception? exception = null)
    {
        SetPendingSize(0);
        line.Complete(exception);
    }
}
