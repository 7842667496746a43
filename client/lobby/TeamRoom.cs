using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// The team room of up to three friends: its members, invitations, and the search that they start together.
/// </summary>
public sealed class TeamRoom(GameLobby lobby)
{
    const int Size = 3;

    /// <summary>Seconds after which a friend can be invited again, and after which an invitation expires.</summary>
    const float ReinviteDelay = 5, InvitationTimeout = 30;

    static UserManager Player => UserManager.Instance;

    /// <summary>Whether the player is in a search or a match.</summary>
    public bool isMatching => lobby.State is LobbyState.Search or LobbyState.Match;

    /// <summary>The team's search, or the match that it has found; null without a search.</summary>
    public RoomActivity? Activity => lobby.State switch
    {
        LobbyState.Search search => search.Activity,
        LobbyState.Match match => match.Activity,
        _ => null
    };

    /// <summary>Whether several friends search together.</summary>
    [PartnerApi] public bool IsTeamMatching => Activity is { IsTeam: true };

    /// <summary>A friend to invite as soon as there is a room.</summary>
    public FriendRecord? PendingInvitee { get; set; }

    /// <summary>
    /// Whether the team room is shown. During a search, the player can switch between it and the menu.
    /// </summary>
    public bool IsShown
    {
        get => lobby.State is LobbyState.Team || field && MatchMode.Of(lobby.Mode).HasTeamRoom && Activity != null;
        set;
    }

    /// <summary>Shows the room with empty seats. They are filled when the client has entered the room.</summary>
    public void Open()
    {
        IsShown = true;
        Array.Clear(Seats);
    }

    public static RoomOptions CreateOptions(MatchModeType mode) => new(MatchMode.Of(mode).HasTeamRoom ? Size : 1)
    {
        IsVisible = false,
        PlayerTtl = RoomNavigator.Settings.PlayerTtl,
        EmptyRoomTtl = RoomNavigator.Settings.EmptyRoomTtl,
        Properties = new() { { RoomProperties.RoomType, RoomProperties.TeamRoomType }, { RoomProperties.Mode, mode } }
    };

    /// <param name="isNewGuest">whether the player has accepted an invitation and enters for the first time</param>
    public void OnJoined(Online.Room room, bool isNewGuest)
    {
        if (isNewGuest && room.PlayerCount == 1) lobby.OnRefused("好友已解散该房间");
        else if (isNewGuest && room.Players.All(static player => player.IsLocal || IsStillPlaying(player)))
            lobby.OnRefused("该房间已开始游戏");
        // The connection may have failed before the room received these invitations.
        else if (invitations.Count > 0)
            room.SetProperties(new() { { RoomProperties.InvitedPlayers, [.. invitations.Keys] } });
    }

    /// <summary>Applies the room's current state, which may have changed while the client was offline.</summary>
    public void OnRoomChanged(Online.Room room, LobbyState.Team place)
    {
        string accountId = Player.ObjectId;
        string[] kickedPlayers = room.Properties.Get(RoomProperties.KickedPlayers);
        if (kickedPlayers.Contains(accountId))
        {
            room.SetProperties(new() { { RoomProperties.KickedPlayers,
                [.. kickedPlayers.Where(id => id != accountId)] } });
            lobby.OnRefused("由于您游戏未准备，已被踢出该房间");
            return;
        }
        SetPlayerInfos(room);
        if (place.Unready is { } unreadyFriends) ContinueWithout(unreadyFriends, place, room);
    }

    /// <summary>
    /// If the player leads the room, removes the friends who didn't confirm the last match. If there are none, starts
    /// another search as soon as all players have returned, even those who are briefly offline.
    /// </summary>
    void ContinueWithout(string[] unreadyFriends, LobbyState.Team place, Online.Room room)
    {
        if (unreadyFriends.Length == 0)
        {
            bool haveAllReturned = lobby.Facts.Seat is { Activity.Players.Length: 0 };
            if (IsLeader && haveAllReturned) StartSearch(room);
            return;
        }
        string[] remainingFriends = [.. unreadyFriends.Where(friend => room.FindPlayer(friend) != null)];
        bool mustRemove = remainingFriends.Except(room.Properties.Get(RoomProperties.KickedPlayers)).Any();
        // These friends can be invited again. Then they stay, even if another player leads the room.
        if (!mustRemove) lobby.Facts = lobby.Facts with { Place = place with { Unready = null } };
        else if (IsLeader) room.SetProperties(new() { { RoomProperties.KickedPlayers, remainingFriends } });
    }

    // ---- seats

    /// <param name="Absence">why the team waits for the player; empty if they are here</param>
    public sealed record Member(string UserId, string Name, bool IsMaster, string Absence);

