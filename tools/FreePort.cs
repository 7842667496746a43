using System.Net;
using System.Net.Sockets;

namespace Velmora.Tools;

/// <summary>Finds a port for a server that must have the same one after a restart.</summary>
static class FreePort
{
    public static int Find()
    {
        using var listener = new TcpListener(IPAddress.Loopback, 0);
        listener.Start();
        return ((IPEndPoint)listener.LocalEndpoint).Port;
    }
}
