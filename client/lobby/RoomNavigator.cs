using System.Text.Json;
using Velmora.Engine;

namespace Velmora.Client.Lobby;

/// <summary>
/// Brings the player to the room that belongs to the lobby's state. It connects, finds the room, and returns there
/// after a lost connection. It leaves every other room, for example if the server's response came after the state had
/// changed. It repeats requests that fail.
/// </summary>
/// <param name="seek">requests the state's room if the player has no place in a room</param>
/// <param name="refused">called with the reason when the player can't enter</param>
public sealed class RoomNavigator(Func<LobbyState> state, IRoomListener listener, Action<RoomClient> seek,
    Action<string> refused)
{
    /// <summary>Seconds between attempts, and until the client counts as offline.</summary>
    const float RetryDelay = 1, OfflineAfter = 3;

    /// <summary>
    /// Maximum attempts to return to a room. The first ones fail until the server notices that the player's old
    /// connection is broken.
    /// </summary>
    const int MaxAttempts = 20;

    /// <summary>The room in which the player has a place.</summary>
    /// <param name="For">the <see cref="LobbyState.DestinationKey"/> for which the player entered it</param>
    /// <param name="IsKept">whether the place is reserved; otherwise the player enters like anybody else</param>
    public sealed record RoomMembership(string For, string Room, bool IsKept = true);

    string requestedPlace = "";
    float wait, away;
    int attempts;

    public RoomMembership? Here { get; set; }

    /// <summary>
    /// The last match that the player has entered. If the room has started a later match, the player can't leave the
    /// room, and enters that match instead.
    /// </summary>
    public string KnownMatch { get; set; } = "";

    /// <summary>Whether the player already had a place in the room when they last entered it.</summary>
    public bool HasReturned { get; private set; }

    static RoomClient? Client => UIMain.Client;

    string Place => state().DestinationKey;

    /// <summary>
    /// Whether the player has a place in the room of the current state. Stays true while the connection is broken.
    /// </summary>
    public bool HasArrived => Here?.For == Place || IsListing;
    bool IsListing => state() is LobbyState.List && Client is { InLobby: true };

    /// <summary>The room of the current state; null while the player isn't in it.</summary>
    public Online.Room? Room => Client is { InRoom: true } client && Here?.For == Place ? client.CurrentRoom : null;

    /// <summary>Whether the client has been offline long enough to tell the player.</summary>
    public bool IsOffline => Cloud.Connectivity.IsOffline || away > OfflineAfter;

    /// <summary>Called for each rendered frame.</summary>
    public void Step(float time)
    {
        Client?.DispatchEvents();
        wait -= time;
        bool isAtHome = Place == "" && Here == null;
        away = isAtHome || Room != null || IsListing ? 0 : away + time;
        switch (Client?.State ?? RoomClientState.Disconnected)
        {
            case RoomClientState.InRoom when Here?.For != Place:
                Client!.LeaveRoom(knownMatch: KnownMatch);
                break;
            case RoomClientState.Master or RoomClientState.InLobby when isAtHome: Client!.Close(); break;
            case RoomClientState.Master or RoomClientState.InLobby
                when wait <= 0 && !IsListing: GoToRoom(Client!); break;
            case RoomClientState.Disconnected when wait <= 0 && !isAtHome: Connect(); break;
        }
    }

    /// <summary>Connects to the room service, which knows players by their account IDs.</summary>
    void Connect()
    {
        wait = RetryDelay;
        var player = UserManager.Instance;
        if (player.ObjectId == "") return;
        var settings = Settings;
        UIMain.Client = new(Cloud.Connection, listener);
        if (Client!.Connect(settings)) Client.UserId = player.ObjectId;
        else refused(ErrorTexts.IsBusy);
    }

    public static RoomSettings Settings =>
        Cloud.Edition.Rooms with { AppVersion = GameData.Content.Fingerprint,
            FixedRegion = UserManager.Instance.FixedRegion };

    /// <summary>Continues at once, because the delay is only meant for failed attempts.</summary>
    public void OnConnected() => wait = 0;

    /// <summary>
    /// Returns to the room in which the player has a place, even if only to leave it properly. If the player has none,
    /// requests the room of the current state.
    /// </summary>
    void GoToRoom(RoomClient client)
    {
        wait = RetryDelay;
        if (Here is { } place)
        {
            if (place.IsKept) client.RejoinRoom(place.Room);
            else client.JoinRoom(place.Room);
            return;
        }
        requestedPlace = Place;
        seek(client);
    }

    public void OnEntered(string room)
    {
        (HasReturned, Here) = (Here != null, new(Here?.For ?? requestedPlace, room));
        Log.Message($"Entered room {room} for {Here.For}");
        attempts = 0;
    }

    public void OnLeft() => (Here, wait) = (null, 0);

    /// <param name="room">the room that the player asked for by name</param>
    public void OnRefused(JoinFailure code, string room)
    {
        Log.Message($"Can't enter a room: {code}");
        var (before, now) = (Here, state());
        if (code == JoinFailure.JoinFailedFoundActiveJoiner && ++attempts < MaxAttempts) return;
        Here = null;
        if (code == JoinFailure.JoinFailedFoundInactiveJoiner) Here = new(before?.For ?? requestedPlace, room);
        else if (before != null && before.For != Place) wait = 0;  // the player only returned to leave it
        else if (before is { IsKept: true } && code == JoinFailure.JoinFailedWithRejoinerNotFound)
            Here = before with { IsKept = false };
        else if (before != null && now.CanSearchAgain(code)) wait = 0;
        else refused(now.GetRefusalMessage(code, IsOffline) ?? GetMessage(code));
    }

    internal static string GetMessage(JoinFailure code) => code switch
    {
        JoinFailure.GameDoesNotExist => "该房间已解散",
        JoinFailure.GameIdAlreadyExists => "该密钥已存在，请重试",
        JoinFailure.GameClosed => "该房间已关闭",
        JoinFailure.GameFull => "该房间已满",
        JoinFailure.InvalidOperation => ErrorTexts.IsBusy,
        JoinFailure.JoinFailedFoundActiveJoiner => "你已经在这个房间里了，在另一台设备上",
        _ when Enum.IsDefined(code) => "加入房间失败",
        _ => ErrorTexts.GetMessage((int)code)
    };

    /// <summary>Handles a lost connection. If connecting again would fail, too, shows a message.</summary>
    public void OnDisconnected(DisconnectCause cause)
    {
        Log.Message("Disconnected:" + cause);
        wait = RetryDelay;
        if (cause is DisconnectCause.InvalidRegion or DisconnectCause.InvalidAuthentication) refused(ErrorTexts.IsBusy);
    }

    // ---- what the device remembers

    sealed record SavedLobby(LobbyState State, RoomMembership? Here, long When);

    /// <summary>
    /// Each account has its own key, so that two windows with different accounts don't share their state.
    /// </summary>
    static string Key => "lobby/" + UserManager.Instance.ObjectId;

    public void Save(Screen.Storage.Preferences preferences, LobbyState about)
    {
        if (UserManager.Instance.ObjectId != "")
            preferences.SetText(Key,
                JsonSerializer.Serialize(new SavedLobby(about, Here, DateTimeUtil.GetSecondsTimestamp())));
    }

    /// <summary>
    /// Returns the saved state of the lobby; null if it is too old to return to. A match waits for the player for an
    /// hour, a room for a minute.
    /// </summary>
    public static (LobbyState, RoomMembership)? Recall(Screen.Storage.Preferences preferences)
    {
        const int PlaceWaits = 60, LongestMatch = 3600;
        try
        {
            var saved = JsonSerializer.Deserialize<SavedLobby?>(preferences.GetText(Key, "null"));
            if (saved is not { Here: { } here, State: var state } || state.DestinationKey != here.For) return null;
            int maxAge = state is LobbyState.Match ? LongestMatch : PlaceWaits;
            return DateTimeUtil.GetSecondsTimestamp() - saved.When < maxAge ? (state, here) : null;
        }
        // Written by another version.
        catch (Exception exception) when (exception is JsonException or NotSupportedException) { return null; }
    }
}
