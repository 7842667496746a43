using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;
using Velmora.Sim;

namespace Velmora.Client.Tests.Lobby;

/// <summary>The lobby at a server: through rooms, into a match, and what is left of it later.</summary>
[Trait("Needs", "server")]
public sealed class RoomRoadTests
{
    const int PlayedBefore = 10;

    static TapDataStorage Store => TapDataStorage.Instance;
    static UserManager Own => UserManager.Instance;
    static MenuManager Lobby => MenuManager.Instance!;

    /// <summary>Home, for somebody who may meet others.</summary>
    static async Task Open(Device device)
    {
        Own.isCompletedNoviceGuidance = true;
        await Store.SetBattleData(PlayedBefore, Own.matchData = new() { ["totalField"] = PlayedBefore, ["level"] = 1 });
        Own.totalField = PlayedBefore;
        device.Show(new MainMenu());
    }

    [Fact]
    public void A_ranked_match_whose_end_the_player_never_saw_counts_once() => Device.Play(async device =>
    {
        string match = (await Store.AddCompetitionInfo())!;
        await Store.SaveUserData(recordId: await Store.AddCompetitionRecord(Own.UserName, match, 0, "Qualifying", 0));
        await Store.UpdateCompetitionInfo(match, "3/1", TapDataStorage.PlayerInfo.Join([new() { userName = Own.UserName }]), "", winTeam: 1, 700);
        var settled = new List<bool>();
        var ranks = MenuManager.SettleRank;
        MenuManager.SettleRank = isWon =>
        {
            settled.Add(isWon);
            return Task.CompletedTask;
        };
        await Open(device);
        await device.Until(() => settled.Count > 0);
        for (int restart = 0; restart < 2; restart++)
        {
            await Store.Settled();
            (device.Screen, Own.matchData) = (new(), []);
            Assert.True(await device.Enter());
            device.Show(new MainMenu());
            await device.Until(() => Lobby.matchLevel == 1 && Own.matchData.ContainsKey("fail"));        // 2 until the menu has settled all
        }
        MenuManager.SettleRank = ranks;
        Assert.Equal([false], settled);
        Assert.Equal((1, ""), (Own.matchData["fail"], (await Store.GetUserData())!.Text("recordId")));
    });

    [Fact]
    public void Who_leaves_a_search_for_a_fuller_room_goes_on_searching() => Device.Play(async device =>
    {
        await Open(device);
        Lobby.PlayGame((int)MatchModeType.Matching);
        await device.Until(() => Lobby.Team.CanStart);
        string home = MenuManager.Room!.Name;
        Lobby.Team.OnStartMatching();
        await device.Until(() => Lobby.isMatching && MenuManager.Room != null && MenuManager.Room.Name != home);
        string first = MenuManager.Room!.Name;
        Lobby.connectType = ConnectType.ChangeRoom;
        UIMain.Client!.LeaveRoom();
        await device.Until(() => MenuManager.Room != null && MenuManager.Room.Name != first);
        Assert.True(Lobby.isMatching);
        Assert.Equal(home, Lobby.Team.roomName);
    });
}
