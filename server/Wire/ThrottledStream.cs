using Microsoft.AspNetCore.Http.Features;

namespace Velmora.Server;

/// <summary>
/// All data of a client's connection, including heartbeats and empty messages. If a client sends more than normal
/// clients ever do, its data are read more slowly.
/// </summary>
sealed class ThrottledStream(IHttpUpgradeFeature http, ClientConnection client, QuotaTracker quotas)
    : Stream, IHttpUpgradeFeature
{
    /// <summary>
    /// Minimum KB that are counted for each read. Many empty messages may arrive together, and each may need a
    /// response.
    /// </summary>
    const double MinReadKilobytes = 1;

    Stream stream = Null;

    public bool IsUpgradableRequest => http.IsUpgradableRequest;

    public async Task<Stream> UpgradeAsync()
    {
        stream = await http.UpgradeAsync();
        return this;
    }

    public override bool CanRead => true;
    public override bool CanWrite => true;
    public override bool CanSeek => false;
    public override long Length => throw new NotSupportedException();
    public override long Position { get => throw new NotSupportedException(); set =>
        throw new NotSupportedException(); }

    public override async ValueTask<int> ReadAsync(Memory<byte> part, CancellationToken end = default)
    {
        if (part.IsEmpty) return await stream.ReadAsync(part, end);                       // waits for data
        var delay = quotas.GetDelay(Limits.KilobytesReceived, client.QuotaKey, client.IpAddress);
        if (delay > TimeSpan.Zero) await Task.Delay(delay, end);
        var readTask = stream.ReadAsync(part, end);
        bool hasMoreData = readTask.IsCompleted;
        int byteCount = await readTask;
        quotas.AddUsage(Limits.KilobytesReceived, client.QuotaKey, client.IpAddress,
            Math.Max(MinReadKilobytes, byteCount / 1024.0));
        // Let the server handle the data of other clients first.
        if (hasMoreData) await Task.Yield();
        return byteCount;
    }

    public override ValueTask WriteAsync(ReadOnlyMemory<byte> part, CancellationToken end = default) =>
        stream.WriteAsync(part, end);
    public override Task FlushAsync(CancellationToken end) => stream.FlushAsync(end);
    public override int Read(byte[] part, int start, int count) => throw new NotSupportedException();
    public override void Write(byte[] part, int start, int count) => throw new NotSupportedException();
    public override long Seek(long where, SeekOrigin from) => throw new NotSupportedException();
    public override void SetLength(long length) => throw new NotSupportedException();
    public override void Flush() { }

    protected override void Dispose(bool isDisposing)
    {
        if (isDisposing) stream.Dispose();
    }
}
