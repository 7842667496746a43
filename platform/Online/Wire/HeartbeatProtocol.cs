using System.Buffers;
using System.Diagnostics.CodeAnalysis;
using Microsoft.AspNetCore.Connections;
using Microsoft.AspNetCore.SignalR;
using Microsoft.AspNetCore.SignalR.Protocol;

namespace Velmora.Online;

/// <summary>
/// A hub protocol that reports every message from the server, including heartbeats. The server sends idle clients a
/// heartbeat every second, so they notice a lost connection.
/// </summary>
public sealed class HeartbeatProtocol(IHubProtocol protocol, Action onMessage) : IHubProtocol
{
    /// <summary>Slightly less than a second, because the server looks for idle clients once a second.</summary>
    public static readonly TimeSpan Interval = TimeSpan.FromSeconds(.9);

    public string Name => protocol.Name;
    public int Version => protocol.Version;
    public TransferFormat TransferFormat => protocol.TransferFormat;
    public bool IsVersionSupported(int version) => protocol.IsVersionSupported(version);
    public void WriteMessage(HubMessage message, IBufferWriter<byte> output) => protocol.WriteMessage(message, output);
    public ReadOnlyMemory<byte> GetMessageBytes(HubMessage message) => protocol.GetMessageBytes(message);

    public bool TryParseMessage(ref ReadOnlySequence<byte> input, IInvocationBinder binder,
        [NotNullWhen(true)] out HubMessage? message)
    {
        if (!protocol.TryParseMessage(ref input, binder, out message)) return false;
        onMessage();
        return true;
    }
}