    /// <summary>The members by seat; null for a free seat.</summary>
    public Member?[] Seats { get; } = new Member?[Size];

    /// <summary>Whether the player can start searches for the team.</summary>
    public bool IsLeader => MenuManager.IsMaster && lobby.State is LobbyState.Team;
    public bool CanStart => IsLeader && !UIMain.Client!.CurrentRoom!.Players.Any(IsStillPlaying);

    /// <summary>IDs of the friends for whom the leader waits before the next search.</summary>
    public string[] MissingFriends => !IsLeader ? []
        : [.. UIMain.Client!.CurrentRoom!.Players.Where(static player => !player.IsLocal && IsStillPlaying(player))
            .Select(static player => player.UserId)];

    /// <summary>
    /// Frees the seats of friends who stay in the last match or on its results. They can be invited again.
    /// </summary>
    public void RemoveMissingFriends()
    {
        if (lobby.RequireRoom() is { } room && MissingFriends is { Length: > 0 } friends)
            room.SetProperties(new() { { RoomProperties.KickedPlayers, friends } });
    }

    /// <summary>Returns whether a friend is online but hasn't returned from the last match.</summary>
    static bool IsStillPlaying(RoomPlayer player) =>
        !player.IsInactive && RoomProperties.IsPlaying(UIMain.Client!.CurrentRoom!.Properties, player.UserId);

    public void SetPlayerInfos(Online.Room room)
    {
        for (int i = 0; i < Seats.Length; i++)
            Seats[i] = room.FindPlayer(room.Properties.Get(RoomProperties.FriendSeats[i])) is not { } member ? null
                : new(member.UserId, member.NickName, member.IsMasterClient, GetAbsence(room, member));
    }

    static string GetAbsence(Online.Room room, RoomPlayer member) => member switch
    {
        { IsLocal: true } => "",
        _ when room.Properties.Get(RoomProperties.KickedPlayers).Contains(member.UserId) => "座位快空了",
        { IsInactive: true } => "离线",
        _ => IsStillPlaying(member) ? "还没回来" : ""
    };

    /// <summary>Returns the name of a team mate, who may be a friend of another member.</summary>
    public string NameOf(string player)
    {
        if (TapFriendsAPI.Instance.GetFriendInfo(player)?.User.Nickname is { Length: > 0 } name) return name;
        if (Array.Find(Seats, seat => seat?.UserId == player) is { Name.Length: > 0 } seat) return seat.Name;
        return Player.recentlyInfos.Find(recentPlayer => recentPlayer.User.Id == player)?.User.Nickname
            ?? MenuManager.Localization("好友1");
    }

    public static bool IsFriend(string userId) => TapFriendsAPI.Instance.GetFriendInfo(userId) != null;

    /// <summary>Returns the profile of any player; null if it can't be loaded.</summary>
    public static async Task<FriendRecord?> GetFriendUserInfo(string userId) =>
        TapFriendsAPI.Instance.GetFriendInfo(userId)
            ?? Player.recentlyInfos.Find(recentPlayer => recentPlayer.User.Id == userId)
            ?? await Cloud.TryRequest(() => TapFriendsAPI.Instance.SearchUserById(userId));

    // ---- search

    /// <summary>Starts a search for the whole team. Only the leader can do that.</summary>
    public void OnStartMatching()
    {
        if (lobby.RequireRoom() is { } room && CanStart) StartSearch(room);
    }

    /// <summary>
    /// Requests a search. It contains the number of the last search, so that the room ignores repeated requests.
    /// </summary>
    public static void StartSearch(Online.Room room) =>
        room.SetProperties(new() { { RoomProperties.IsSearching, true },
            { RoomProperties.SearchNumber, room.Properties.Get(RoomProperties.SearchNumber) } });

