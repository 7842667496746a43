using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;
using Velmora.Sim;

namespace Velmora.Client.Tests.Lobby;

/// <summary>The lobby at a server, from room to room.</summary>
[Trait("Needs", "server")]
public sealed class RoomRoadTests
{
    const int PlayedBefore = 10;

    static UserManager Own => UserManager.Instance;
    static MenuManager Lobby => MenuManager.Instance!;

    /// <summary>Home, for somebody who may meet others.</summary>
    static async Task Open(Device device)
    {
        Own.isCompletedNoviceGuidance = true;
        await TapDataStorage.Instance.SetBattleData(PlayedBefore, Own.matchData = new() { ["totalField"] = PlayedBefore, ["level"] = 1 });
        Own.totalField = PlayedBefore;
        device.Show(new MainMenu());
    }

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
