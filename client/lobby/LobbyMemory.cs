using Velmora.Screen.Storage;

namespace Velmora.Client.Lobby;

/// <summary>What the device remembers of the player's rooms, so that a game that was killed finds its way back.</summary>
public sealed class LobbyMemory(Preferences preferences)
{
    /// <summary>The room or match that the player is in.</summary>
    public string Room { get => Text("last-room"); set => preferences.SetText("last-room", value); }

    /// <summary>Where his friends were when the search began.</summary>
    public string TeamRoom { get => Text("last-teamRoomName"); set => preferences.SetText("last-teamRoomName", value); }

    public string LineUp { get => Text("last-matchAllPlayerInfosForLocal"); set => preferences.SetText("last-matchAllPlayerInfosForLocal", value); }
    public string Leader { get => Text("last-leaderUserIdForLocal"); set => preferences.SetText("last-leaderUserIdForLocal", value); }

    public int Team
    {
        get => preferences.GetInt("last-selectedTeam");
        set
        {
            preferences.SetInt("last-selectedTeam", value);
            preferences.SetInt("last-spectating-state", value == MenuManager.ObserverTeamId ? 1 : 0);
        }
    }

    public bool IsWatching => preferences.GetInt("last-spectating-state") == 1;

    public void Forget() => Room = TeamRoom = "";

    string Text(string key) => preferences.GetText(key);
}
