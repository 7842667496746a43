using System.Buffers;
using System.Diagnostics.CodeAnalysis;
using Microsoft.AspNetCore.Connections;
using Microsoft.AspNetCore.SignalR;
using Microsoft.AspNetCore.SignalR.Protocol;

namespace Velmora.Online;

/// <summary>
/// Notes each sign of life from a server, also those that mean nothing else. It gives one a second to whoever hears nothing, so a
/// player who asks nothing still knows whether he has a line.
/// </summary>
public sealed class Pulse(IHubProtocol language, Action beat) : IHubProtocol
{
    /// <summary>A little less: servers look once a second who has heard nothing for so long.</summary>
    public static readonly TimeSpan Pause = TimeSpan.FromSeconds(.9);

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
