using Velmora.Client.Core;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// Up to three friends who play together: who they are, and how they get from their room into the same match. What it looks
/// like is a screen's business.
/// </summary>
public sealed class TeamRoom(MenuManager lobby)
{
    static UserManager Player => UserManager.Instance;

    /// <summary>More than one of them searches; this player leads them.</summary>
    public bool IsTeamMatching { get; internal set; }
    public bool IsTeamMatchingAndHomeowner { get; private set; }

    /// <summary>They are looking for a match.</summary>
    public bool isMatching { get; private set; }

    /// <summary>The room that they come back to.</summary>
    public string roomName { get; private set; } = "";

    /// <summary>All who search together, and whom they follow; empty for the leader himself.</summary>
    public List<string> matchAllPlayerInfos { get; private set; } = [];
    public string leaderUserId { get; private set; } = "";

    /// <summary>The others and their ranks, for whom the leader keeps seats.</summary>
    public string[] expectedUsers { get; private set; } = [];
    public int[] playerQualifyingLevel { get; private set; } = [];

    /// <summary>Players of the last match who aren't back yet.</summary>
    public List<string> previousMatchAllPlayerInfos { get; } = [];

    /// <summary>He is invited as soon as there is a room.</summary>
    public FriendRecord? Wanted { get; set; }

    public bool IsShown { get; set; }

    /// <summary>In a room that isn't searching.</summary>
    public void Open()
    {
        IsShown = true;
        isMatching = IsTeamMatching = IsTeamMatchingAndHomeowner = false;
        (leaderUserId, expectedUsers, playerQualifyingLevel) = ("", [], []);
        lobby.PopUp.Hide();
        Array.Clear(Seats);
    }

    // ---- who sits where

    /// <param name="IsBack">false: he comes from the last match, but hasn't arrived yet</param>
    public sealed record Member(string UserId, string Name, bool IsMaster, bool IsBack);

    /// <summary>Null: the seat is free.</summary>
    public Member?[] Seats { get; } = new Member?[3];

    /// <summary>He has the button; while a team finds itself again after a match that was called off, nobody has.</summary>
    public bool Leads => MenuManager.IsMaster && !isMatching && !lobby.isRematch;
    public bool CanStart => Leads && previousMatchAllPlayerInfos.Count == 0;

    /// <summary>After each change of the room. While they search, all stay where they sat.</summary>
    internal void SetPlayerInfos()
    {
        if (isMatching)
        {
            if (Array.TrueForAll(Seats, static seat => seat == null))
                for (int i = 0; i < Seats.Length && i < matchAllPlayerInfos.Count; i++) Seats[i] = new(matchAllPlayerInfos[i], "", matchAllPlayerInfos[i] == leaderUserId, true);
            return;
        }
        if (MenuManager.Room is not { } room) return;
        for (int i = 0; i < Seats.Length; i++)
        {
            var member = room.Player(room.Properties.Get(InRoom.Seats[i]));
            Seats[i] = member == null ? null : new(member.UserId, member.NickName, member.IsMasterClient, true);
            if (member != null) previousMatchAllPlayerInfos.Remove(member.UserId);
        }
        foreach (string late in previousMatchAllPlayerInfos)
            if (Array.IndexOf(Seats, null) is >= 0 and var free) Seats[free] = new(late, "", false, false);
    }

    /// <summary>Friends who have gone, or do nothing any more, don't come back; nobody waits for them.</summary>
    public void ForgetLate()
    {
        if (previousMatchAllPlayerInfos.RemoveAll(static id => TapFriendsAPI.Instance.GetFriendInfo(id) is { } friend && !(friend.Online && friend.RichPresence?.ContainsKey("status") == true)) > 0) lobby.Tell();
    }

    public static bool IsFriend(string userId) => TapFriendsAPI.Instance.GetFriendInfo(userId) != null;

    /// <summary>Whoever it is; null when nobody can say.</summary>
    public static async Task<FriendRecord?> GetFriendUserInfo(string userId) =>
        TapFriendsAPI.Instance.GetFriendInfo(userId) ?? Player.recentlyInfos.Find(met => met.User.Id == userId) ?? await Cloud.OrNone(() => TapFriendsAPI.Instance.SearchUserById(userId));

    // ---- into the search, and out of it

