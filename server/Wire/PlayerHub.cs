using System.Net;
using System.Net.Sockets;
using Microsoft.AspNetCore.SignalR;

namespace Velmora.Server;

/// <summary>Where the players' connections end.</summary>
sealed class PlayerHub(Desk desk, Players players, Deliveries deliveries) : Hub
{
    const string Key = "visitor";

    Visitor Visitor => (Visitor)Context.Items[Key]!;

    public override Task OnConnectedAsync()
    {
        var http = Context.GetHttpContext()!;
        var visitor = new Visitor(Context.ConnectionId, http.Request.Host.Value ?? "", House(http.Connection.RemoteIpAddress), Context.Abort);
        Context.Items[Key] = visitor;
        players.Came(visitor);
        return Task.CompletedTask;
    }

    /// <summary>In the newer kind of addresses half of it names a house, and the rest is his to choose.</summary>
    static string House(IPAddress? address) => address is { AddressFamily: AddressFamily.InterNetworkV6, IsIPv4MappedToIPv6: false }
        ? Convert.ToHexString(address.GetAddressBytes().AsSpan(0, 8)) : $"{address?.MapToIPv4()}";

    /// <summary>Is over when he has the answer: of those that nobody takes there are never many.</summary>
    public async Task Call(Envelope envelope)
    {
        var (visitor, caller) = (Visitor, Clients.Caller);
        var answer = await desk.Call(visitor, envelope);
        await deliveries.Follow(visitor, caller.SendAsync("Answer", envelope.Number, answer), Limits.SizeOf(answer.Result));
    }

    public override Task OnDisconnectedAsync(Exception? why)
    {
        players.HungUp(Visitor);
        return Task.CompletedTask;
    }
}
