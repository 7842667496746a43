/*
 * Wraps a pipe so that bytes received but not yet consumed count as a pending request. A read
 * keeps its buffer, and AdvanceTo measures what is left of it, so each successful read must be
 * followed by AdvanceTo before the next. The size recorded there also decides which queue the next
 * ReadAsync waits in before sign-in.
 */
using System.Buffers;
using System.IO.Pipelines;
using System.Net.WebSockets;

namespace Velmora.Server;

/// <summary>
/// Reads the requests of a client. The received part of an unfinished request counts towards the client's limits.
/// Before sign-in, clients at the same IP address take turns.
/// </summary>
/// <param name="longRequestQueue">The queue for long requests before sign-in.</param>
/// <param name="disconnectToken">Cancelled when the client has disconnected.</param>
sealed class RequestReader(PipeReader pipe, ClientConnection client, CapacityLimiter pendingRequests,
    AdmissionQueue admissionQueue, AdmissionQueue longRequestQueue, CancellationToken disconnectToken) : PipeReader
{
    ReadOnlySequence<byte> buffer;
    CapacityLimiter.Usage? pendingRequest;

    void SetPendingSize(long size)
    {
        // Input that is consumed completely never needs a usage object.
        if (size == 0 && pendingRequest == null) return;
        pendingRequest ??= new(client);
        pendingRequests.SetSize(pendingRequest, size);
        if (size == 0) pendingRequest = null;
    }

    public override async ValueTask<ReadResult> ReadAsync(CancellationToken end = default)
    {
        ReadResult result;
        try { result = await pipe.ReadAsync(end); }
        catch (Exception exception) when (exception is WebSocketException or IOException)
        {
            // A broken connection looks like the end of the input, with an empty buffer, instead
            // of an exception.
            return new(default, isCanceled: false, isCompleted: true);
        }
        if (client.Account == null)
        {
            // The size is from the last AdvanceTo, so a request's first read waits in the normal
            // queue.
            var queue = pendingRequest is { Size: > Limits.BytesPerRequest } ? longRequestQueue : admissionQueue;
            await queue.WaitForTurn(client.IpAddress, disconnectToken);
        }
        buffer = result.Buffer;
        return result;
    }

    public override bool TryRead(out ReadResult result)
    {
        bool isRead = pipe.TryRead(out result);
        buffer = result.Buffer;
        return isRead;
    }

    public override void AdvanceTo(SequencePosition consumed) => AdvanceTo(consumed, consumed);

    public override void AdvanceTo(SequencePosition consumed, SequencePosition examined)
    {
        // Of 500 buffered bytes with 200 consumed, 300 stay pending. This must be measured before
        // the pipe advances, which may recycle the memory.
        long remainingBytes = buffer.Slice(consumed).Length;
        SetPendingSize(remainingBytes);
        if (client.Account == null && remainingBytes > Limits.MaxAnonymousRequestBytes) client.Close();
        buffer = default;
        pipe.AdvanceTo(consumed, examined);
    }

    public override void CancelPendingRead() => pipe.CancelPendingRead();

    public override void Complete(Exception? exception = null)
    {
        // An unfinished request would otherwise stay counted after the connection ends.
        SetPendingSize(0);
        pipe.Complete(exception);
    }
}
