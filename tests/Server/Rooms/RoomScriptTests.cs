/*
 * Plays a fixed script of room actions, once undisturbed and once with Kill taking down a server
 * at two points. Each Step runs an action and compares the log lines it causes with the expected
 * ones. The steps build on each other: who is in which room, who is away and who is master all
 * carry over, so inserting or moving one changes what later steps must expect.
 */
namespace Velmora.Server.Tests;

/// <summary>
/// Four players act step by step, and each client must report the right events, even when servers are killed between
/// the steps.
/// </summary>
public sealed class RoomScriptTests
{
    /// <summary>
    /// Only C5 is listed for the lobby. The seed is there to be checked after Luna's return.
    /// </summary>
    static RoomOptions Options(int level, int players = 6) => new(players)
    {
        Properties = new() { { "C5", level }, { "seed", 7 } }, LobbyProperties = ["C5"], PlayerTtl = 600_000
    };

    static RoomSearch CreateSearch(int level, int players = 6) => new(players, new() { { "C5", level } });

    [Theory, InlineData(false), InlineData(true)]
    public async Task Room_events_reach_all_members_even_across_server_failures(bool isKilled)
    {
        await using var servers = await ServerProcesses.Start();
        await using var clients = new TestRoomClients();
        string[] names = ["Mimi", "Tom", "Luna", "Flora"];
        var players = new List<TestRoomClient>();
        foreach (var name in names) players.Add(await clients.Enter(name, servers.GetAddressesFor(players.Count)));
        TestRoomClient mimi = players[0], tom = players[1], luna = players[2], flora = players[3];

        await Step(() => players.ForEach(client => client.Connect()), "Mimi: ready", "Tom: ready", "Luna: ready",
            "Flora: ready");

        await Step(() => mimi.Client.JoinRandomOrCreateRoom(CreateSearch(2), Options(2)), "Mimi: creates the room",
            "Mimi: is in room 1 with Mimi!");
        await Step(() => luna.Client.JoinRandomOrCreateRoom(CreateSearch(4), Options(4)), "Luna: creates the room",
            "Luna: is in room 2 with Luna!");
        // Level 4 alone would fit Luna's room, but the size differs, so Flora gets a room of her
        // own.
        await Step(() => flora.Client.JoinRandomOrCreateRoom(CreateSearch(4, players: 3), Options(4, players: 3)),
            "Flora: creates the room", "Flora: is in room 3 with Flora!");
        (RoomSearch, string, int)[] searches =
        [
            (CreateSearch(4), "Luna", 2), (CreateSearch(2, players: 0), "Mimi", 1),
            (CreateSearch(4, players: 3), "Flora", 3)
        ];
        // Level and size both decide, and a size of 0 also finds Mimi's room for six. Tom leaves
        // after each search, so the next one starts with him outside.
        foreach (var (search, owner, number) in searches)
        {
            await Step(() => tom.Client.JoinRandomOrCreateRoom(search, Options(4)), $"{owner}: Tom joins",
                $"Tom: is in room {number} with {owner}! Tom");
            await Step(() => tom.Client.LeaveRoom(), $"{owner}: Tom leaves", "Tom: has left");
        }
        await Step(() => players.ForEach(client => client.Client.LeaveRoom()), "Mimi: has left", "Luna: has left",
            "Flora: has left");
        await Kill();

        await Step(() => mimi.Client.JoinRandomOrCreateRoom(CreateSearch(2, players: 3), Options(2, players: 3)),
            "Mimi: creates the room", "Mimi: is in room 4 with Mimi!");
        string room = mimi.Room.Name;
        await Step(() => tom.Client.JoinRandomOrCreateRoom(CreateSearch(2, players: 3), Options(2, players: 3)),
            "Mimi: Tom joins", "Tom: is in room 4 with Mimi! Tom");
        await Step(() => luna.Client.JoinRoom(room), "Mimi: Luna joins", "Tom: Luna joins",
            "Luna: is in room 4 with Mimi! Tom Luna");
        // Mimi, Tom and Luna fill the three seats. Flora has never been a member, so rejoining
        // fails as well, with a different error.
        await Step(() => flora.Client.JoinRoom(room), "Flora: can't join, GameFull");
        await Step(() => flora.Client.RejoinRoom(room), "Flora: can't join, JoinFailedWithRejoinerNotFound");
        await Step(() => flora.Client.JoinRoom("nowhere"), "Flora: can't join, GameDoesNotExist");
        await Step(() => mimi.Room.SetProperties(new() { { "map", 3 } }), "Mimi: room map=3", "Tom: room map=3",
            "Luna: room map=3");

        // Luna goes without LeaveRoom, so the others see her as away and her seat stays taken. The
        // empty step that follows only collects the lines this causes.
        await luna.Connection.DisposeAsync();
        await Step(() => { }, "Mimi: Luna is away", "Tom: Luna is away");
        await Kill();
        // Restart returns another client object, so the variable must be replaced; the players
        // list still holds the old one.
        luna = await clients.Restart(luna, servers.GetAddressesFor(1));
        await Step(() => luna.Connect(), "Luna: ready");
        // Her old seat still exists, so a plain join is refused and only RejoinRoom takes it up
        // again.
        await Step(() => luna.Client.JoinRoom(room), "Luna: can't join, JoinFailedFoundInactiveJoiner");
        await Step(() => luna.Client.RejoinRoom(room), "Mimi: Luna joins", "Tom: Luna joins",
            "Luna: is in room 4 with Mimi! Tom Luna");
        // The map was set during play and the seed at creation; both must outlast the absence and
        // the kill.
        Assert.Equal((3, 7), (luna.Room.Properties.GetInt("map"), luna.Room.Properties.GetInt("seed")));

        await Step(() => mimi.Client.LeaveRoom(), "Mimi: has left", "Tom: Mimi leaves", "Luna: Mimi leaves",
            "Tom: Tom is master", "Luna: Tom is master");
        await Step(() => tom.Client.Disconnect(), "Tom: disconnected, DisconnectByClientLogic", "Luna: Tom is away",
            "Luna: Luna is master");
        await Step(() => tom.Connect(), "Tom: ready");
        // Tom has kept his place ahead of Luna, so he becomes master again on his return.
        await Step(() => tom.Client.RejoinRoom(room), "Luna: Tom joins", "Luna: Tom is master",
            "Tom: is in room 4 with Tom! Luna");

        async Task Step(Action action, params string[] expectedLines)
        {
            int lastLineCount = clients.Log.Count;
            action();
            // Waits for enough lines, then compares them sorted, because the order among clients
            // is not fixed. A surplus line that is already there fails the step too.
            await clients.Until(() => clients.Log.Count >= lastLineCount + expectedLines.Length);
            Assert.Equal(expectedLines.Order(), clients.Log.Skip(lastLineCount).Order());
        }

        async Task Kill()
        {
            if (!isKilled) return;
            // With several servers the first stays down and the others must carry on; a single one
            // has to be started again, or the next step would have no server.
            servers.All[0].Dispose();
            if (servers.All.Length == 1) await servers.All[0].Start();
        }
    }
}
