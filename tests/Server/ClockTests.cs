using Velmora.Sim;

namespace Velmora.Server.Tests;

public sealed class ClockTests
{
    [Fact]
    public async Task Rooms_and_sign_in_work_when_the_server_clock_jumps()
    {
        var clock = new Clock(runs: true);
        await using var server = await TestServer.Start(clock);
        await using var cats = new RoomCats();
        var (mimi, tom) = (await cats.Enter("Mimi", server.Address), await cats.Enter("Tom", server.Address));
        mimi.Connect();
        tom.Connect();
        await cats.Until(() => mimi.Client.IsConnected && tom.Client.IsConnected);
        mimi.Client.JoinOrCreateRoom("box", new(6) { PlayerTtl = 60_000 });
        await cats.Until(() => mimi.Client.InRoom);
        tom.Client.JoinRoom("box");
        await cats.Until(() => cats.Log.Contains("Mimi: Tom comes") && cats.Log.Exists(static line => line.StartsWith("Tom: is in box")));
        cats.Log.Clear();
        foreach (int hours in (int[])[-1, 2, -3])
        {
            clock.Ahead += TimeSpan.FromHours(hours);
            mimi.Client.LocalPlayer.SetProperties(new() { { "n", hours } });
            string heard = "Tom: Mimi n=" + hours;
            await cats.Until(() => cats.Log.Contains(heard));
            await server.Enter();
        }
        Assert.DoesNotContain(cats.Log, line => !line.Contains("n="));
    }

    /// <summary>The server's machine has slept, or its clock was wrong.</summary>
    [Fact]
    public async Task Reopened_private_room_gets_a_new_match_whatever_the_clock_says()
    {
        var clock = new Clock(runs: true);
        await using var server = await TestServer.Start(clock);
        var (mimi, user) = await server.Enter();
        var guest = new RoomGuest("eu", "", mimi.Id, 1);
        var has = new Properties
            { { InRoom.Mode, MatchModeType.CreateRoom }, { InRoom.HasBots, true }, { InRoom.HasBegun, true }, { InRoom.SideOf(user.Id), 0 } };
        clock.Ahead = TimeSpan.FromHours(1);
        var matches = new HashSet<string>();
        for (int evening = 0; evening < 2; evening++)
        {
            var room = await mimi.Ask(new SeekRoom(guest, evening + 1, Seeking.Create, InRoom.NameBy("123456"), Options: new(10) { Properties = has }));
            for (int i = 0; i < 2; i++) matches.Add((await mimi.Ask(new EnterMatch(guest, room.Name))).Match);
            await mimi.Ask(new LeaveRoom(guest, room.Name, ComesBack: false));
        }
        Assert.Equal(2, matches.Count);
    }
}
