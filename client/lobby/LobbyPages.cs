using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// Opens what belongs to where the player is: the team room, the open rooms, a room of his own; what he sees while he waits, and
/// on the way into his match.
/// </summary>
/// <param name="play">home's button, which sleeps while a match is looked for</param>
public sealed class LobbyPages(Widget play) : Component
{
    RoomView? team;
    RoomListView? list;
    RoomPanel? room;
    MatchingPopUpView? search;
    LoadingView? loading;

    /// <summary>The list or a room, as it was in the last picture: one takes the other's place, and nothing shows between them.</summary>
    Panel? before;

    static MenuManager Lobby => MenuManager.Instance!;

    protected override void OnUpdate(float time)
    {
        if (Lobby.Team is not { } friends || RunningMatches.Current != null) return;
        bool isAtRoom = Lobby.Page == MenuPage.TeamRoom && friends.IsShown;
        Sleep(Lobby.PopUp.IsShown);
        Follow(ref team, isAtRoom);
        Follow(ref list, Lobby.Page == MenuPage.RoomList);
        Follow(ref room, Lobby.Page == MenuPage.Room);
        Follow(ref search, Lobby.PopUp.IsShown && !isAtRoom);
        Follow(ref loading, Lobby.gameHasStarted);
        before = list is { IsOpen: true } ? list : room is { IsOpen: true } ? room : null;
    }

    /// <summary>Whoever calls off a match against bots chooses another one.</summary>
    void Sleep(bool isSearching)
    {
        if (play.Enabled != isSearching) return;
        play.Enabled = !isSearching;
        play.Find("light").Parent!.Visible = !isSearching;
        App.Screens.Dress(play, isSearching ? "btn_play_disabled" : "btn_play");
        if (!isSearching && !Lobby.gameHasStarted && MatchMode.Of(Lobby.modeType).Foes == Foes.Bots) Panel.Of<ModeView>(Scene).Open();
    }

    void Follow<T>(ref T? panel, bool isThere) where T : Panel, new()
    {
        if (isThere == (panel?.IsOpen ?? false)) return;
        panel ??= Panel.Of<T>(Scene);
        if (isThere && panel is RoomListView or RoomPanel && before is { } other && other != panel) other.TurnTo(panel);
        else if (isThere) panel.Open();
        else panel.Widgets.Visible = false;                   // closing it would be the player's own wish
        search?.Widgets.ToFront();
        loading?.Widgets.ToFront();
    }
}
