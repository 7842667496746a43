/*
 * Fills three rooms with four clients each and lets them all write a rising number while the
 * servers are disposed and started in turn. Afterwards every client must hold the last number of
 * each room member, and the log must show no step backwards.
 */
namespace Velmora.Server.Tests;

[Trait("Long", "")]
public sealed class RoomOutageTests
{
    const int Rooms = 3, Members = 4;

    /// <summary>Each server in turn is killed while all players write without a pause.</summary>
    [Fact]
    public async Task All_members_see_the_newest_state_while_servers_are_killed()
    {
        await using var servers = await ServerProcesses.Start();
        await using var clients = new TestRoomClients();
        var members = await clients.ConnectMany(Rooms * Members, servers.GetAddressesFor);
        // The remainder spreads the clients evenly: 0, 3, 6 and 9 meet in room0.
        for (int i = 0; i < members.Length; i++)
            members[i].Client.JoinOrCreateRoom("room" + i % Rooms, new(Members) { PlayerTtl = 600_000 });
        await clients.Until(() => members.All(c => c.Client.InRoom && c.Room.PlayerCount == Members));
        clients.Log.Clear();

        int lastNumber = 0;
        foreach (var server in servers.All)
        {
            await Write(100);
            server.Dispose();
            await Write(100);
            await server.Start();
            await Write(100);
        }
        // lastNumber is already one past the last write: two servers make 600 rounds, numbered 0
        // to 599.
        await clients.Until(() =>
            members.All(client => client.Room.Players.All(player => player.Properties.GetInt("n") == lastNumber - 1)));
        var changes = clients.Log.Where(static line => line.Contains(" n=")).Select(static line => line.Split(" n="));
        // Sorting without repeats must change nothing, so the numbers in each group strictly rise.
        // Gaps are allowed: 3, 5, 8 passes, while 3, 5, 5 and 5, 3 fail.
        foreach (var numbers in changes.GroupBy(static change => change[0], static change => int.Parse(change[1])))
            Assert.Equal(numbers.Distinct().Order(), numbers);
        Assert.DoesNotContain(clients.Log, l => l.Contains("disconnected"));

        async Task Write(int times)
        {
            for (int i = 0; i < times; i++, lastNumber++)
            {
                foreach (var client in members) client.Client.LocalPlayer.SetProperties(new() { { "n", lastNumber } });
                await Task.Delay(10);     // real time: some writes come before a server is killed, some after it
                foreach (var client in members) client.Client.DispatchEvents();
            }
        }
    }
}
