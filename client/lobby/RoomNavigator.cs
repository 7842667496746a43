using System.Text.Json;
using Velmora.Engine;

namespace Velmora.Client.Lobby;

/// <summary>
/// Brings the player to the room of their place: connects, enters the room, and enters it again after a lost
/// connection. Requests that fail are repeated. If the player has changed their mind before they enter a room, they
/// leave that room.
/// </summary>
public sealed class RoomNavigator(GameLobby lobby)
{
    /// <summary>Seconds between two attempts, and seconds after which the client counts as offline.</summary>
    const float RetryDelay = 1, OfflineAfter = 3;

    /// <summary>
    /// Maximum attempts to return to a room. The first ones fail until the server notices that the player's old
    /// connection is broken.
    /// </summary>
    const int MaxAttempts = 20;

    string requestedDestination = "";
    float secondsToRetry, secondsAway;
    int attempts;

    /// <summary>The player's seat in a room; null if they have none.</summary>
    public RoomMembership? Membership
    {
        get => lobby.Facts.Seat;
        private set => lobby.Facts = lobby.Facts with { Seat = value };
    }

    static RoomClient? Client => UIMain.Client;
    static string OwnId => UserManager.Instance.ObjectId;

    string Destination => lobby.Facts.GetDestination(OwnId);

    /// <summary>
    /// Whether the player has a seat in the room where they should be. Stays true while the connection is broken.
    /// </summary>
    public bool HasArrived => Membership?.For == Destination || IsListing;
    bool IsListing => lobby.State is LobbyState.List && Client is { InLobby: true };

    /// <summary>The room where the player should be; null while they aren't in it.</summary>
    public Online.Room? Room => Client is { InRoom: true } client && Membership?.For == Destination
        ? client.CurrentRoom : null;

    /// <summary>Whether the client has been offline long enough to tell the player.</summary>
    public bool IsOffline => Cloud.Connectivity.IsOffline || secondsAway > OfflineAfter;

    /// <summary>Called for each rendered frame.</summary>
    public void Step(float time)
    {
        Client?.DispatchEvents();
        secondsToRetry -= time;
        bool needsNoRoom = Destination == "" && Membership == null;
        secondsAway = needsNoRoom || Room != null || IsListing ? 0 : secondsAway + time;
        switch (Client?.State ?? RoomClientState.Disconnected)
        {
            case RoomClientState.InRoom when secondsToRetry <= 0 && Membership?.For != Destination: LeaveRoom(); break;
            case RoomClientState.Master or RoomClientState.InLobby when needsNoRoom: Client!.Close(); break;
            case RoomClientState.Master or RoomClientState.InLobby
                when secondsToRetry <= 0 && !IsListing: GoToRoom(Client!); break;
            case RoomClientState.Disconnected when secondsToRetry <= 0 && !needsNoRoom: Connect(); break;
        }
    }

    /// <summary>
    /// Leaves the room. If it has just found a match that the player doesn't know, the player can't leave. The room
    /// then reports the match.
    /// </summary>
    public void LeaveRoom()
    {
        secondsToRetry = RetryDelay;
        var activity = Membership?.Activity;
        bool hasLeftMatch = activity?.Number <= Membership?.LastLeft;
        Client?.LeaveRoom(knownMatch: hasLeftMatch ? activity!.Match : "");
    }

    /// <summary>Connects to the room service, which knows players by their account IDs.</summary>
    void Connect()
    {
        secondsToRetry = RetryDelay;
        if (OwnId == "") return;
        var settings = Settings;
        UIMain.Client = new(Cloud.Connection, lobby);
        if (Client!.Connect(settings)) Client.UserId = OwnId;
        else lobby.OnRefused(ErrorTexts.ServerBusy);
    }

    public static RoomSettings Settings =>
        Cloud.Edition.Rooms with { AppVersion = GameData.Content.Fingerprint,
            FixedRegion = UserManager.Instance.FixedRegion };

    /// <summary>Allows the next request at once, because only failed requests need a delay.</summary>
    public void OnConnected() => secondsToRetry = 0;

