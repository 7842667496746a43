using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Tests.Core;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Lobby;

/// <summary>Brings a player to the point where a lobby test begins.</summary>
static class LobbySteps
{
    /// <summary>
    /// The number of matches that an experienced player has played. Their searches wait longest for other players
    /// before bots join.
    /// </summary>
    public const int ManyMatches = 1_000_000;

    const int MaxRank = 26;

    public static UserManager Player => UserManager.Instance;
    public static MenuManager Menu => MenuManager.Instance!;
    public static GameLobby CurrentLobby => GameLobby.Instance;
    public static string? CurrentRoom => CurrentLobby.Navigator.Room?.Name;

    /// <summary>Opens the home screen for a player who can be matched with other players.</summary>
    public static async Task OpenHome(TestDevice device, int level = MatchLevel.MaxLevel, int matchCount = ManyMatches)
    {
        Player.isCompletedNoviceGuidance = true;
        await device.GivePlayer((PlayerRank rank) => rank.level = MaxRank);
        await device.GivePlayer(MatchStatistics.Class, CreateMatchStatistics(level, matchCount));
        device.Show(new MainMenu());
        ConnectionBanner.ShowIn(device.Screen.App);
    }

    public static Fields CreateMatchStatistics(int level, int matchCount) =>
        new() { ["matchData"] = new Dictionary<string, int> { ["totalField"] = matchCount, ["level"] = level } };

    /// <summary>Signs in a friend and invites them to the player's team room, which they enter.</summary>
    public static async Task<TestFriend> InviteFriend(TestDevice device, int matchCount = ManyMatches)
    {
        var friend = await TestFriend.SignInFriend(device, matchCount);
        var teamRoom = CurrentLobby.Navigator.Room!;
        var error = await Assert.ThrowsAsync<CloudException>(() => friend.Enter(JoinMethod.Join, teamRoom.Name));
        Assert.Equal((int)JoinFailure.GameClosed, error.Code);
        teamRoom.SetProperties(new() { { RoomProperties.InvitedPlayers, [friend.Id] } });
        await device.Until(() => friend.CanEnter(teamRoom.Name));
        return friend;
    }

    /// <summary>Opens the player's team room, from where a search can begin, and returns its name.</summary>
    public static async Task<string> OpenTeamRoom(TestDevice device, int matchCount = ManyMatches)
    {
        await OpenHome(device, matchCount: matchCount);
        Menu.PlayGame((int)MatchModeType.Matching);
        Menu.PlayGame((int)MatchModeType.Matching);                               // the second tap opens no second room
        await device.Until(static () => Menu.Team.CanStart && Menu.Team.Seats[0] != null);
        return CurrentRoom!;
    }

    /// <summary>Starts to enter the open room of another player, and returns that player.</summary>
    public static async Task<TestFriend> JoinOtherPlayer(TestDevice device)
    {
        await OpenHome(device);
        var host = await TestFriend.SignInFriend(device);
        await host.OpenRoom("open");
        Menu.PlayGame((int)MatchModeType.CreateRoom);
        await device.Until(static () => Menu.IsInLobby);
        Menu.OnQuicklyJoinRoomClick();
        return host;
    }

    /// <summary>Starts a search with a friend.</summary>
    /// <returns>the team room, the search room, and the friend</returns>
    public static async Task<(string TeamRoom, string SearchRoom, TestFriend Friend)> Search(TestDevice device)
    {
        string teamRoom = await OpenTeamRoom(device);
        var friend = await InviteFriend(device);
        await device.Until(() => Menu.Team.Seats.Any(seat => seat?.UserId == friend.Id));
        Menu.Team.OnStartMatching();
        Menu.Team.OnStartMatching();
        await device.Until(static () => Menu.isMatching);
        string searchRoom = await FindSearchRoom(device, Player.ObjectId);
        Assert.Equal(searchRoom, await FindSearchRoom(device, friend.Id));
        return (teamRoom, searchRoom, friend);
    }

    /// <summary>Waits until the player has a seat in a search room, and returns the name of that room.</summary>
    public static async Task<string> FindSearchRoom(TestDevice device, string accountId)
    {
        var search = device.Server.FindSearchRoom(accountId);
        await device.Until(() => search.IsCompleted);
        return await search;
    }

    public static void OpenLogin(App app) => app.Scenes.Load(new LoginScene());

    public static void OpenReplay(App app) => OpenReplay(app, isFinished: false);

    /// <summary>Opens a replay that shows the result of its match.</summary>
    public static void OpenFinishedReplay(App app) => OpenReplay(app, isFinished: true);

    static void OpenReplay(App app, bool isFinished)
    {
        var relay = new Relay(new MatchRules());
        for (int tick = 0; tick < 900; tick++) relay.CloseTick();
        var match = GameData.Content.NewMatch(GameData.Content.NewConfig());
        var replay = new ReplaySession(match, relay.Log);
        if (isFinished) replay.Verified.Global.Status = GamePlayStatus.Finished;
        app.Scenes.Load(new GameScene(replay));
    }
}
