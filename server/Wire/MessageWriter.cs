using System.Buffers;
using System.IO.Pipelines;
using System.Net.WebSockets;

namespace Velmora.Server;

/// <summary>
/// Writes the server's messages to a client. Each message is sent as soon as it is complete, and its buffer returns to
/// the pool.
/// </summary>
sealed class MessageWriter(WebSocket socket) : PipeWriter
{
    const int InitialSize = 4096;

    byte[]? message;
    int length;
    bool isClosed;

    public override Memory<byte> GetMemory(int size = 0)
    {
        int requiredLength = length + Math.Max(size, 1);
        if (message == null) message = ArrayPool<byte>.Shared.Rent(Math.Max(requiredLength, InitialSize));
        else if (message.Length < requiredLength)
        {
            var longerBuffer = ArrayPool<byte>.Shared.Rent(Math.Max(requiredLength, message.Length * 2));
            message.AsSpan(0, length).CopyTo(longerBuffer);
            ArrayPool<byte>.Shared.Return(message);
            message = longerBuffer;
        }
        return message.AsMemory(length);
    }

    public override Span<byte> GetSpan(int size = 0) => GetMemory(size).Span;

    public override void Advance(int written) => length += written;

    /// <returns>
    /// Completes even if the client has disconnected, so that a notification to thousands of clients doesn't fail
    /// because of one client.
    /// </returns>
    public override async ValueTask<FlushResult> FlushAsync(CancellationToken end = default)
    {
        if (message is not { } completeMessage) return new(false, isClosed);
        try
        {
            if (!isClosed)
                await socket.SendAsync(completeMessage.AsMemory(0, length), WebSocketMessageType.Text,
                    endOfMessage: true, end);
        }
        catch (Exception) { isClosed = true; }
        (message, length) = (null, 0);
        ArrayPool<byte>.Shared.Return(completeMessage);
        return new(false, isClosed);
    }

    public override void CancelPendingFlush() { }

    public override void Complete(Exception? exception = null) => isClosed = true;
}
