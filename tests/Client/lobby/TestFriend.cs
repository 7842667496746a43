using Velmora.Client.Tests.Core;
using Velmora.Sim;
using Velmora.Engine;
using static Velmora.Client.Tests.Lobby.LobbySteps;

namespace Velmora.Client.Tests.Lobby;

/// <summary>Somebody else, without a lobby of his own.</summary>
sealed class TestFriend(Connection connection, User user)
{
    static readonly TimeSpan pause = TimeSpan.FromSeconds(1);

    /// <summary>His game says one thing after the other.</summary>
    readonly SemaphoreSlim turn = new(1);
    int run = 1, asked;
    string? here;

    public string Id => user.Id;

    public static async Task<TestFriend> SignInFriend(TestDevice device, int played = Countless)
    {
        var (connection, user) = await device.Server.Enter();
        await connection.Request(new ComeIn());
        await device.Server.Give(user.Id, "BattleData", Experience(MatchLevel.MaxLevel, played));
        return new(connection, user);
    }

    /// <summary>His region is another one: that parts nobody.</summary>
    RoomClientIdentity Guest => new("sa", GameData.Content.Fingerprint, connection.Id, run);

    public async Task<RoomState> Enter(JoinMethod how, string? name, RoomOptions? options = null, MatchSearch? match = null)
    {
        await turn.WaitAsync();
        try
        {
            var room = await connection.Request(new SeekRoom(Guest, ++asked, how, name, null, options, match));
            here = room.Name;
            _ = Task.Run(() => Stay(room.Name));
            return room;
        }
        finally { turn.Release(); }
    }

    /// <summary>A custom room, which all see in the list.</summary>
    /// <param name="key">by which others come in; "0": all may</param>
    public Task<RoomState> OpenRoom(string name, string key = "0") => Enter(JoinMethod.Create, name, new(10)
    {
        Properties = new()
        {
            { RoomProperties.Mode, MatchModeType.CreateRoom }, { RoomProperties.Channel, 0 }, { RoomProperties.AccessCode, key },
            { RoomProperties.Version, MenuManager.matchVersion },
            { RoomProperties.HasStarted, false }, { RoomProperties.HasBots, true }
        },
        LobbyProperties = RoomProperties.ListedProperties
    });

    /// <summary>Every game asks now and then what is new in its room: whose doesn't has gone, however slow the machine is.</summary>
    async Task Stay(string room)
    {
        while (true)
        {
            await Task.Delay(pause);                // clock: as his game does
            await turn.WaitAsync();
            try
            {
                if (here != room) return;
                await Look(room);
            }
            catch (CloudException refusal) when (refusal.IsTransient) { }
            catch (Exception end) when (end is CloudException or OperationCanceledException) { return; }
            finally { turn.Release(); }
        }
    }

    public async Task<bool> CanEnter(string room)
    {
        try { return await Enter(JoinMethod.Join, room) != null; }
        catch (CloudException early) when (early.Code == (int)JoinFailure.GameClosed) { return false; }
    }

    public Task Write(string room, Properties changes, bool ofHimself = false) =>
        connection.Request(new UpdateRoom(Guest, room, [new(++asked, changes, IsAboutPlayer: ofHimself)]));

    public Task Block(string player) => connection.Request(new BlockPlayer(player, IsBlocked: true));

    public Task<RoomState> Search(string home = "") => Enter(JoinMethod.Match, null, match: new((int)MatchModeType.Matching, home));

    /// <summary>He comes to the match that was found in this room, and says no to it.</summary>
    /// <returns>does his part of it, now and then</returns>
    public async Task<Action> Decline(string room)
    {
        var (link, closed) = (await NetworkLink.Enter(connection, new(Guest, room), new MatchRules()), new TickInput());
        link.SendCommand(link.Ticket.Slot, tick: 0, new SurrenderCommand { IsRefuse = true });
        return () =>
        {
            link.Update(.01f);
            while (link.Receive(closed)) { }
            link.Flush();
        };
    }

    public async Task Leave(string room, bool comesBack = false, bool goesHome = false)
    {
        await turn.WaitAsync();
        await connection.Request(new LeaveRoom(Guest, room, comesBack, goesHome));
        (run, here) = (run + 1, null);
        turn.Release();
    }

    async Task<RoomState> Look(string room) => (await connection.Request(new HearRooms(Guest, room))).Room!;

    public async Task<bool> HasReceived(string room, Func<Properties, bool> what) => what((await Look(room)).Properties);

    /// <summary>Returns what was said there since this player came.</summary>
    public async Task<string[]> GetChanges(string room) => [.. (await Look(room)).RecentMessages.Select(static word => word.Text)];

    /// <summary>Who has a place in his room: the answer to an old question is what holds now.</summary>
    public async Task<string[]> GetPlayers(string room) =>
        [.. (await connection.Request(new SeekRoom(Guest, 0, JoinMethod.Join, room))).Players.Select(static player => player.UserId)];
}
