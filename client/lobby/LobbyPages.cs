using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// Opens the panel that belongs to the lobby's state: the team room, the list of rooms, a custom room, the running
/// search or the loading screen.
/// </summary>
/// <param name="play">the play button of the home screen, which is disabled during a search</param>
public sealed class LobbyPages(Widget play) : Component
{
    RoomView? team;
    RoomListView? list;
    RoomPanel? room;
    MatchingPopUpView? search;
    LoadingView? loading;

    /// <summary>
    /// The list of rooms or the custom room, if one of them was open in the last frame. These two pages replace each
    /// other directly, so that the home screen doesn't appear for a moment.
    /// </summary>
    Panel? lastRoomPanel;

    static MenuManager Lobby => MenuManager.Instance!;

    protected override void OnUpdate(float time)
    {
        if (Lobby.Team is not { } friends || RunningMatches.Current != null) return;
        bool isAtRoom = Lobby.Page == MenuPage.TeamRoom && friends.IsShown;
        UpdatePlayButton(Lobby.PopUp.IsShown);
        ShowOrHide(ref team, isAtRoom);
        ShowOrHide(ref list, Lobby.Page == MenuPage.RoomList);
        ShowOrHide(ref room, Lobby.Page == MenuPage.Room);
        ShowOrHide(ref search, Lobby.PopUp.IsShown && !isAtRoom);
        ShowOrHide(ref loading, Lobby.gameHasStarted);
        if (list is { IsOpen: true }) lastRoomPanel = list;
        else lastRoomPanel = room is { IsOpen: true } ? room : null;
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
        if (!isSearching && !Lobby.gameHasStarted && MatchMode.Of(Lobby.modeType).Opponents == Opponents.Bots)
            Panel.GetOrCreate<ModeView>(Scene).Open();
    }

    void ShowOrHide<T>(ref T? panel, bool isShown) where T : Panel, new()
    {
        if (isShown == (panel?.IsOpen ?? false)) return;
        panel ??= Panel.GetOrCreate<T>(Scene);
        if (isShown && panel is RoomListView or RoomPanel && lastRoomPanel is { } other && other != panel)
            other.SwitchTo(panel);
        else if (isShown) panel.Open();
        else panel.Widgets.Visible = false;                   // Close would also leave the room
        search?.Widgets.MoveToFront();
        loading?.Widgets.MoveToFront();
    }
}
