using System.Collections.Concurrent;
using System.Net;
using System.Net.NetworkInformation;
using Microsoft.AspNetCore.Http;

namespace Velmora.Server;

/// <summary>
/// The host names of this server: its machine's name and addresses, and those that the operator sets. If a client has
/// called a different name, another server may be relaying the client's sign-in, so this server refuses the signature.
/// </summary>
sealed class ServerNames(string configuredNames, ILogger log, TimeProvider clock)
{
    /// <summary>
    /// Limits how many unknown names are logged, for each IP address and in total. The operator may need such an entry
    /// to find a missing host name, but attackers can make up any number of names.
    /// </summary>
    readonly RateLimit logLimitPerAddress = new(new(3 / Rate.Hour, 3), clock),
        totalLogLimit = new(new(1 / Rate.Minute, 10), clock);

    readonly HashSet<string> names = new([.. configuredNames.Split(','), Dns.GetHostName(), "localhost"],
        StringComparer.OrdinalIgnoreCase);
    readonly ConcurrentDictionary<string, bool> loggedNames = [];

    /// <param name="calledHost">The host name that the device has called, with or without a port.</param>
    /// <param name="ipAddress">The device's IP address.</param>
    public void Check(string calledHost, string ipAddress)
    {
        string name = new HostString(calledHost).Host.Trim('[', ']');
        bool isKnown = IPAddress.TryParse(name, out var address)
            ? IsOwnAddress(address)
            : names.Contains(name) || names.Contains(RemoveLocalSuffix(name));
        if (isKnown) return;
        bool mayLog = !loggedNames.ContainsKey(name) && logLimitPerAddress.TryAcquire(ipAddress)
            && totalLogLimit.TryAcquire("");
        if (mayLog && loggedNames.TryAdd(name, true))
            log.LogWarning("Rejected a sign-in at {Name}, an unknown host name. "
                + "If it is this server's, start it with --host {Name}", name, name);
        throw new CloudException(CloudError.WrongHostName, $"{name} isn't a host name of this server");
    }

    /// <summary>Removes ".local", which machines add to their names in a local network.</summary>
    static string RemoveLocalSuffix(string name) =>
        name.EndsWith(".local", StringComparison.OrdinalIgnoreCase) ? name[..^".local".Length] : name;

    /// <summary>
    /// Looks up the machine's addresses at each call, because a laptop's address changes with its network.
    /// </summary>
    bool IsOwnAddress(IPAddress address) => IPAddress.IsLoopback(address) || names.Contains(address.ToString())
        || NetworkInterface.GetAllNetworkInterfaces().Any(networkCard =>
            networkCard.GetIPProperties().UnicastAddresses.Any(unicast => unicast.Address.Equals(address)));
}
