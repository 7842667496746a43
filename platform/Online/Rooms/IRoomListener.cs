namespace Velmora.Online;

/// <summary>Hears what happens to a player's rooms. All of it comes out of <see cref="RoomClient.Service"/>, never out of the call that asked.</summary>
public interface IRoomListener
{
    void OnConnected() { }
    void OnConnectedToMaster() { }
    void OnDisconnected(DisconnectCause cause) { }
    void OnRegionListReceived(IReadOnlyList<Region> regions) { }

    void OnJoinedLobby() { }
    void OnLeftLobby() { }
    void OnRoomListUpdate(IReadOnlyList<RoomEntry> rooms) { }
    void OnLobbyStatisticsUpdate(IReadOnlyList<LobbyStatistics> lobbies) { }
    void OnFriendListUpdate(IReadOnlyList<FoundPlayer> players) { }

    void OnCreatedRoom() { }
    void OnCreateRoomFailed(int code, string message) { }
    void OnJoinedRoom() { }
    void OnJoinRoomFailed(JoinFailure code, string message) { }
    void OnJoinRandomFailed(int code, string message) { }
    void OnLeftRoom() { }
    /// <summary>Comes after <see cref="OnJoinedRoom"/>, and may begin with what he has heard before.</summary>
    void OnMissed(IReadOnlyList<RoomWord> words) { }

    void OnPlayerEnteredRoom(RoomPlayer player) { }
    /// <summary>Left for good, or only dropped: then he is still listed, as inactive.</summary>
    void OnPlayerLeftRoom(RoomPlayer player) { }
    void OnMasterClientSwitched(RoomPlayer master) { }
    void OnRoomPropertiesUpdate(Properties changed) { }
    void OnPlayerPropertiesUpdate(RoomPlayer player, Properties changed) { }
}
