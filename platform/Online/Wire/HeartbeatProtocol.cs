using System.Buffers;
using System.Diagnostics.CodeAnalysis;
using Microsoft.AspNetCore.Connections;
using Microsoft.AspNetCore.SignalR;
using Microsoft.AspNetCore.SignalR.Protocol;

namespace Velmora.Online;

/// <summary>
/// A hub protocol that reports every message from the server, including heartbeats. The server sends idle clients a heartbeat every second, so they
/// notice a lost connection.
/// </summary>
public sealed class HeartbeatProtocol(IHubProtocol language, Action beat) : IHubProtocol
{
    /// <summary>Slightly less than a second, because the server looks for idle clients once a second.</summary>
    public static readonly TimeSpan Interval = TimeSpan.FromSeconds(.9);

    public string Name => language.Name;
    public int Version => language.Version;
    public TransferFormat TransferFormat => language.TransferFormat;
    public bool IsVersionSupported(int version) => language.IsVersionSupported(version);
    public void WriteMessage(HubMessage message, IBufferWriter<byte> output) => language.WriteMessage(message, output);
    public ReadOnlyMemory<byte> GetMessageBytes(HubMessage message) => language.GetMessageBytes(message);

    public bool TryParseMessage(ref ReadOnlySequence<byte> input, IInvocationBinder binder, [NotNullWhen(true)] out HubMessage? message)
    {
        if (!language.TryParseMessage(ref input, binder, out message)) return false;
        beat();
        return true;
    }
}
