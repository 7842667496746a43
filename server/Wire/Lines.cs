using System.Net;
using System.Net.Sockets;
using Microsoft.AspNetCore.Connections;
using Microsoft.AspNetCore.Connections.Features;
using Microsoft.AspNetCore.Http;
using Microsoft.AspNetCore.Http.Features;

namespace Velmora.Server;

/// <summary>
/// Counts the lines from each address from their first moment on: a machine has so many, and dies when it has no more. Over which somebody
/// signs in, that one is his. Of the others the oldest makes room for the next: who wants to play does so at once.
/// </summary>
sealed class Lines(Ledger ledger)
{
    readonly Backlog strangers = new(Limits.Strangers), players = new(Limits.Connections);
    readonly Turnstile turnstile = new();

    /// <summary>In the newer kind of addresses the first seven bytes name a house. It is given all that begin so, for nothing.</summary>
    public static string HouseOf(IPAddress? address) => address is { AddressFamily: AddressFamily.InterNetworkV6, IsIPv4MappedToIPv6: false }
        ? Convert.ToHexString(address.GetAddressBytes().AsSpan(0, 7)) : $"{address?.MapToIPv4()}";

    /// <summary>Before anything is read. A program on this machine may bring all players, each with his own address: those are known a moment later.</summary>
    public ConnectionDelegate Count(ConnectionDelegate next) => async line =>
    {
        if (line.RemoteEndPoint is not IPEndPoint { Address: var from } || IPAddress.IsLoopback(from)) await next(line);
        else if (!await Hold(line.Items, line.ConnectionId, HouseOf(from), line.Abort, () => next(line))) line.Abort();
    };

    /// <summary>Games open one line and speak over it. There is no other way in, and none that has to be kept open before.</summary>
    public async Task Open(HttpContext line, RequestDelegate next)
    {
        if (line.Features.Get<IHttpUpgradeFeature>() is not { IsUpgradableRequest: true }) line.Response.StatusCode = StatusCodes.Status404NotFound;
        else if (ItemsOf(line) is var items && items.ContainsKey(typeof(Lines))) await next(line);
        else if (!await Hold(items, line.Connection.Id, HouseOf(line.Connection.RemoteIpAddress), line.Abort, () => next(line)))
            line.Response.StatusCode = StatusCodes.Status429TooManyRequests;
    }

    /// <returns>false: too many come from there</returns>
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

    /// <summary>To be told who has signed in over this line; null: nobody, any more.</summary>
    public static Action<string?> Of(HttpContext line) => (Action<string?>)ItemsOf(line)[typeof(Lines)]!;

    static IDictionary<object, object?> ItemsOf(HttpContext line) => line.Features.Get<IConnectionItemsFeature>()!.Items;
}
