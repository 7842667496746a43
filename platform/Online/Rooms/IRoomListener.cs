namespace Velmora.Online;

/// <summary>
/// Receives the events of a player's rooms. All methods are called from <see cref="RoomClient.DispatchEvents"/>, never
/// from the method that sends a request.
/// </summary>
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

    void OnCreatedRoom() { }
    void OnCreateRoomFailed(int code, string message) { }
    void OnJoinedRoom() { }
    void OnJoinRoomFailed(JoinFailure code, string message) { }
    void OnJoinRandomFailed(int code, string message) { }
    void OnLeftRoom() { }
    /// <summary>
    /// Called when the player can't leave the room, because the room's search has just found a match.
    /// </summary>
    void OnKeptInRoom(string match) { }

    void OnPlayerEnteredRoom(RoomPlayer player) { }
    /// <summary>
    /// Called when a player has left or lost the connection. Players who have lost it stay listed as inactive.
    /// </summary>
    void OnPlayerLeftRoom(RoomPlayer player) { }
    void OnMasterClientSwitched(RoomPlayer master) { }
    void OnRoomPropertiesUpdate(Properties changed) { }
    void OnPlayerPropertiesUpdate(RoomPlayer player, Properties changed) { }

    /// <summary>Called when the room has new messages, see <see cref="Room.RecentMessages"/>.</summary>
    void OnMessagesChanged() { }
}
