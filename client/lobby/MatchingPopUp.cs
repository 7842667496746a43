using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>The state and the actions of the pop-up that is shown during a search.</summary>
public sealed class MatchingPopUp(GameLobby lobby)
{
    /// <summary>
    /// Seconds before the players of a team room can cancel a search, so that all of them see that it has begun.
    /// </summary>
    const float CancelAfter = 5;

    LobbyState.Search? Search => lobby.State as LobbyState.Search;

    /// <summary>Whether a search is running, or the match that it has found is loading.</summary>
    public bool IsShown =>
        lobby.Search != null
            && (Search is { } search ? MatchMode.Of(search.Mode).Seats > 1 : Match.MatchSimulation.Session == null);

    public string Content => Search == null ? MenuManager.Localization("游戏加载中") : lobby.Search!.Text;

    /// <summary>Whether the cancel button is shown, also while the client is offline.</summary>
    public bool HasCancel => Search != null;
    public bool CanCancel =>
        Search is { } search
            && (!search.HasTeamRoom || lobby.Search!.WaitingSeconds > CancelAfter || lobby.Navigator.IsOffline);

    /// <summary>Whether to show the button that leads from the team room to the home screen during a search.</summary>
    public bool HasLobbyReturn => Search is { HasTeamRoom: true } && lobby.Team.IsShown;
    /// <summary>Whether to show the button that leads from the home screen back to the team room.</summary>
    public bool HasRoomReturn => Search is { HasTeamRoom: true } && !lobby.Team.IsShown;

    public void Cancel()
    {
        if (!CanCancel) return;
        GUISoundManager.Instance?.PlayCancelMatchingSound();
        if (lobby.Navigator.Room is { } room)
            lobby.Search!.Report(room, "取消匹配", room.Properties.Get(RoomProperties.FoundPlayers));
        lobby.GoBack();
    }

    public void ShowHomeScreen()
    {
        GUISoundManager.Instance?.PlayBackReturnSound();
        lobby.Team.IsShown = false;
        // The player wants to see the home screen, not the previous page.
        if (MenuManager.Instance is { } menu) Panel.CloseAll(menu.Scene);
    }

    public void ShowTeamRoom() => lobby.Team.IsShown = true;
}
