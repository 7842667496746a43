using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;
using Velmora.Sim;
using Velmora.Engine;
using static Velmora.Client.Tests.Lobby.LobbySteps;

namespace Velmora.Client.Tests.Lobby;

/// <summary>Another player, who sends requests directly and has no client.</summary>
sealed class TestFriend(Connection connection, User user)
{
    static readonly TimeSpan pollInterval = TimeSpan.FromSeconds(1);

    /// <summary>Held during each request, because a client sends one request after the other.</summary>
    readonly SemaphoreSlim requestLock = new(1);
    int connectionNumber = 1, requestCount;
    string? currentRoom;

    public string Id => user.Id;

    public static async Task<TestFriend> SignInFriend(TestDevice device, int matchCount = ManyMatches)
    {
        var (connection, user) = await device.Server.Enter();
        await connection.Request(new LoadPlayer());
        await device.Server.ChangeRow(user.Id, "BattleData", CreateMatchStatistics(MatchLevel.MaxLevel, matchCount));
        return new(connection, user);
    }

    /// <summary>The region differs from the player's, because players of all regions can meet.</summary>
    RoomClientIdentity Sender => new("sa", GameData.Content.Fingerprint, connection.Id, connectionNumber);

    public async Task<RoomState> Enter(JoinMethod method, string? name, RoomOptions? options = null)
    {
        await requestLock.WaitAsync();
        try
        {
            var room = await connection.Request(new JoinRoom(Sender, ++requestCount, method, name, null, options));
            currentRoom = room.Name;
            _ = Task.Run(() => KeepPolling(room.Name));
            return room;
        }
        finally { requestLock.Release(); }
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
            await Task.Delay(pollInterval);                // real time: the interval of a real client
            await requestLock.WaitAsync();
            try
            {
                if (currentRoom != room) return;
                await GetState(room);
            }
            catch (CloudException exception) when (exception.IsTransient) { }
            catch (Exception exception) when (exception is CloudException or OperationCanceledException) { return; }
            finally { requestLock.Release(); }
        }
    }

    public async Task<bool> CanEnter(string room)
    {
        try { return await Enter(JoinMethod.Join, room) != null; }
        catch (CloudException exception) when (exception.Code == (int)JoinFailure.GameClosed) { return false; }
    }

    public Task Update(string room, Properties changes, bool isAboutPlayer = false) =>
        connection.Request(new UpdateRoom(Sender, room, [new(++requestCount, changes, IsAboutPlayer: isAboutPlayer)]));

    public Task Block(string player) => connection.Request(new BlockPlayer(player, IsBlocked: true));

    /// <summary>Opens a new team room, and starts to search for a match.</summary>
    /// <returns>the name of the team room</returns>
    public async Task<string> Search(MatchModeType mode = MatchModeType.Matching)
    {
        string roomName = RoomProperties.CreatePrivateName();
        await Enter(JoinMethod.Create, roomName, TeamRoom.CreateOptions(mode));
        await Update(roomName, new() { { RoomProperties.IsSearching, true } });
        return roomName;
    }

    /// <summary>Ends the search of this room for all of its members.</summary>
    public async Task Cancel(string room)
    {
        long number = (await GetState(room)).Properties.Get(RoomProperties.SearchNumber);
        await Update(room, new() { { RoomProperties.IsSearching, false }, { RoomProperties.SearchNumber, number } });
    }

    /// <summary>Enters a match, and declines to play it.</summary>
    /// <returns>an action that the test must call regularly, to keep the connection to the match alive</returns>
    public async Task<Action> Decline(string match)
    {
        var link = await NetworkLink.Enter(connection, new(Sender, match), new MatchRules());
        var tickInput = new TickInput();
        link.SendCommand(link.Ticket.Slot, tick: 0, new SurrenderCommand { IsRefuse = true });
        return () =>
        {
            link.Update(.01f);
            while (link.Receive(tickInput)) { }
            link.Flush();
        };
    }

    public async Task Leave(string room, bool willReturn = false)
    {
        await requestLock.WaitAsync();
        await connection.Request(new LeaveRoom(Sender, room, willReturn));
        connectionNumber++;
        currentRoom = null;
        requestLock.Release();
    }

    public async Task<RoomState> GetState(string room) => (await connection.Request(new PollRooms(Sender, room))).Room!;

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
        var state = await connection.Request(new JoinRoom(Sender, 0, JoinMethod.Join, room));
        return [.. state.Players.Select(static player => player.UserId)];
    }
}