    /// <summary>The leader's wish: all members hear it and begin.</summary>
    public void OnStartMatching()
    {
        if (MenuManager.Room is not { } room || !CanStart) return;
        GUISoundManager.Instance?.PlayCommonButtonClick();
        lobby.Send("StartMatching");
        matchAllPlayerInfos = [.. room.Players.Select(p => p.UserId)];
        room.SetProperties(new() { { InRoom.IsSearching, true }, { InRoom.LineUp, [.. matchAllPlayerInfos] }, { InRoom.Leader, Player.ObjectId } });
    }

    /// <summary>Out of this room and into the search.</summary>
    /// <param name="isReconnect">the others search already, as the given line-up</param>
    public void StartMatching(bool isReconnect, string[] lineUp, string leader)
    {
        if (isMatching || MenuManager.Room is not { } room) return;
        isMatching = true;
        if (isReconnect)
        {
            matchAllPlayerInfos = [.. lineUp];
            if (!matchAllPlayerInfos.Contains(Player.ObjectId))
            {
                isMatching = false;
                lobby.LeaveWith("该房间已开始匹配");
                return;
            }
            (IsTeamMatching, IsTeamMatchingAndHomeowner, leaderUserId) = (true, false, leader == Player.ObjectId ? "" : leader);
            lobby.BeginRejoin();
            roomName = lobby.Memory.TeamRoom is { Length: > 0 } known ? known : room.Name;
        }
        else
        {
            var others = room.Players.Where(p => !p.IsLocal).ToArray();
            matchAllPlayerInfos = [.. room.Players.Select(p => p.UserId)];
            (IsTeamMatching, IsTeamMatchingAndHomeowner) = (others.Length > 0, others.Length > 0 && MenuManager.IsMaster);
            leaderUserId = MenuManager.IsMaster ? "" : room.Master?.UserId ?? "";
            if (MenuManager.IsMaster) (expectedUsers, playerQualifyingLevel) = ([.. others.Select(p => p.UserId)], [.. others.Select(p => p.Properties.Get(InPlayer.Rank))]);
            roomName = room.Name;
        }
        string all = string.Join('&', matchAllPlayerInfos);
        (lobby.Memory.TeamRoom, lobby.Memory.LineUp, lobby.Memory.Leader) = (roomName, all, leaderUserId);
        lobby.LeaveForSearch();
        _ = Cloud.Alone(() => TapDataStorage.Instance.SetMatchingForm(roomName, IsTeamMatching, all, (int)lobby.modeType));
        lobby.PopUp.Show(lobby.SearchText(0, 1), OnMatchCancel, canCancel: false);
        lobby.PopUp.ToRoom = () => Look(atRoom: true);
        lobby.PopUp.ToLobby = () =>
        {
            GUISoundManager.Instance?.PlayBackReturnSound();
            Look(atRoom: false);
        };
        Look(atRoom: true);
    }

    /// <summary>While the search goes on the player may look round the menu, and come back.</summary>
    void Look(bool atRoom) => (IsShown, lobby.PopUp.HasLobbyReturn, lobby.PopUp.HasRoomReturn) = (atRoom, atRoom, !atRoom);

    /// <summary>Nobody would hear it between two rooms: there the search goes on.</summary>
    public void OnMatchCancel()
    {
        if (MenuManager.Room != null)
        {
            isMatching = false;
            lobby.PopUp.Hide();
        }
        lobby.OnMatchCancelClick();
    }

    /// <summary>The player goes home.</summary>
    public void Close()
    {
        (IsShown, Wanted) = (false, null);
        previousMatchAllPlayerInfos.Clear();
        (leaderUserId, expectedUsers, playerQualifyingLevel) = ("", [], []);
        lobby.LeaveTeamRoom();
    }

    /// <summary>Somebody else may still join.</summary>
    public bool HasRoom => !isMatching && MenuManager.Room is { } room && room.PlayerCount + previousMatchAllPlayerInfos.Count < Seats.Length;

    /// <summary>To a friend, who may join then.</summary>
    /// <returns>false: his game is of another version</returns>
    public bool Invite(FriendRecord friend)
    {
        if (friend.RichPresence?.GetValueOrDefault("appVersion") != MenuManager.matchVersion) return false;
        if (MenuManager.Room is not { } room) return true;
        string id = friend.User.Id;
        if (room.Properties.Get(InRoom.SentOut) is { Length: > 0 } sentOut) room.SetProperties(new() { { InRoom.SentOut, [.. sentOut.Where(listed => listed != id)] } });
        _ = TapFriendsAPI.Instance.SetRichPresence("inviteable", $"{room.Name}/{id}/{(int)lobby.modeType}");
        return true;
    }
}
