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
    /// The number of matches that an experienced player has played. Their searches wait longest for other players before bots join.
    /// </summary>
    public const int Countless = 1_000_000;

    const int HighestRank = 26;

    public static UserManager Own => UserManager.Instance;
    public static MenuManager Menu => MenuManager.Instance!;
    public static GameLobby Game => GameLobby.Instance;
    public static string? Here => Game.Guide.Room?.Name;

    /// <summary>Opens the home screen for a player who may meet others.</summary>
    public static async Task Open(Device device, int level = MatchLevel.Highest, int played = Countless)
    {
        Own.isCompletedNoviceGuidance = true;
        await device.Have((PlayerRank rank) => rank.level = HighestRank);
        await device.Have(Battles.Class, Experience(level, played));
        device.Show(new MainMenu());
        LineBand.ShowIn(device.Screen.App);
    }

    public static Fields Experience(int level, int played) =>
        new() { ["matchData"] = new Dictionary<string, int> { ["totalField"] = played, ["level"] = level } };

    /// <summary>Signs in a friend and invites them to the player's team room, which they enter.</summary>
    public static async Task<Mate> Call(Device device, int played = Countless)
    {
        var friend = await Mate.Come(device, played);
        var home = Game.Guide.Room!;
        Assert.Equal((int)JoinFailure.GameClosed, (await Assert.ThrowsAsync<CloudException>(() => friend.Enter(Seeking.Join, home.Name))).Code);
        home.SetProperties(new() { { InRoom.Invited, [friend.Id] } });
        await device.Until(() => friend.IsLetInto(home.Name));
        return friend;
    }

    /// <summary>Opens the player's team room, from where a search can begin, and returns its name.</summary>
    public static async Task<string> Gather(Device device, int played = Countless)
    {
        await Open(device, played: played);
        Menu.PlayGame((int)MatchModeType.Matching);
        Menu.PlayGame((int)MatchModeType.Matching);                                     // the second tap opens no second room
        await device.Until(static () => Menu.Team.CanStart && Menu.Team.Seats[0] != null);
        return Here!;
    }

    /// <summary>Starts to enter the open room of another player, and returns that player.</summary>
    public static async Task<Mate> JoinSomebody(Device device)
    {
        await Open(device);
        var host = await Mate.Come(device);
        await host.OpenRoom("open");
        Menu.PlayGame((int)MatchModeType.CreateRoom);
        await device.Until(static () => Menu.IsInLobby);
        Menu.OnQuicklyJoinRoomClick();
        return host;
    }

    /// <summary>Starts a search with a friend, who has found its room like any other player.</summary>
    public static async Task<(string Home, string Search, Mate Friend)> Search(Device device)
    {
        string home = await Gather(device);
        var friend = await Call(device);
        await device.Until(() => Menu.Team.Seats.Any(seat => seat?.UserId == friend.Id));
        Menu.Team.OnStartMatching();
        Menu.Team.OnStartMatching();
        await device.Until(() => Menu.isMatching && Here != null && Here != home);
        Assert.Equal(Here, (await friend.Search(home)).Name);
        await device.Until(static () => Game.Guide.Room?.PlayerCount == 2);
        return (home, Here!, friend);
    }

    public static void ChooseLanguage(App app) => app.Scenes.Load(new LoginScene());

    public static void SeeAgain(App app)
    {
        var old = new Relay(new MatchRules());
        for (int tick = 0; tick < 900; tick++) old.Close();
        app.Scenes.Load(new GameScene(new ReplaySession(GameData.Content.NewMatch(GameData.Content.NewConfig()), old.Log)));
    }
}
