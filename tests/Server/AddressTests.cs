/*
 * Checks how ServerAddress.Parse completes or refuses an address, and how the real server program
 * fails when its port is taken.
 */
using System.Diagnostics;
using System.Net;
using System.Net.Sockets;

namespace Velmora.Server.Tests;

public sealed class AddressTests
{
    [Theory]
    [InlineData("192.168.1.5", "http://192.168.1.5:27015/")]
    [InlineData("127.0.0.1:80", "http://127.0.0.1:80/")]
    [InlineData("http://[::1]:4000", "http://[::1]:4000/")]
    [InlineData("living-room", "http://living-room:27015/")]
    [InlineData("cats.local:1", "http://cats.local:1/")]
    [InlineData("https://cats.example", "https://cats.example/")]
    [InlineData("http://cats.example", null)]
    [InlineData("8.8.8.8", null)]
    [InlineData("172.32.0.1", null)]
    [InlineData("ftp://localhost", null)]
    [InlineData("", null)]
    [InlineData("a b", null)]
    public void Server_address_requires_https_outside_the_local_network(string text, string? address)
    {
        if (address == null) Assert.Throws<FormatException>(() => ServerAddress.Parse(text));
        else Assert.Equal(new Uri(address), ServerAddress.Parse(text));
    }

    [Theory]
    [InlineData(SocketType.Stream, ProtocolType.Tcp)]
    [InlineData(SocketType.Dgram, ProtocolType.Udp)]
    public async Task Server_reports_a_taken_port_in_one_line(SocketType type, ProtocolType protocol)
    {
        using var other = new Socket(AddressFamily.InterNetwork, type, protocol);
        // Port 0 lets the system pick a free port, which is then read back and given to the
        // server.
        other.Bind(new IPEndPoint(IPAddress.Any, 0));
        // UDP sockets can't listen; binding alone takes their port.
        if (protocol == ProtocolType.Tcp) other.Listen();
        string port = $"{((IPEndPoint)other.LocalEndPoint!).Port}";
        string folder = Directory.CreateTempSubdirectory("velmora").FullName;
        using var server = Process.Start(new ProcessStartInfo(Path.Combine(AppContext.BaseDirectory, "velmora-server"),
            ["--port", port, "--database", Path.Combine(folder, "test.db")]) { RedirectStandardError = true })!;
        // Reads to the end before waiting for the exit, because a server that fills the pipe would
        // otherwise never finish.
        string output = await server.StandardError.ReadToEndAsync();
        await server.WaitForExitAsync();
        Directory.Delete(folder, true);
        Assert.Equal(2, server.ExitCode);
        Assert.Contains(port, Assert.Single(output.TrimEnd().Split('\n')));
    }
}
