namespace Velmora.Server.Tests;

/// <summary>Four players, step by step, and what each of them hears; also when servers are killed between the steps.</summary>
public sealed class RoomScriptTests
{
    static Properties Room(int level, int open = 0, int teams = 0, int star = 0, string version = "1.3.0") => new()
    {
        { "C0", 0 }, { "C3", version }, { "C4", 0 }, { "C5", level }, { "C6", open }, { "C7", teams }, { "C8", "false" }, { "C9", star }, { "seed", 7 }
    };

    static RoomOptions Options(Properties room, int players = 6) => new(players)
    {
        Properties = room, LobbyProperties = ["C0", "C3", "C4", "C5", "C6", "C7", "C8", "C9"], PlayerTtl = 600_000
    };

    [Theory, InlineData(false), InlineData(true)]
    public async Task Everybody_hears_what_happens_in_rooms(bool isKilled)
    {
        await using var servers = await Machines.Start();
        await using var cats = new RoomCats();
        string[] names = ["Mimi", "Tom", "Luna", "Felix"];
        var all = new List<RoomCat>();
        foreach (var name in names) all.Add(await cats.Enter(name, servers.From(all.Count)));
        RoomCat mimi = all[0], tom = all[1], luna = all[2], felix = all[3];

        await Step(() => all.ForEach(cat => cat.Connect()), "Mimi: ready", "Tom: ready", "Luna: ready", "Felix: ready");

        const string any = " ; C9 = 1 ";
        string none = "C5 = 9" + any;
        await Step(() => mimi.Client.JoinRandomOrCreateRoom(new(6, none), Options(Room(level: 2))), "Mimi: makes the room", "Mimi: is in room 1 with Mimi!");
        await Step(() => luna.Client.JoinRandomOrCreateRoom(new(6, none), Options(Room(level: 4, open: 1, teams: 1))), "Luna: makes the room", "Luna: is in room 2 with Luna!");
        await Step(() => felix.Client.JoinRandomOrCreateRoom(new(6, none), Options(Room(level: 1, star: 1, version: "1.2.0"))), "Felix: makes the room", "Felix: is in room 3 with Felix!");
        const string ready = "C0 = 0 AND C3 = '1.3.0' AND C4 = 0";
        foreach (var (filter, owner, number) in new[]
        {
            ($" C6 BETWEEN 1 AND 2  AND {ready} AND C8 = 'false' ;C5 BETWEEN 2 AND 3 AND {ready} AND C8 = 'false'", "Luna", 2),
            ($" C6 BETWEEN 1 AND 2  AND {ready} AND C7 < 2 AND C8 = 'false' ;C5 = 4 AND {ready} AND C7 < 2  AND C8 = 'false'", "Luna", 2),
            ($"C5 BETWEEN 2 AND 3 AND {ready} AND C8 = 'false'", "Mimi", 1),
            ($"C5 = 4 AND {ready} AND C7 < 2 AND C8 = 'false'", "Luna", 2),
            ($" C6 = 1 AND {ready} AND C8 = 'true';C5 BETWEEN 2 AND 4 AND {ready} AND C8 = 'true'", "Felix", 3),
        })
        {
            await Step(() => tom.Client.JoinRandomRoom(new(6, filter + any)), $"{owner}: Tom comes", $"Tom: is in room {number} with {owner}! Tom");
            await Step(() => tom.Client.LeaveRoom(), $"{owner}: Tom goes", "Tom: is out");
        }
        await Step(() => all.ForEach(cat => cat.Client.LeaveRoom()), "Mimi: is out", "Luna: is out", "Felix: is out");
        await Kill();

        await Step(() => mimi.Client.JoinRandomOrCreateRoom(new(3, none, ExpectedUsers: [luna.Id]), Options(Room(level: 2), players: 3)), "Mimi: makes the room", "Mimi: is in room 4 with Mimi!");
        string room = mimi.Room.Name;
        await Step(() => tom.Client.JoinRandomRoom(new(3, "C5 = 2")), "Mimi: Tom comes", "Tom: is in room 4 with Mimi! Tom");
        await Step(() => felix.Client.JoinRoom(room), "Felix: can't join, GameFull");
        await Step(() => felix.Client.RejoinRoom(room), "Felix: can't join, JoinFailedWithRejoinerNotFound");
        await Step(() => felix.Client.JoinRoom("nowhere"), "Felix: can't join, GameDoesNotExist");
        await Step(() => luna.Client.JoinRoom(room), "Mimi: Luna comes", "Tom: Luna comes", "Luna: is in room 4 with Mimi! Tom Luna");
        await Step(() => tom.Room.SetProperties(new() { { "map", 3 } }), "Mimi: room map=3", "Tom: room map=3", "Luna: room map=3");

        await luna.Connection.DisposeAsync();
        await Step(() => { }, "Mimi: Luna drops out", "Tom: Luna drops out");
        await Kill();
        luna = await cats.Again(luna, servers.From(1));
        await Step(() => luna.Connect(), "Luna: ready");
        await Step(() => luna.Client.JoinRoom(room), "Luna: can't join, JoinFailedFoundInactiveJoiner");
        await Step(() => luna.Client.RejoinRoom(room), "Mimi: Luna comes", "Tom: Luna comes", "Luna: is in room 4 with Mimi! Tom Luna");
        Assert.Equal((3, 7), (luna.Room.Properties.Int("map"), luna.Room.Properties.Int("seed")));

        await Step(() => mimi.Client.LeaveRoom(), "Mimi: is out", "Tom: Mimi goes", "Luna: Mimi goes", "Tom: Tom is master", "Luna: Tom is master");
        await Step(() => tom.Client.Disconnect(), "Tom: disconnected, DisconnectByClientLogic", "Luna: Tom drops out", "Luna: Luna is master");
        await Step(() => tom.Client.ReconnectAndRejoin(), "Luna: Tom comes", "Tom: is in room 4 with Tom Luna!");

        async Task Step(Action act, params string[] expected)
        {
            int before = cats.Log.Count;
            act();
            await cats.Until(() => cats.Log.Count >= before + expected.Length);
            Assert.Equal(expected.Order(), cats.Log.Skip(before).Order());
        }

        async Task Kill()
        {
            if (!isKilled) return;
            servers.All[0].Dispose();
            if (servers.All.Length == 1) await servers.All[0].Start();
        }
    }
}
