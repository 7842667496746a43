/*
 * Checks that rooms and matches don't depend on the server's wall clock. Both tests give the
 * server a Clock that runs and move its Offset, which changes the time of day but not the
 * timestamps that measure durations. The first watches the log of two room clients during the
 * jumps, the second compares match tickets.
 */
using Velmora.Sim;

namespace Velmora.Server.Tests;

public sealed class ClockTests
{
    [Fact]
    public async Task Rooms_and_sign_in_work_when_the_server_clock_jumps()
    {
        var clock = new Clock(runs: true);
        await using var server = await TestServer.Start(clock);
        await using var clients = new TestRoomClients();
        var (mimi, tom) = await clients.ConnectPair(server.Address);
        mimi.Client.JoinOrCreateRoom("box", new(6) { PlayerTtl = 60_000 });
        await clients.Until(() => mimi.Client.InRoom);
        tom.Client.JoinRoom("box");
        await clients.Until(() => clients.Log.Contains("Mimi: Tom joins")
            && clients.Log.Exists(static line => line.StartsWith("Tom: is in box")));
        clients.Log.Clear();
        // The jumps add up: the clock is first 1 hour behind, then 1 hour ahead, then 2 hours
        // behind.
        foreach (int hours in (int[])[-1, 2, -3])
        {
            clock.Offset += TimeSpan.FromHours(hours);
            mimi.Client.LocalPlayer.SetProperties(new() { { "n", hours } });
            string expectedLine = "Tom: Mimi n=" + hours;
            await clients.Until(() => clients.Log.Contains(expectedLine));
            // Signs in a new player after each jump.
            await server.Enter();
        }
        // The log was cleared before the jumps, so a line without "n=" would mean that something
        // besides the property changes happened, such as a player leaving.
        Assert.DoesNotContain(clients.Log, line => !line.Contains("n="));
    }

    /// <summary>The server's clock is an hour ahead, for example because the operator has set a wrong time.</summary>
    [Fact]
    public async Task Reopened_private_room_gets_a_new_match_whatever_the_clock_says()
    {
        var clock = new Clock(runs: true);
        await using var server = await TestServer.Start(clock);
        var (mimi, user) = await server.Enter();
        var client = new RoomClientIdentity("eu", "", mimi.Id, 1);
        var properties = new Properties
        {
            { RoomProperties.Mode, MatchModeType.CreateRoom }, { RoomProperties.HasBots, true },
            { RoomProperties.HasStarted, true }, { RoomProperties.GetSideKey(user.Id), 0 }
        };
        clock.Offset = TimeSpan.FromHours(1);
        var matches = new HashSet<string>();
        for (int evening = 0; evening < 2; evening++)
        {
            var room = await mimi.Request(new JoinRoom(client, evening + 1, JoinMethod.Create,
                RoomProperties.GetNameForCode("123456"), Options: new(10) { Properties = properties }));
            for (int i = 0; i < 2; i++)
            {
                var ticket = await mimi.Request(new EnterMatch(client, room.Name));
                matches.Add(ticket.Match);
            }
            await mimi.Request(new LeaveRoom(client, room.Name, KeepsSeat: false));
        }
        // Four tickets were issued, two per evening, in a room with the same name. Two different
        // matches mean that entering again keeps the match, while reopening the room starts a new
        // one.
        Assert.Equal(2, matches.Count);
    }
}
