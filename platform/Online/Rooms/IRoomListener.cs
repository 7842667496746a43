namespace Velmora.Online;

/// <summary>
/// Receives the events of a player's rooms. All methods are called from <see cref="RoomClient.DispatchEvents"/>, never
/// from the method that sends a request.
/// </summary>
public interface IRoomListener
{
    /// <summary>Called when the server has responded. The client can't join rooms yet.</summary>
    void OnConnected() { }

    /// <summary>Called when the client can join rooms.</summary>
    void OnConnectedToMaster() { }
    void OnDisconnected(DisconnectCause cause) { }
    void OnRegionListReceived(IReadOnlyList<Region> regions) { }

    /// <summary>Called when the client begins to receive the list of open rooms.</summary>
    void OnJoinedLobby() { }

    /// <summary>Called when the client stops receiving the list of open rooms.</summary>
    void OnLeftLobby() { }
    void OnRoomListUpdate(IReadOnlyList<RoomEntry> rooms) { }
    void OnLobbyStatisticsUpdate(IReadOnlyList<LobbyStatistics> lobbies) { }

    void OnCreatedRoom() { }
    void OnCreateRoomFailed(int code, string message) { }
    void OnJoinedRoom() { }
    void OnJoinRoomFailed(JoinFailure code, string message) { }
    void OnJoinRandomFailed(int code, string message) { }
    void OnLeftRoom() { }

    void OnPlayerEnteredRoom(RoomPlayer player) { }

    /// <summary>
    /// Called when a player has left or lost the connection. Players without a connection stay listed as inactive.
    /// </summary>
    void OnPlayerLeftRoom(RoomPlayer player) { }

    /// <summary>Called when another player has become the master of the room.</summary>
    void OnMasterClientSwitched(RoomPlayer master) { }
    void OnRoomPropertiesUpdate(Properties changed) { }
    void OnPlayerPropertiesUpdate(RoomPlayer player, Properties changed) { }

    /// <summary>Called when the room has new messages, see <see cref="Room.RecentMessages"/>.</summary>
    void OnMessagesChanged() { }
}
