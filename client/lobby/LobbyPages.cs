using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// Opens the panel that belongs to the lobby's state: the team room, the list of rooms, a custom room, the running
/// search or the loading screen.
/// </summary>
/// <param name="play">the play button of the home screen, which is disabled during a search</param>
public sealed class LobbyPages(Widget play) : Component
{
    RoomView? teamRoomView;
    RoomListView? roomListView;
    RoomPanel? roomPanel;
    MatchingPopUpView? searchView;
    LoadingView? loadingView;

    /// <summary>
    /// The list of rooms or the custom room, if one of them was open in the last frame. These two pages replace each
    /// other directly, so that the home screen doesn't appear for a moment.
    /// </summary>
    Panel? lastRoomPanel;

    /// <summary>
    /// Whether the player has seen the home screen. If the menu opens with another page, for example after a match,
    /// that page must be there from the start.
    /// </summary>
    bool hasShownHome;

    static MenuManager Menu => MenuManager.Instance!;

    protected override void OnUpdate(float time)
    {
        if (RunningMatches.Current != null) return;
        UpdatePlayButton(Menu.PopUp.IsShown);
        ShowOrHide(ref loadingView, Menu.gameHasStarted);
        ShowOrHide(ref teamRoomView, Menu.Page == MenuPage.TeamRoom && Menu.Team.IsShown);
        ShowOrHide(ref roomListView, Menu.Page == MenuPage.RoomList);
        ShowOrHide(ref roomPanel, Menu.Page == MenuPage.Room);
        ShowOrHide(ref searchView, Menu.PopUp.IsShown && teamRoomView is not { IsOpen: true });
        hasShownHome = true;
        if (roomListView is { IsOpen: true }) lastRoomPanel = roomListView;
        else lastRoomPanel = roomPanel is { IsOpen: true } ? roomPanel : null;
    }

    /// <summary>
    /// Disables the play button during a search. When the player cancels a search for a match against bots, opens the
    /// page for choosing a mode.
    /// </summary>
    void UpdatePlayButton(bool isSearching)
    {
        if (play.Enabled != isSearching) return;
        play.Enabled = !isSearching;
        play.Find("light").Parent!.Visible = !isSearching;
        App.Screens.ApplyLook(play, isSearching ? "btn_play_disabled" : "btn_play");
        if (!isSearching && !Menu.gameHasStarted && MatchMode.Of(Menu.modeType).Opponents == Opponents.Bots)
            Panel.GetOrCreate<ModeView>(Scene).Open();
    }

    void ShowOrHide<T>(ref T? panel, bool isShown) where T : Panel, new()
    {
        if (isShown == (panel?.IsOpen ?? false)) return;
        panel ??= Panel.GetOrCreate<T>(Scene);
        if (isShown && panel is RoomListView or RoomPanel && lastRoomPanel is { } previousPanel
            && previousPanel != panel)
            previousPanel.SwitchTo(panel);
        else if (isShown && !hasShownHome) panel.OpenAtOnce();
        else if (isShown) panel.Open();
        // While the loading screen fades in, the last page stays behind it. Otherwise, the home screen would flash up.
        else if (loadingView is not { IsOpen: true, Widgets.Alpha: < 1 })
            panel.Widgets.Visible = false;                    // Close would also leave the room
        searchView?.Widgets.MoveToFront();
        loadingView?.Widgets.MoveToFront();
    }
}
