using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;
using Velmora.Sim;
using Velmora.Engine;
using static Velmora.Client.Tests.Lobby.LobbySteps;

namespace Velmora.Client.Tests.Lobby;

/// <summary>Another player, who sends requests directly and has no client.</summary>
sealed class TestFriend(Connection connection, User user)
{
    static readonly TimeSpan pause = TimeSpan.FromSeconds(1);

    /// <summary>Held during each request, because a client sends one request after the other.</summary>
    readonly SemaphoreSlim turn = new(1);
    int connectionNumber = 1, requestCount;
    string? currentRoom;

    public string Id => user.Id;

    public static async Task<TestFriend> SignInFriend(TestDevice device, int played = Countless)
    {
        var (connection, user) = await device.Server.Enter();
        await connection.Request(new LoadPlayer());
        await device.Server.ChangeRow(user.Id, "BattleData", Experience(MatchLevel.MaxLevel, played));
        return new(connection, user);
    }

    /// <summary>The region differs from the player's, because players of all regions can meet.</summary>
    RoomClientIdentity Guest => new("sa", GameData.Content.Fingerprint, connection.Id, connectionNumber);

    public async Task<RoomState> Enter(JoinMethod method, string? name, RoomOptions? options = null)
    {
        await turn.WaitAsync();
        try
        {
            var room = await connection.Request(new JoinRoom(Guest, ++requestCount, method, name, null, options));
            currentRoom = room.Name;
            _ = Task.Run(() => KeepPolling(room.Name));
            return room;
        }
        finally { turn.Release(); }
    }

    /// <summary>Creates a custom room that appears in the list.</summary>
    /// <param name="key">six digits, or "0" for a public room</param>
    public Task<RoomState> OpenRoom(string name, string key = "0") => Enter(JoinMethod.Create, name, new(10)
    {
        Properties = new()
        {
            { RoomProperties.Mode, MatchModeType.CreateRoom }, { RoomProperties.Channel, 0 },
            { RoomProperties.AccessCode, key }, { RoomProperties.Version, MenuManager.matchVersion },
            { RoomProperties.HasStarted, false }, { RoomProperties.HasBots, true }
        },
        LobbyProperties = RoomProperties.ListedProperties
    });

    /// <summary>
    /// Polls the room regularly, as every client does. The server removes players who stop, however slow the machine
    /// is.
    /// </summary>
    async Task KeepPolling(string room)
    {
        while (true)
        {
            await Task.Delay(pause);                // clock: the interval of a real client
            await turn.WaitAsync();
            try
            {
                if (currentRoom != room) return;
                await GetState(room);
            }
            catch (CloudException exception) when (exception.IsTransient) { }
            catch (Exception exception) when (exception is CloudException or OperationCanceledException) { return; }
            finally { turn.Release(); }
        }
    }

    public async Task<bool> CanEnter(string room)
    {
        try { return await Enter(JoinMethod.Join, room) != null; }
        catch (CloudException exception) when (exception.Code == (int)JoinFailure.GameClosed) { return false; }
    }

    public Task Write(string room, Properties changes, bool isAboutPlayer = false) =>
        connection.Request(new UpdateRoom(Guest, room, [new(++requestCount, changes, IsAboutPlayer: isAboutPlayer)]));

    public Task Block(string player) => connection.Request(new BlockPlayer(player, IsBlocked: true));

    /// <summary>Opens a room of their own, and searches for a match from there.</summary>
    /// <returns>the room</returns>
    public async Task<string> Search(MatchModeType mode = MatchModeType.Matching)
    {
        string home = RoomProperties.NewName();
        await Enter(JoinMethod.Create, home, TeamRoom.Options(mode));
        await Write(home, new() { { RoomProperties.IsSearching, true } });
        return home;
    }

    /// <summary>Ends the search of this room for all of its members.</summary>
    public async Task Cancel(string room)
    {
        long number = (await GetState(room)).Properties.Get(RoomProperties.SearchNumber);
        await Write(room, new() { { RoomProperties.IsSearching, false }, { RoomProperties.SearchNumber, number } });
    }

    /// <summary>Enters a match, and declines to play it.</summary>
    /// <returns>an action that the test must call regularly, to keep the connection to the match alive</returns>
    public async Task<Action> Decline(string match)
    {
        var link = await NetworkLink.Enter(connection, new(Guest, match), new MatchRules());
        var closed = new TickInput();
        link.SendCommand(link.Ticket.Slot, tick: 0, new SurrenderCommand { IsRefuse = true });
        return () =>
        {
            link.Update(.01f);
            while (link.Receive(closed)) { }
            link.Flush();
        };
    }

    public async Task Leave(string room, bool comesBack = false)
    {
        await turn.WaitAsync();
        await connection.Request(new LeaveRoom(Guest, room, comesBack));
        connectionNumber++;
        currentRoom = null;
        turn.Release();
    }

    public async Task<RoomState> GetState(string room) => (await connection.Request(new PollRooms(Guest, room))).Room!;

    public async Task<bool> HasReceived(string room, Func<Properties, bool> condition) =>
        condition((await GetState(room)).Properties);

    /// <summary>Returns the room's chat messages since this player entered.</summary>
    public async Task<string[]> GetMessages(string room) =>
        [.. (await GetState(room)).RecentMessages.Select(static message => message.Text)];

    /// <summary>
    /// Returns the players in the friend's current room. A request with an old number changes nothing and returns the
    /// room's current state.
    /// </summary>
    public async Task<string[]> GetPlayers(string room)
    {
        var state = await connection.Request(new JoinRoom(Guest, 0, JoinMethod.Join, room));
        return [.. state.Players.Select(static player => player.UserId)];
    }
}
