using System.Net;
using System.Net.Sockets;
using Microsoft.AspNetCore.Connections;
using Microsoft.AspNetCore.Connections.Features;
using Microsoft.AspNetCore.Http;
using Microsoft.AspNetCore.Http.Features;

namespace Velmora.Server;

/// <summary>
/// Limits the connections of each IP address, and after sign-in those of each account. They are counted from their
/// first moment, because a server that runs out of connections fails. At the limit, the oldest connection without
/// sign-in is closed, because real clients sign in at once.
/// </summary>
sealed class ConnectionLimiter(QuotaTracker quotas)
{
    readonly CapacityLimiter anonymousConnections = new(Limits.AnonymousConnections),
        signedInConnections = new(Limits.Connections);
    readonly AdmissionQueue admissionQueue = new();

    /// <summary>
    /// Returns the part of an IP address that identifies a household. In IPv6 these are the first seven bytes, because
    /// a household gets all addresses with the same seven bytes for free.
    /// </summary>
    public static string GetAddressKey(IPAddress? address)
    {
        if (address is { AddressFamily: AddressFamily.InterNetworkV6, IsIPv4MappedToIPv6: false })
            return Convert.ToHexString(address.GetAddressBytes().AsSpan(0, 7));
        return $"{address?.MapToIPv4()}";
    }

    /// <summary>
    /// Counts connections before anything is read. Connections from this machine are counted later, because they may
    /// come from a proxy, and the players' own addresses aren't known yet.
    /// </summary>
    public ConnectionDelegate TrackConnections(ConnectionDelegate next) => async connection =>
    {
        if (connection.RemoteEndPoint is not IPEndPoint { Address: var address } || IPAddress.IsLoopback(address))
        {
            await next(connection);
            return;
        }
        bool isAccepted = await TrackConnection(connection.Items, connection.ConnectionId, GetAddressKey(address),
            connection.Abort, () => next(connection));
        if (!isAccepted) connection.Abort();
    };

    /// <summary>
    /// Accepts WebSockets only, because the server would have to keep a session for any other kind of connection.
    /// </summary>
    public async Task AcceptWebSocket(HttpContext http, RequestDelegate next)
    {
        if (http.Features.Get<IHttpUpgradeFeature>() is not { IsUpgradableRequest: true })
        {
            http.Response.StatusCode = StatusCodes.Status404NotFound;
            return;
        }
        var items = GetItems(http);
        if (items.ContainsKey(typeof(ConnectionLimiter)))
        {
            await next(http);
            return;
        }
        string ipAddress = GetAddressKey(http.Connection.RemoteIpAddress);
        bool isAccepted = await TrackConnection(items, http.Connection.Id, ipAddress, http.Abort, () => next(http));
        if (!isAccepted) http.Response.StatusCode = StatusCodes.Status429TooManyRequests;
    }

    /// <returns>False if too many connections come from this IP address.</returns>
    async Task<bool> TrackConnection(IDictionary<object, object?> items, string id, string ipAddress, Action close,
        Func<Task> handler)
    {
        if (!quotas.TryAcquire(Limits.NewConnections, ipAddress)) return false;
        CapacityLimiter.Usage? usage = null;
        items[typeof(ConnectionLimiter)] = (Action<string?>)SetAccount;
        SetAccount(null);
        try
        {
            await admissionQueue.WaitForTurn(ipAddress);
            await handler();
        }
        finally
        {
            RemoveUsage();
            items.Remove(typeof(ConnectionLimiter));
        }
        return true;

        void SetAccount(string? account)
        {
            RemoveUsage();
            var client = new ClientConnection(id, serverHost: "", ipAddress, close) { Account = account };
            usage = new(client);
            (account == null ? anonymousConnections : signedInConnections).SetSize(usage, 1);
        }

        void RemoveUsage()
        {
            if (usage != null) (usage.Account == null ? anonymousConnections : signedInConnections).SetSize(usage, 0);
        }
    }

    /// <summary>
    /// Returns a callback for the account that has signed in over this connection. Call it with null after sign-out.
    /// </summary>
    public static Action<string?> GetSignInCallback(HttpContext http) =>
        (Action<string?>)GetItems(http)[typeof(ConnectionLimiter)]!;

    static IDictionary<object, object?> GetItems(HttpContext http) =>
        http.Features.Get<IConnectionItemsFeature>()!.Items;
}
