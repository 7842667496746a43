using System.Text.Json;
using Velmora.Engine;

namespace Velmora.Client.Lobby;

/// <summary>
/// Brings the player to the room that belongs to the lobby's state: connects, enters the room, and enters it again
/// after a lost connection. Requests that fail are repeated. If the state has changed before the player enters a room,
/// they leave that room.
/// </summary>
/// <param name="requestRoom">requests the state's room if the player has no place in a room</param>
/// <param name="onRefused">called with a message when the player can't enter the room</param>
public sealed class RoomNavigator(Func<LobbyState> state, IRoomListener listener, Action<RoomClient> requestRoom,
    Action<string> onRefused)
{
    /// <summary>Seconds between two attempts, and seconds after which the client counts as offline.</summary>
    const float RetryDelay = 1, OfflineAfter = 3;

    /// <summary>
    /// Maximum attempts to return to a room. The first ones fail until the server notices that the player's old
    /// connection is broken.
    /// </summary>
    const int MaxAttempts = 20;

    /// <summary>A room in which the player has a place.</summary>
    /// <param name="For">
    /// the <see cref="LobbyState.DestinationKey"/> of the state for which the player entered it
    /// </param>
    /// <param name="IsKept">whether the room has reserved the place for the player</param>
    /// <param name="LastLeft">
    /// the <see cref="RoomActivity.Number"/> of the last search or match that the player has left. The room may still
    /// report it for a while. Later searches and matches include the player again
    /// </param>
    public sealed record RoomMembership(string For, string Room, bool IsKept = true, long LastLeft = 0);

    string requestedDestination = "";
    float secondsToRetry, secondsAway;
    int attempts;

    /// <summary>The player's place in a room; null if they have none.</summary>
    public RoomMembership? Membership { get; set; }

    /// <summary>
    /// Remembers that the player has left this search or match, and everything that the room did before.
    /// </summary>
    public void Leave(long activityNumber)
    {
        if (Membership is { } membership)
            Membership = membership with { LastLeft = Math.Max(membership.LastLeft, activityNumber) };
    }

    /// <summary>Returns whether the player has left this search or match.</summary>
    public bool HasLeft(RoomActivity activity) => Membership is { } membership && activity.Number <= membership.LastLeft;

    /// <summary>Whether the player has returned to a room in which they had a place.</summary>
    public bool HasReturned { get; private set; }

    static RoomClient? Client => UIMain.Client;

    string DestinationKey => state().DestinationKey;

    /// <summary>
    /// Whether the player has a place in the room of the current state. Stays true while the connection is broken.
    /// </summary>
    public bool HasArrived => Membership?.For == DestinationKey || IsListing;
    bool IsListing => state() is LobbyState.List && Client is { InLobby: true };

    /// <summary>The room of the current state; null while the player isn't in it.</summary>
    public Online.Room? Room => Client is { InRoom: true } client && Membership?.For == DestinationKey
        ? client.CurrentRoom : null;

    /// <summary>Whether the client has been offline long enough to tell the player.</summary>
    public bool IsOffline => Cloud.Connectivity.IsOffline || secondsAway > OfflineAfter;

    /// <summary>Called for each rendered frame.</summary>
    public void Step(float time)
    {
        Client?.DispatchEvents();
        secondsToRetry -= time;
        bool isAtHome = DestinationKey == "" && Membership == null;
        secondsAway = isAtHome || Room != null || IsListing ? 0 : secondsAway + time;
        switch (Client?.State ?? RoomClientState.Disconnected)
        {
            case RoomClientState.InRoom when Membership?.For != DestinationKey:
                var activity = RoomActivity.Of(Client!.CurrentRoom!, default);
                // If the room has found a match that the player doesn't know, they can't leave, and enter that match.
                Client.LeaveRoom(knownMatch: activity != null && HasLeft(activity) ? activity.Match : "");
                break;
            case RoomClientState.Master or RoomClientState.InLobby when isAtHome: Client!.Close(); break;
            case RoomClientState.Master or RoomClientState.InLobby
                when secondsToRetry <= 0 && !IsListing: GoToRoom(Client!); break;
            case RoomClientState.Disconnected when secondsToRetry <= 0 && !isAtHome: Connect(); break;
        }
    }

    /// <summary>Connects to the room service, which knows players by their account IDs.</summary>
    void Connect()
    {
        secondsToRetry = RetryDelay;
        var player = UserManager.Instance;
        if (player.ObjectId == "") return;
        var settings = Settings;
        UIMain.Client = new(Cloud.Connection, listener);
        if (Client!.Connect(settings)) Client.UserId = player.ObjectId;
        else onRefused(ErrorTexts.ServerBusy);
    }

    public static RoomSettings Settings =>
        Cloud.Edition.Rooms with { AppVersion = GameData.Content.Fingerprint,
            FixedRegion = UserManager.Instance.FixedRegion };

    /// <summary>Allows the next request at once, because only failed requests need a delay.</summary>
    public void OnConnected() => secondsToRetry = 0;

    /// <summary>
    /// Returns to the room in which the player has a place, even if they no longer need it, because they must leave it
    /// properly. Without such a room, requests the room of the current state.
    /// </summary>
    void GoToRoom(RoomClient client)
    {
        secondsToRetry = RetryDelay;
        if (Membership is { } membership)
        {
            if (membership.IsKept) client.RejoinRoom(membership.Room);
            else client.JoinRoom(membership.Room);
            return;
        }
        requestedDestination = DestinationKey;
        requestRoom(client);
    }

    public void OnEntered(string room)
    {
        HasReturned = Membership != null;
        Membership = Membership?.Room == room ? Membership with { IsKept = true }
            : new(Membership?.For ?? requestedDestination, room);
        Log.Message($"Entered room {room} for {Membership.For}");
        attempts = 0;
    }

    public void OnLeft() => (Membership, secondsToRetry) = (null, 0);

    /// <param name="room">the room that the player asked for by name</param>
    public void OnRefused(JoinFailure code, string room)
    {
        Log.Message($"Can't enter a room: {code}");
        var (oldMembership, currentState) = (Membership, state());
        if (code == JoinFailure.JoinFailedFoundActiveJoiner && ++attempts < MaxAttempts) return;
        attempts = 0;
        Membership = null;
        if (code == JoinFailure.JoinFailedFoundInactiveJoiner)
            Membership = new(oldMembership?.For ?? requestedDestination, room);
        else if (oldMembership != null && oldMembership.For != DestinationKey)
            secondsToRetry = 0;  // the player had only returned to leave that room
        else if (oldMembership is { IsKept: true } && code == JoinFailure.JoinFailedWithRejoinerNotFound)
            Membership = oldMembership with { IsKept = false };
        else if (oldMembership != null && currentState.CanSearchAgain(code)) secondsToRetry = 0;
        else onRefused(currentState.GetRefusalMessage(code, IsOffline) ?? GetMessage(code));
    }

    internal static string GetMessage(JoinFailure code) => code switch
    {
        JoinFailure.GameDoesNotExist => "该房间已解散",
        JoinFailure.GameIdAlreadyExists => "该密钥已存在，请重试",
        JoinFailure.GameClosed => "该房间已关闭",
        JoinFailure.GameFull => "该房间已满",
        JoinFailure.InvalidOperation => ErrorTexts.ServerBusy,
        JoinFailure.JoinFailedFoundActiveJoiner => "你已经在这个房间里了，在另一台设备上",
        _ when Enum.IsDefined(code) => "加入房间失败",
        _ => ErrorTexts.GetMessage((int)code)
    };

    /// <summary>
    /// Handles a lost connection. If a new connection would fail for the same reason, shows a message.
    /// </summary>
    public void OnDisconnected(DisconnectCause cause)
    {
        Log.Message("Disconnected:" + cause);
        secondsToRetry = RetryDelay;
        if (cause is DisconnectCause.InvalidRegion or DisconnectCause.InvalidAuthentication)
            onRefused(ErrorTexts.ServerBusy);
    }

    // ---- the state that is saved on the device

    /// <param name="Place">where the player is</param>
    /// <param name="Seat">the player's place in a room</param>
    /// <param name="When">when the state was saved, as a Unix time in seconds</param>
    sealed record SavedLobby(LobbyState? Place, RoomMembership? Seat, long When);

    /// <summary>
    /// Each account has its own key, so that two windows with different accounts don't share their state.
    /// </summary>
    static string Key => "lobby/" + UserManager.Instance.ObjectId;

    public void Save(Screen.Storage.Preferences preferences, LobbyState lobbyState)
    {
        if (UserManager.Instance.ObjectId != "")
            preferences.SetText(Key,
                JsonSerializer.Serialize(new SavedLobby(lobbyState, Membership, DateTimeUtil.GetSecondsTimestamp())));
    }

    /// <summary>
    /// Returns the saved state of the lobby; null if there is none or it is too old. Players can return to a match for
    /// an hour, and to a room for a minute.
    /// </summary>
    public static (LobbyState, RoomMembership)? ReadSavedState(Screen.Storage.Preferences preferences)
    {
        const int MaxRoomAge = 60, MaxMatchAge = 3600;
        try
        {
            var saved = JsonSerializer.Deserialize<SavedLobby?>(preferences.GetText(Key, "null"));
            if (saved is not { Seat: { } membership, Place: { } state } || state.DestinationKey != membership.For)
                return null;
            int maxAge = state is LobbyState.Match ? MaxMatchAge : MaxRoomAge;
            return DateTimeUtil.GetSecondsTimestamp() - saved.When < maxAge ? (state, membership) : null;
        }
        // Written by another version.
        catch (Exception exception) when (exception is JsonException or NotSupportedException) { return null; }
    }
}
