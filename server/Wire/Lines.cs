using System.Collections.Concurrent;
using System.Net;
using System.Net.Sockets;
using Microsoft.AspNetCore.Connections;
using Microsoft.AspNetCore.Http;
using Microsoft.AspNetCore.Http.Features;

namespace Velmora.Server;

/// <summary>
/// Counts the lines from each address from their first moment on: a machine has so many, and dies when it has no more. Whoever says
/// nothing over his has it all the same.
/// </summary>
sealed class Lines(Ledger ledger)
{
    readonly ConcurrentDictionary<string, int> open = [];

    /// <summary>In the newer kind of addresses half of it names a house, and the rest is his to choose.</summary>
    public static string HouseOf(IPAddress? address) => address is { AddressFamily: AddressFamily.InterNetworkV6, IsIPv4MappedToIPv6: false }
        ? Convert.ToHexString(address.GetAddressBytes().AsSpan(0, 8)) : $"{address?.MapToIPv4()}";

    /// <summary>Before anything is read. A program on this machine may bring all players, each with his own address: those are known a moment later.</summary>
    public ConnectionDelegate Count(ConnectionDelegate next) => async line =>
    {
        if (line.RemoteEndPoint is not IPEndPoint { Address: var from } || IPAddress.IsLoopback(from)) await next(line);
        else if (!await Count("line " + HouseOf(from), () => next(line))) line.Abort();
    };

    /// <summary>Games open one line and speak over it. There is no other way in, and none that has to be kept open before.</summary>
    public async Task Open(HttpContext line, RequestDelegate next)
    {
        string house = HouseOf(line.Connection.RemoteIpAddress);
        if (line.Features.Get<IHttpUpgradeFeature>() is not { IsUpgradableRequest: true }) line.Response.StatusCode = StatusCodes.Status404NotFound;
        else if (!await Count(house, () => next(line))) line.Response.StatusCode = StatusCodes.Status429TooManyRequests;
    }

    /// <returns>false: there are too many</returns>
    async Task<bool> Count(string house, Func<Task> use)
    {
        if (!ledger.Admits(Limits.Opened, house)) return false;
        try
        {
            if (open.AddOrUpdate(house, 1, static (_, count) => count + 1) > Limits.Connections.House) return false;
            await use();
            return true;
        }
        finally
        {
            if (open.AddOrUpdate(house, 0, static (_, count) => count - 1) == 0) open.TryRemove(new(house, 0));
        }
    }
}
