using System.Text.Json;
using Velmora.Engine;

namespace Velmora.Client.Lobby;

/// <summary>
/// Brings a player to where he belongs: connects, finds the room, comes back after a break, and leads him out of everywhere
/// else, be it that an answer came too late. Whatever fails is tried again.
/// </summary>
/// <param name="seek">looks for the room of his state, for the first time</param>
/// <param name="refused">he isn't let in</param>
public sealed class Guide(Func<LobbyState> state, IRoomListener ears, Action<RoomClient> seek, Action<string> refused)
{
    /// <summary>Seconds.</summary>
    const float TryAgain = 1, ToldAfter = 3;

    /// <summary>Somebody who is still taken for present can't come back: for so long, if his line has fallen silent.</summary>
    const int MostKnocks = 20;

    /// <summary>Where he has a place.</summary>
    /// <param name="For">what he came there for</param>
    /// <param name="IsKept">it waits for him; otherwise he comes in like others</param>
    public sealed record Stay(string For, string Room, bool IsKept = true);

    string asked = "";
    float wait, away;
    int knocks;

    public Stay? Here { get; set; }

    /// <summary>He had a place in the room before he came in last.</summary>
    public bool IsBack { get; private set; }

    static RoomClient? Client => UIMain.Client;

    string Place => state().Place;

    /// <summary>Also while the line is broken.</summary>
    public bool HasArrived => Here?.For == Place || IsListing;
    bool IsListing => state() is LobbyState.List && Client is { InLobby: true };

    /// <summary>He is in the room of his state. Null: not yet, or not at the moment.</summary>
    public Online.Room? Room => Client is { InRoom: true } client && Here?.For == Place ? client.CurrentRoom : null;

    /// <summary>For so long that he should know it.</summary>
    public bool IsCutOff => Cloud.Line.IsAway || away > ToldAfter;

    /// <summary>Once for each picture.</summary>
    public void Step(float time)
    {
        Client?.Service();
        wait -= time;
        bool isAtHome = Place == "" && Here == null;
        away = isAtHome || Room != null || IsListing ? 0 : away + time;
        switch (Client?.State ?? RoomClientState.Disconnected)
        {
            case RoomClientState.InRoom when Here?.For != Place: Client!.LeaveRoom(goesHome: state() is not LobbyState.Search); break;
            case RoomClientState.Master or RoomClientState.InLobby when isAtHome: Client!.Close(); break;
            case RoomClientState.Master or RoomClientState.InLobby when wait <= 0 && !IsListing: Seek(Client!); break;
            case RoomClientState.Disconnected when wait <= 0 && !isAtHome: Connect(); break;
        }
    }

    /// <summary>Rooms know their players by their accounts.</summary>
    void Connect()
    {
        wait = TryAgain;
        var player = UserManager.Instance;
        if (player.ObjectId == "") return;
        var settings = Settings;
        UIMain.Client = new(Cloud.Connection, ears);
        if (Client!.Connect(settings)) Client.UserId = player.ObjectId;
        else refused(Reason.IsBusy);
    }

    public static RoomSettings Settings =>
        Cloud.Edition.Rooms with { AppVersion = GameData.Content.Fingerprint, FixedRegion = UserManager.Instance.FixedRegion };

    /// <summary>The pause is for trying again: who has a line goes on at once.</summary>
    public void Connected() => wait = 0;

    /// <summary>First of all to where he has a place, be it only to leave it as one should.</summary>
    void Seek(RoomClient client)
    {
        wait = TryAgain;
        if (Here is { } place)
        {
            if (place.IsKept) client.RejoinRoom(place.Room);
            else client.JoinRoom(place.Room);
            return;
        }
        asked = Place;
        seek(client);
    }

    public void Entered(string room)
    {
        (IsBack, Here) = (Here != null, new(Here?.For ?? asked, room));
        Log.Message($"In room {room} for: {Here.For}");
        knocks = 0;
    }

    public void Left() => (Here, wait) = (null, 0);

    /// <param name="room">that was asked for by its name</param>
    public void Refused(JoinFailure code, string room)
    {
        Log.Message($"Not let in: {code}");
        var (before, now) = (Here, state());
        if (code == JoinFailure.JoinFailedFoundActiveJoiner && ++knocks < MostKnocks) return;
        Here = null;
        if (code == JoinFailure.JoinFailedFoundInactiveJoiner) Here = new(before?.For ?? asked, room);
        else if (before != null && before.For != Place) wait = 0;                                     // he only wanted to leave it
        else if (before is { IsKept: true } && code == JoinFailure.JoinFailedWithRejoinerNotFound) Here = before with { IsKept = false };
        else if (before != null && now.CanSeekAnew(code)) wait = 0;
        else refused(now.Refusal(code, IsCutOff) ?? Words(code));
    }

    internal static string Words(JoinFailure code) => code switch
    {
        JoinFailure.GameDoesNotExist => "该房间已解散",
        JoinFailure.GameIdAlreadyExists => "该密钥已存在，请重试",
        JoinFailure.GameClosed => "该房间已关闭",
        JoinFailure.GameFull => "该房间已满",
        JoinFailure.InvalidOperation => Reason.IsBusy,
        JoinFailure.JoinFailedFoundActiveJoiner => "你已经在这个房间里了，在另一台设备上",
        _ when Enum.IsDefined(code) => "加入房间失败",
        _ => Reason.Of((int)code)
    };

    /// <summary>The line has broken. What no trying helps against is told.</summary>
    public void Lost(DisconnectCause cause)
    {
        Log.Message("Disconnected:" + cause);
        wait = TryAgain;
        if (cause is DisconnectCause.InvalidRegion or DisconnectCause.InvalidAuthentication) refused(Reason.IsBusy);
    }

    // ---- what the device remembers

    sealed record Memory(LobbyState State, Stay? Here, long When);

    /// <summary>Of each account its own: a second window with another one goes its own way.</summary>
    static string Key => "lobby/" + UserManager.Instance.ObjectId;

    public void Keep(Screen.Storage.Preferences device, LobbyState about)
    {
        if (UserManager.Instance.ObjectId != "") device.SetText(Key, JsonSerializer.Serialize(new Memory(about, Here, DateTimeUtil.GetSecondsTimestamp())));
    }

    /// <summary>What he was about when the game ended. Only in a match he is still expected after a minute.</summary>
    public static (LobbyState, Stay)? Recall(Screen.Storage.Preferences device)
    {
        const int PlaceWaits = 60, LongestMatch = 3600;
        try
        {
            return JsonSerializer.Deserialize<Memory?>(
                device.GetText(Key, "null")) is { Here: { } here, State: var state, When: var when } && state.Place == here.For
                && DateTimeUtil.GetSecondsTimestamp() - when < (state is LobbyState.Match ? LongestMatch : PlaceWaits) ? (state, here) : null;
        }
        catch (Exception fault) when (fault is JsonException or NotSupportedException) { return null; }         // written by another version
    }
}
