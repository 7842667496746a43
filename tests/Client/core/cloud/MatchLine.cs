using System.Net;
using System.Net.Sockets;

namespace Velmora.Client.Tests.Core;

/// <summary>Forwards packets between a client and the relay of its match. It can go silent while the connection to the lobby stays open.</summary>
sealed class MatchLine : IDisposable
{
    readonly UdpClient near = new(new IPEndPoint(IPAddress.Loopback, 0)), far = new(new IPEndPoint(IPAddress.Loopback, 0));
    IPEndPoint? player, relay;

    public bool IsSilent { get; set; }

    public MatchLine()
    {
        _ = Carry(near, from => player = from, far, () => relay);
        _ = Carry(far, static _ => { }, near, () => player);
    }

    /// <summary>Changes the ticket of a match, so that the client connects through here.</summary>
    public Answer Lead(Answer answer)
    {
        if (answer.Code != 0) return answer;
        var ticket = CloudJson.Read<MatchTicket>(answer.Result);
        relay = new(IPAddress.Loopback, ticket.Port);
        return answer with { Result = CloudJson.Write(ticket with { Port = ((IPEndPoint)near.Client.LocalEndPoint!).Port }) };
    }

    async Task Carry(UdpClient from, Action<IPEndPoint> note, UdpClient on, Func<IPEndPoint?> to)
    {
        try
        {
            while (true)
            {
                var packet = await from.ReceiveAsync();
                note(packet.RemoteEndPoint);
                if (!IsSilent) await on.SendAsync(packet.Buffer, to());
            }
        }
        catch (Exception fault) when (fault is SocketException or ObjectDisposedException) { }          // the test is over
    }

    public void Dispose()
    {
        near.Dispose();
        far.Dispose();
    }
}
