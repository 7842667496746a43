using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>What a player sees while he waits for a match, and what he can press then.</summary>
public sealed class MatchingPopUp(GameLobby lobby)
{
    /// <summary>Seconds in which friends see that they search.</summary>
    const float CancelAfter = 5;

    LobbyState.Search? Search => lobby.State as LobbyState.Search;

    /// <summary>From the first second until the match is there.</summary>
    public bool IsShown => lobby.Search != null && (Search is { } search ? MatchMode.Of(search.Mode).Seats > 1 : Match.MatchSimulation.Session == null);

    public string Content => Search == null ? MenuManager.Localization("游戏加载中") : lobby.Search!.Text;

    /// <summary>Also without a line.</summary>
    public bool HasCancel => Search != null;
    public bool CanCancel => Search is { } search && (search.Party == null || lobby.Search!.Waited > CancelAfter || lobby.Guide.IsCutOff);

    /// <summary>Friends who search may look round the menu, and come back.</summary>
    public bool HasLobbyReturn => Search?.Party != null && lobby.Team.IsShown;
    public bool HasRoomReturn => Search?.Party != null && !lobby.Team.IsShown;

    public void Cancel()
    {
        if (!CanCancel) return;
        GUISoundManager.Instance?.PlayCancelMatchingSound();
        if (lobby.Guide.Room is { } room) lobby.Search!.Report(room, "取消匹配", room.PlayerCount);
        lobby.Take(new Leaves());
    }

    public void ToLobby()
    {
        GUISoundManager.Instance?.PlayBackReturnSound();
        lobby.Team.IsShown = false;
        if (MenuManager.Instance is { } menu) Panel.CloseAll(menu.Scene);               // he wants to see home, not the page from which he came
    }

    public void ToRoom() => lobby.Team.IsShown = true;
}
