using System.Collections.Concurrent;
using System.Net;
using System.Net.NetworkInformation;
using Microsoft.AspNetCore.Http;

namespace Velmora.Server;

/// <summary>
/// What this server is called: its machine's name and addresses, and the names that its operator gives. Who called another one
/// is only passed on by it, and what his device has signed for that one opens nothing here.
/// </summary>
sealed class OwnNames(string given, ILogger log, TimeProvider clock)
{
    /// <summary>
    /// Names that are told to the operator: one of them may be his own. Somebody may make up any number, and it is told all the same: each address has
    /// a few, and the next ones wait for their turn.
    /// </summary>
    readonly RateLimit ofHouse = new(new(3 / Rate.Hour, 3), clock), ofAll = new(new(1 / Rate.Minute, 10), clock);

    readonly HashSet<string> names = new([.. given.Split(','), Dns.GetHostName(), "localhost"], StringComparer.OrdinalIgnoreCase);
    readonly ConcurrentDictionary<string, bool> told = [];

    /// <param name="called">as a device calls the server, with or without a port</param>
    /// <param name="house">from where</param>
    public void Check(string called, string house)
    {
        string name = new HostString(called).Host.Trim('[', ']');
        if (IPAddress.TryParse(name, out var address) ? IsOwn(address) : names.Contains(name) || names.Contains(Near(name))) return;
        if (!told.ContainsKey(name) && ofHouse.IsOn(house) && ofAll.IsOn("") && told.TryAdd(name, true))
            log.LogWarning("Somebody calls this server {Name}, and isn't let in. If that is its name, start it with --host {Name}", name, name);
        throw new CloudException(Refused.OtherName, $"this server isn't called {name}");
    }

    /// <summary>In its own network a machine is also found as "name.local".</summary>
    static string Near(string name) => name.EndsWith(".local", StringComparison.OrdinalIgnoreCase) ? name[..^".local".Length] : name;

    /// <summary>Asked each time: a laptop has another one in another network.</summary>
    bool IsOwn(IPAddress address) => IPAddress.IsLoopback(address) || names.Contains(address.ToString())
        || NetworkInterface.GetAllNetworkInterfaces().Any(card => card.GetIPProperties().UnicastAddresses.Any(own => own.Address.Equals(address)));
}