    /// <summary>
    /// Returns to the room in which the player has a seat, even if they no longer need it, because they must leave it
    /// properly. Without such a room, requests the room of the player's place.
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
        requestedDestination = Destination;
        lobby.Facts.Place.FindRoom(client);
    }

    /// <returns>whether the player had no seat in the room before</returns>
    public bool OnEntered(string room)
    {
        var previous = Membership;
        Membership = previous?.Room == room ? previous with { IsKept = true }
            : new(previous?.For ?? requestedDestination, room);
        Log.Message($"Entered room {room} for {Membership.For}");
        attempts = 0;
        secondsToRetry = 0;
        return previous == null;
    }

    public void OnLeft()
    {
        Membership = null;
        secondsToRetry = 0;
    }

    /// <param name="room">the room that the player asked for by name</param>
    public void OnRefused(JoinFailure code, string room)
    {
        Log.Message($"Can't enter a room: {code}");
        if (code == JoinFailure.JoinFailedFoundActiveJoiner)
        {
            // The server hasn't noticed yet that the player's old connection is broken.
            attempts++;
            if (attempts < MaxAttempts) return;
        }
        attempts = 0;
        var previous = Membership;
        if (code == JoinFailure.JoinFailedFoundInactiveJoiner)              // the room has kept the player's seat
            Membership = previous?.Room == room ? previous with { IsKept = true }
                : new(previous?.For ?? requestedDestination, room);
        else if (previous is { IsKept: true } && previous.For == Destination
            && code == JoinFailure.JoinFailedWithRejoinerNotFound)
            Membership = previous with { IsKept = false };
        else
        {
            var place = lobby.Facts.Place;
            bool wasLeaving = previous != null && previous.For != Destination;
            bool canRetry = wasLeaving || previous != null && place.CanRequestNewRoom(code);
            if (canRetry) secondsToRetry = 0;
            else lobby.OnRefused(place.GetRefusalMessage(code) ?? GetMessage(code));
            Membership = null;
        }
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
            lobby.OnRefused(ErrorTexts.ServerBusy);
    }

    // ---- the facts that are saved on the device

    /// <param name="When">when the facts were saved, as a Unix time in seconds</param>
    /// <param name="DeviceTime">the same by the device's clock, in milliseconds</param>
    sealed record SavedLobby(LobbyPlace? Place, RoomMembership? Seat, long When, long DeviceTime = 0);

    /// <summary>
    /// Each account has its own key, so that two windows with different accounts don't share their state.
    /// </summary>
    static string Key => "lobby/" + OwnId;

    public static void Save(Screen.Storage.Preferences preferences, LobbyFacts facts)
    {
        if (OwnId != "")
            preferences.SetText(Key, JsonSerializer.Serialize(new SavedLobby(facts.Place, facts.Seat,
                DateTimeUtil.GetSecondsTimestamp(), DateTimeUtil.GetDeviceTimestamp())));
    }

    /// <summary>
    /// Returns the saved facts; null if they lead nowhere or are too old. Players can return to a match for an hour,
    /// and to a room for a minute.
    /// </summary>
    public static LobbyFacts? ReadSavedState(Screen.Storage.Preferences preferences)
    {
        const int MaxRoomAge = 60, MaxMatchAge = 3600;
        try
        {
            var saved = JsonSerializer.Deserialize<SavedLobby?>(preferences.GetText(Key, "null"));
            if (saved is not { Place: { } place, Seat: { } seat }) return null;
            var facts = new LobbyFacts(place, seat);
            if (facts.GetDestination(OwnId) != seat.For) return null;
            int maxAge = facts.GetState(OwnId) is LobbyState.Match ? MaxMatchAge : MaxRoomAge;
            return DateTimeUtil.GetAge(saved.When * 1000, saved.DeviceTime) / 1000 < maxAge ? facts : null;
        }
        // Written by another version.
        catch (Exception exception) when (exception is JsonException or NotSupportedException) { return null; }
    }
}
