using System.Net;
using System.Net.Sockets;
using Microsoft.AspNetCore.SignalR;

namespace Velmora.Server;

/// <summary>Where the players' connections end.</summary>
sealed class PlayerHub(Desk desk, Players players) : Hub
{
    const string Key = "visitor";

    Visitor Visitor => (Visitor)Context.Items[Key]!;

    public override Task OnConnectedAsync()
    {
        var http = Context.GetHttpContext()!;
        Context.Items[Key] = new Visitor(Context.ConnectionId, http.Request.Host.Value ?? "", Place(http.Connection.RemoteIpAddress), Context.Abort);
        return Task.CompletedTask;
    }

    /// <summary>In the newer kind of addresses half of it names a house, and the rest is his to choose.</summary>
    static string Place(IPAddress? address) => address is { AddressFamily: AddressFamily.InterNetworkV6, IsIPv4MappedToIPv6: false }
        ? Convert.ToHexString(address.GetAddressBytes().AsSpan(0, 8)) : $"{address?.MapToIPv4()}";

    public Task<Answer> Call(Envelope envelope) => desk.Call(Visitor, envelope);

    public override Task OnDisconnectedAsync(Exception? why)
    {
        players.HungUp(Visitor);
        return Task.CompletedTask;
    }
}
