namespace Velmora.Online;

/// <summary>Is told what happens to a player's rooms. All calls come out of <see cref="RoomClient.DispatchEvents"/>, never out of the call that
/// asked.</summary>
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

    void OnPlayerEnteredRoom(RoomPlayer player) { }
    /// <summary>The player has left for good, or lost the connection: then they stay listed, as inactive.</summary>
    void OnPlayerLeftRoom(RoomPlayer player) { }
    void OnMasterClientSwitched(RoomPlayer master) { }
    void OnRoomPropertiesUpdate(Properties changed) { }
    void OnPlayerPropertiesUpdate(RoomPlayer player, Properties changed) { }

    /// <summary>The room has new words, see <see cref="Room.RecentMessages"/>.</summary>
    void OnMessagesChanged() { }
}
