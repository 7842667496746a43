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
sealed class Lines(Ledger ledger)
{
    readonly Backlog strangers = new(Limits.Strangers), players = new(Limits.Connections);
    readonly Turnstile turnstile = new();

    /// <summary>
    /// Returns the part of an IP address that identifies a household. In IPv6 these are the first seven bytes, because a household
    /// gets all addresses that begin with them for free.
    /// </summary>
    public static string HouseOf(IPAddress? address) => address is { AddressFamily: AddressFamily.InterNetworkV6, IsIPv4MappedToIPv6: false }
        ? Convert.ToHexString(address.GetAddressBytes().AsSpan(0, 7)) : $"{address?.MapToIPv4()}";

    /// <summary>
    /// Counts connections before anything is read. A proxy on this machine may bring the connections of all players, whose own addresses are known a
    /// moment later.
    /// </summary>
    public ConnectionDelegate Count(ConnectionDelegate next) => async line =>
    {
        if (line.RemoteEndPoint is not IPEndPoint { Address: var from } || IPAddress.IsLoopback(from)) await next(line);
        else if (!await Hold(line.Items, line.ConnectionId, HouseOf(from), line.Abort, () => next(line))) line.Abort();
    };

    /// <summary>Accepts WebSockets only. Any other way would begin with a session that the server has to keep.</summary>
    public async Task Open(HttpContext line, RequestDelegate next)
    {
        if (line.Features.Get<IHttpUpgradeFeature>() is not { IsUpgradableRequest: true }) line.Response.StatusCode = StatusCodes.Status404NotFound;
        else if (ItemsOf(line) is var items && items.ContainsKey(typeof(Lines))) await next(line);
        else if (!await Hold(items, line.Connection.Id, HouseOf(line.Connection.RemoteIpAddress), line.Abort, () => next(line)))
            line.Response.StatusCode = StatusCodes.Status429TooManyRequests;
    }

    /// <returns>False if too many connections come from this IP address.</returns>
    async Task<bool> Hold(IDictionary<object, object?> items, string id, string house, Action close, Func<Task> use)
    {
        if (!ledger.Admits(Limits.Opened, house)) return false;
        Backlog.Load? line = null;
        items[typeof(Lines)] = (Action<string?>)Belong;
        Belong(null);
        try
        {
            await turnstile.Enter(house);
            await use();
        }
        finally
        {
            End();
            items.Remove(typeof(Lines));
        }
        return true;

        void Belong(string? account)
        {
            End();
            line = new(new(id, "", house, close) { Account = account });
            (account == null ? strangers : players).Set(line, 1);
        }

        void End()
        {
            if (line != null) (line.Account == null ? strangers : players).Set(line, 0);
        }
    }

    /// <summary>Returns a callback for the account that has signed in over this connection; null: none any more.</summary>
    public static Action<string?> Of(HttpContext line) => (Action<string?>)ItemsOf(line)[typeof(Lines)]!;

    static IDictionary<object, object?> ItemsOf(HttpContext line) => line.Features.Get<IConnectionItemsFeature>()!.Items;
}
