using Velmora.Client.Core;

namespace Velmora.Client.Lobby;

/// <summary>Opens what belongs to where the player is: the team room, the open rooms, a room of his own; and what he sees while he waits.</summary>
public sealed class LobbyPages : Component
{
    RoomView? team;
    RoomListView? list;
    RoomPanel? room;
    MatchingPopUpView? search;

    static MenuManager Lobby => MenuManager.Instance!;

    protected override void OnUpdate(float time)
    {
        if (Lobby.Team is not { } friends || RunningMatches.Current != null) return;
        Follow(ref team, Lobby.Page == MenuPage.TeamRoom && friends.IsShown);
        Follow(ref list, Lobby.Page == MenuPage.RoomList);
        Follow(ref room, Lobby.Page == MenuPage.Room);
        Follow(ref search, Lobby.PopUp.IsShown);
    }

    void Follow<T>(ref T? panel, bool isThere) where T : Panel, new()
    {
        if (isThere == (panel?.IsOpen ?? false)) return;
        panel ??= Panel.Of<T>(Scene);
        if (isThere) panel.Open();
        else panel.Widgets.Visible = false;                   // closing it would be the player's own wish
        search?.Widgets.ToFront();
    }
}
