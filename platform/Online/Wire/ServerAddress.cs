using System.Net;
using System.Net.NetworkInformation;
using System.Net.Sockets;

namespace Velmora.Online;

/// <summary>
/// Server addresses as people write them: "192.168.1.5", "cats.local:27016" or "https://cats.example", separated by
/// commas.
/// </summary>
public static class ServerAddress
{
    public const int Port = 27015;

    public static Uri[] ParseAll(string text) => [.. text.Split(',').Select(Parse)];

    public static Uri Parse(string text)
    {
        bool isSecure = text.StartsWith("https://", StringComparison.OrdinalIgnoreCase);
        string address = text.Contains("://") ? text : "http://" + text;
        if (!Uri.TryCreate(address, UriKind.Absolute, out var server) || server.Host.Length == 0
            || (!isSecure && server.Scheme != Uri.UriSchemeHttp))
            throw new FormatException(
                $"\"{text}\" isn't a server address. Write it like 192.168.1.5 or https://cats.example");
        if (!isSecure && !IsLocal(server))
            throw new FormatException(
                $"{server.Host} is outside the local network, so its address must begin with https://");
        bool hasPort = !server.IsDefaultPort || address.TrimEnd('/').EndsWith($":{server.Port}");
        return isSecure || hasPort ? server : new UriBuilder(server) { Port = Port }.Uri;
    }

    /// <summary>Returns whether the server is on this machine or in the local network.</summary>
    static bool IsLocal(Uri server)
    {
        if (IPAddress.TryParse(server.Host.Trim('[', ']'), out var ip)) return IPAddress.IsLoopback(ip) || IsLocal(ip);
        return server.IsLoopback || !server.Host.Contains('.')
            || server.Host.EndsWith(".local", StringComparison.OrdinalIgnoreCase);
    }

    static bool IsLocal(IPAddress ip)
    {
        if (ip.AddressFamily == AddressFamily.InterNetworkV6) return ip.IsIPv6LinkLocal || ip.IsIPv6UniqueLocal;
        return ip.GetAddressBytes() is [10, ..] or [192, 168, ..] or [169, 254, ..] or [172, >= 16 and < 32, ..];
    }

    /// <summary>
    /// Returns the addresses by which other devices in the local network reach this machine. There are none on a rented
    /// server, and in a container, which only knows its own network.
    /// </summary>
    public static string[] FindLocal(int port)
    {
        if (Environment.GetEnvironmentVariable("DOTNET_RUNNING_IN_CONTAINER") != null) return [];
        try
        {
            // Networks without a gateway connect programs on this machine, such as virtual machines.
            return [.. NetworkInterface.GetAllNetworkInterfaces()
                .Where(static network => network.OperationalStatus == OperationalStatus.Up)
                .Select(static network => network.GetIPProperties())
                .Where(static network => network.GatewayAddresses.Count > 0)
                .SelectMany(static network => network.UnicastAddresses)
                .Select(static unicast => unicast.Address)
                .Where(static ip => ip.AddressFamily == AddressFamily.InterNetwork && IsLocal(ip))
                .Select(ip => port == Port ? $"{ip}" : $"{ip}:{port}")];
        }
        catch (NetworkInformationException) { return []; }
    }
}