    /// <summary>Tells the player why the search has ended.</summary>
    /// <param name="obstacle">see <see cref="PlayerProperties.SearchObstacle"/></param>
    public void ReportSearchObstacle(string obstacle)
    {
        string[] parts = obstacle.Split('/');
        string accountId = parts[0];
        bool isOwn = accountId == Player.ObjectId;
        // The player has cancelled the search, or was away too long. The search itself reports the latter.
        if (isOwn && parts[1..] is [SearchObstacles.HasLeft]) return;
        if (lobby.Search is { } search) search.IsEndExplained = true;
        switch (parts[1..])
        {
            case [SearchObstacles.SearchesElsewhere] when isOwn:
                lobby.ShowToast("你在另一台设备上匹配了，这里的搜索已结束");
                break;
            case [SearchObstacles.PlaysElsewhere] when isOwn:
                lobby.ShowToast("你在另一台设备上还在对局，搜索结束了");
                break;
            case [SearchObstacles.PlaysElsewhere]:
                lobby.ShowToastWithName("{0}在另一台设备上还在对局，搜索结束了", NameOf(accountId));
                break;
            case [SearchObstacles.HasLeft or SearchObstacles.SearchesElsewhere]:
                lobby.ShowToastWithName("{0}不再匹配，搜索结束了", NameOf(accountId));
                break;
            case [SearchObstacles.IsSuspended, ..] when isOwn:
                _ = Cloud.RunAndLogErrors(lobby.ModeAccess.ShowSuspension);
                break;
            case [SearchObstacles.IsSuspended, var secondsText] when int.TryParse(secondsText, out int seconds):
                Show("{0}还要等{1}才能匹配", $"{seconds / 60:D2}:{seconds % 60:D2}");
                break;
            case [SearchObstacles.HasLittleCredit]:
                Show("{0}的信誉分不足，不能参加{1}", MenuManager.Localization(MatchMode.Of(lobby.Mode).Name));
                break;
            default: lobby.ShowToast("你还不能匹配，稍后再试"); break;
        }

        void Show(string term, string detail)
        {
            string name = Screen.Text.RichText.Escape(isOwn ? Player.UserName : NameOf(accountId));
            lobby.ShowRawToast(string.Format(MenuManager.Localization(term), $"[{name}]", detail));
        }
    }

    // ---- invitations

    /// <param name="SentTime">when the player has sent the invitation, in seconds of <see cref="App.Time"/></param>
    readonly record struct SentInvitation(Invitation Invitation, double SentTime);

    /// <summary>
    /// Open invitations to this room, by account ID. They are sent together, because friends receive only the last of
    /// several quick presence changes.
    /// </summary>
    readonly OrderedDictionary<string, SentInvitation> invitations = [];
    int invitationCount = Random.Shared.Next(1000);

    /// <summary>Whether the room has a free seat.</summary>
    public bool HasFreeSeat =>
        lobby.State is LobbyState.Team && lobby.Navigator.Room is { } room
            && room.PlayerCount < Size;

    /// <summary>Invites a friend, and allows them to enter the room.</summary>
    /// <returns>false if the friend's client has another version</returns>
    public bool Invite(FriendRecord friend)
    {
        if (friend.RichPresence?.GetValueOrDefault("appVersion") != MenuManager.matchVersion) return false;
        // Without a room, there is nothing to send. The caller would take false for a wrong version.
        if (lobby.Navigator is not { HasArrived: true, Membership.Room: var room }) return true;
        string id = friend.User.Id;
        // If the client is offline, OnJoined sends this later.
        lobby.Navigator.Room?.SetProperties(new() { { RoomProperties.InvitedPlayers, [id] } });
        invitations.Remove(id);
        invitationCount++;
        invitations[id] = new(new(room, id, (int)lobby.Mode, invitationCount), lobby.App!.Time);
        while (PresenceText.Length > Invitation.MaxLength) invitations.RemoveAt(0);
        SendInvitations();
        return true;
    }

    string PresenceText => Invitation.Join(invitations.Values.Select(static invitation => invitation.Invitation));

    void SendInvitations()
    {
        if (invitations.Count == 0) _ = TapFriendsAPI.Instance.ClearRichPresence(Invitation.Key);
        else _ = TapFriendsAPI.Instance.SetRichPresence(Invitation.Key, PresenceText);
    }

    public bool HasInvited(string friend) => invitations.ContainsKey(friend);
    public bool HasJustInvited(string friend) =>
        invitations.TryGetValue(friend, out var invitation) && lobby.App!.Time < invitation.SentTime + ReinviteDelay;

    /// <summary>Ends invitations that were accepted or have expired. Called for each rendered frame.</summary>
    public void Step()
    {
        for (int i = invitations.Count - 1; i >= 0; i--)
        {
            var (id, invitation) = invitations.GetAt(i);
            bool hasJoined = lobby.Navigator.Room?.FindPlayer(id) != null;
            if (!hasJoined && lobby.App!.Time < invitation.SentTime + InvitationTimeout) continue;
            CancelInvitation(id);
            if (!hasJoined) lobby.ShowToastWithName("{0}没有回应邀请", NameOf(id));
        }
    }

    /// <summary>Cancels an invitation.</summary>
    public void CancelInvitation(string friend)
    {
        if (invitations.Remove(friend)) SendInvitations();
    }

    /// <summary>Cancels all invitations.</summary>
    public void CancelAllInvitations()
    {
        if (invitations.Count == 0) return;
        invitations.Clear();
        SendInvitations();
    }
}
