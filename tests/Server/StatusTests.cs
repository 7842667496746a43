/*
 * Checks what the status command tells an operator about running, stopped, failed and blocked
 * servers, and the delay statistics of MinuteHistogram. The servers are separate processes that
 * record their state in the shared database, where the command reads it. A record appears with
 * some delay, so the tests wait for the expected text instead of reading it once.
 */
using System.Net;
using System.Net.Sockets;

namespace Velmora.Server.Tests;

public sealed class StatusTests
{
    [Fact]
    public async Task Status_command_shows_each_running_server()
    {
        await using var servers = await ServerProcesses.Start();
        await using var mimi = servers.All[0].Connect();
        await mimi.SignIn(DeviceKey.Create(), isNew: true);
        // Servers record their state every few seconds, so it may be older than the last response.
        string output = "";
        // The second column must show one player for the first server and none for the last. The
        // fifth must show at least two answers, since signing in takes a challenge and a signed
        // reply. With SQLite there is just one server to check.
        await Wait.Until(async () =>
        {
            output = await OperatorCommands.Run(["status"], servers.Database);
            return FindLine(servers.All[0]) is [_, "1", _, _, var answers, ..] && int.Parse(answers) >= 2
                && (servers.All.Length == 1 || FindLine(servers.All[^1]) is [_, "0", ..]);
        }, () => output, "each server has its line");

        // The space after the address keeps port 500 from matching port 5001. Without a line the
        // result is null, which matches no pattern, so the wait goes on.
        string[]? FindLine(ServerProcess server)
        {
            string? line = output.Split('\n').SingleOrDefault(l => l.StartsWith(server.Address.Authority + " "));
            return line?.Split(' ', StringSplitOptions.RemoveEmptyEntries);
        }
    }

    [Fact, Trait("Long", "")]
    public async Task Status_command_shows_failed_servers_but_not_stopped_ones()
    {
        await using var servers = await ServerProcesses.Start();
        var server = servers.All[0];
        string name = server.Address.Authority;
        await using var database = Server.Database.Create(servers.Database);
        async Task<string> Status(TimeSpan later = default)
        {
            // Reading with a later time makes a record look old without a real wait.
            string output = await database.RunTransaction(transaction =>
                ServerMetrics.Read(transaction, DateTimeOffset.UtcNow + later));
            return output.Split('\n').SingleOrDefault(line => line.StartsWith(name)) ?? "";
        }
        await Wait.Until(async () => await Status() != "");
        await server.End();
        // A server that ends properly disappears from the output at once, while the killed one
        // below leaves its record behind.
        Assert.Equal("", await Status());
        await server.Start();
        await Wait.Until(async () => await Status() != "");
        server.Dispose();
        Assert.Contains("hasn't reported since", await Status(later: 2 * ServerMetrics.OfflineTimeout));
    }

    [PostgresFact]
    public async Task Status_command_shows_a_server_that_has_never_joined_the_others()
    {
        await using var servers = await ServerProcesses.Start();
        var server = servers.All[1];
        await server.End();
        // The listener occupies the port after the server's own, which keeps the server from
        // joining the others until it is freed.
        using var otherProgram = new TcpListener(IPAddress.Any, server.Address.Port + 1);
        otherProgram.Start();
        // Awaiting this here would block, since the start can't finish before the listener stops.
        var start = server.Start();
        await Wait.Until(async () =>
            (await OperatorCommands.Run(["status"], servers.Database)).Contains("none until that server has joined"));
        otherProgram.Stop();
        await Wait.For(start);
    }

    [Fact]
    public void Delay_statistics_cover_only_the_last_minute()
    {
        var clock = new Clock();
        var minute = new MinuteHistogram(clock);
        for (int i = 0; i < 99; i++) minute.Add(10);
        minute.Add(1000);
        // Percentiles are approximate and may be up to a fifth too high, so 10 may be reported as
        // 12.
        Assert.InRange(minute.GetPercentile(.5), 10, 12);
        Assert.InRange(minute.GetPercentile(1), 1000, 1200);
        clock.ElapsedTime += TimeSpan.FromSeconds(40);
        minute.Add(1);
        Assert.Equal(101, minute.Count);
        clock.ElapsedTime += TimeSpan.FromSeconds(30);
        // After 40 + 30 seconds the first hundred values are 70 seconds old and gone, while the
        // last one is 30 seconds old. An empty histogram reports 0 for its percentiles.
        Assert.Equal(1, minute.Count);
        clock.ElapsedTime += TimeSpan.FromDays(1);
        Assert.Equal((0, 0), (minute.Count, minute.GetPercentile(.5)));
    }
}
