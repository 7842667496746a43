using System.Net;
using System.Net.Sockets;
using Microsoft.AspNetCore.Connections;
using Microsoft.AspNetCore.Connections.Features;
using Microsoft.AspNetCore.Http;
using Microsoft.AspNetCore.Http.Features;

namespace Velmora.Server;

/// <summary>
/// The connections from each IP address, counted from their first moment: a server that runs out of them fails. After sign-in a connection counts for
/// its account. Of the others the oldest makes room for the next, because clients sign in at once.
/// </summary>
sealed class ConnectionLimiter(QuotaTracker quotas)
{
    readonly CapacityLimiter anonymousConnections = new(Limits.AnonymousConnections), signedInConnections = new(Limits.Connections);
    readonly AdmissionQueue turnstile = new();

    /// <summary>
    /// Returns the part of an IP address that identifies a household. In IPv6 these are the first seven bytes, because a household
    /// gets all addresses that begin with them for free.
    /// </summary>
    public static string GetAddressKey(IPAddress? address) => address is { AddressFamily: AddressFamily.InterNetworkV6, IsIPv4MappedToIPv6: false }
        ? Convert.ToHexString(address.GetAddressBytes().AsSpan(0, 7)) : $"{address?.MapToIPv4()}";

    /// <summary>
    /// Counts connections before anything is read. A proxy on this machine may bring the connections of all players, whose own addresses are known a
    /// moment later.
    /// </summary>
    public ConnectionDelegate TrackConnections(ConnectionDelegate next) => async line =>
    {
        if (line.RemoteEndPoint is not IPEndPoint { Address: var from } || IPAddress.IsLoopback(from)) await next(line);
        else if (!await TrackConnection(line.Items, line.ConnectionId, GetAddressKey(from), line.Abort, () => next(line))) line.Abort();
    };

    /// <summary>Accepts WebSockets only. Any other way would begin with a session that the server has to keep.</summary>
    public async Task AcceptWebSocket(HttpContext line, RequestDelegate next)
    {
        if (line.Features.Get<IHttpUpgradeFeature>() is not { IsUpgradableRequest: true }) line.Response.StatusCode = StatusCodes.Status404NotFound;
        else if (ItemsOf(line) is var items && items.ContainsKey(typeof(ConnectionLimiter))) await next(line);
        else if (!await TrackConnection(items, line.Connection.Id, GetAddressKey(line.Connection.RemoteIpAddress), line.Abort, () => next(line)))
            line.Response.StatusCode = StatusCodes.Status429TooManyRequests;
    }

    /// <returns>False if too many connections come from this IP address.</returns>
    async Task<bool> TrackConnection(IDictionary<object, object?> items, string id, string ipAddress, Action close, Func<Task> use)
    {
        if (!quotas.TryAcquire(Limits.NewConnections, ipAddress)) return false;
        CapacityLimiter.Usage? line = null;
        items[typeof(ConnectionLimiter)] = (Action<string?>)Belong;
        Belong(null);
        try
        {
            await turnstile.WaitForTurn(ipAddress);
            await use();
        }
        finally
        {
            End();
            items.Remove(typeof(ConnectionLimiter));
        }
        return true;

        void Belong(string? account)
        {
            End();
            line = new(new(id, "", ipAddress, close) { Account = account });
            (account == null ? anonymousConnections : signedInConnections).SetSize(line, 1);
        }

        void End()
        {
            if (line != null) (line.Account == null ? anonymousConnections : signedInConnections).SetSize(line, 0);
        }
    }

    /// <summary>Returns a callback for the account that has signed in over this connection; null: none any more.</summary>
    public static Action<string?> GetSignInCallback(HttpContext line) => (Action<string?>)ItemsOf(line)[typeof(ConnectionLimiter)]!;

    static IDictionary<object, object?> ItemsOf(HttpContext line) => line.Features.Get<IConnectionItemsFeature>()!.Items;
}
