using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// The team room of up to three friends: its members, invitations, and the search that they start together.
/// </summary>
public sealed class TeamRoom(GameLobby lobby)
{
    const int Size = 3, MaxMisses = 5;

    /// <summary>Seconds after which a friend can be invited again, and after which an invitation expires.</summary>
    const float ReinviteDelay = 5, InvitationTimeout = 30;

    static UserManager CurrentUser => UserManager.Instance;

    /// <summary>Whether the team searches for a match or plays one.</summary>
    public bool isMatching => lobby.State is LobbyState.Search or LobbyState.Match;

    public Party? Party => lobby.State switch
    {
        LobbyState.Search search => search.Party,
        LobbyState.Match match => match.Party,
        _ => null
    };

    /// <summary>Whether several friends search together.</summary>
    [PartnerApi] public bool IsTeamMatching => Party is { IsTeam: true };

    /// <summary>The IDs of friends from the last search or match who haven't returned yet.</summary>
    public List<string> previousMatchAllPlayerInfos { get; } = [];
    /// <summary>The room of that search or match.</summary>
    string previousRoom = "";

    /// <summary>
    /// How often in a row each of these friends was found in no room. That is normal for a moment, while they change
    /// rooms.
    /// </summary>
    readonly Dictionary<string, int> missed = [];

    /// <summary>
    /// Friends who weren't ready for the last match. The room is told to remove them as soon as the player is there.
    /// </summary>
    string[] late = [];

    /// <summary>A friend to invite as soon as there is a room.</summary>
    public FriendRecord? PendingInvitee { get; set; }

    /// <summary>
    /// Whether the team room is shown. During a search, the player can switch between it and the menu.
    /// </summary>
    public bool IsShown { get => lobby.State is LobbyState.Team || field && Party != null; set; }

    /// <summary>Shows the room, with empty seats at first.</summary>
    public void Open()
    {
        IsShown = true;
        Array.Clear(Seats);
    }

    public void Forget()
    {
        (PendingInvitee, late) = (null, []);
        previousMatchAllPlayerInfos.Clear();
    }

    /// <summary>
    /// Stores from which room the player returns, for which friends the team waits, and who must leave it.
    /// </summary>
    public void SetPreviousRoom(string room, IEnumerable<string> friends, string[] late)
    {
        (previousRoom, this.late) = (room, late);
        missed.Clear();
        previousMatchAllPlayerInfos.Clear();
        previousMatchAllPlayerInfos.AddRange(friends.Where(id => id != CurrentUser.ObjectId && !late.Contains(id)));
    }

    /// <summary>
    /// Returns the options for the team room. It may close during a match. Then the first friend who returns creates it
    /// again.
    /// </summary>
    public RoomOptions Options(MatchModeType mode) => new(Size)
    {
        IsVisible = false,
        PlayerTtl = RoomNavigator.Settings.PlayerTtl,
        EmptyRoomTtl = RoomNavigator.Settings.EmptyRoomTtl,
        Properties = new() { { RoomProperties.RoomType, RoomProperties.TeamRoomType }, { RoomProperties.Mode, mode },
            { RoomProperties.Invited, [.. previousMatchAllPlayerInfos] } }
    };

    public void OnJoined(Online.Room room)
    {
        UIMain.Client!.LocalPlayer.SetProperties(new()
        {
            { PlayerProperties.SuspendedUntil,
                CurrentUser.SuspensionTime > 0 ? DateTimeUtil.GetSecondsTimestamp() + (long)CurrentUser.SuspensionTime
                    : 0L },
            { PlayerProperties.Credit, CurrentUser.CreditScore },
            { PlayerProperties.AvatarUrl, CurrentUser.Avatar },
            { PlayerProperties.MatchesPlayed, CurrentUser.totalField },
            { PlayerProperties.Rank, CurrentUser.qualifyingLevel }
        });
        // The connection may have failed before the room received these invitations.
        if (invitations.Count > 0) room.SetProperties(new() { { RoomProperties.Invited, [.. invitations.Keys] } });
    }

    /// <summary>Applies the room's current state, which may have changed while the client was offline.</summary>
    public void OnRoomChanged(Online.Room room, LobbyState.Team state)
    {
        var properties = room.Properties;
        string accountId = CurrentUser.ObjectId;
        string[] sentOut = properties.Get(RoomProperties.KickedPlayers);
        if (sentOut.Contains(accountId))
        {
            room.SetProperties(new() { { RoomProperties.KickedPlayers, [.. sentOut.Where(id => id != accountId)] } });
            lobby.Handle(new Rejected("由于您游戏未准备，已被踢出该房间"));
        }
        else if (properties.Get(RoomProperties.HasStarted)) lobby.Handle(new Rejected("该房间已开始游戏"));
        else if (state.IsGuest && !properties.Get(RoomProperties.IsSearching) && room.PlayerCount == 1
            && Array.TrueForAll(Seats, static seat => seat == null))
            lobby.Handle(new Rejected("好友已解散该房间"));
        else if (properties.Get(RoomProperties.IsSearching)
            && (state.Ended == 0 || properties.Get(RoomProperties.SearchNumber) > state.Ended))
        {
            var party = new Party(room.Name, properties.Get(RoomProperties.SearchingPlayers),
                properties.Get(RoomProperties.SearchLeader));
            lobby.Handle(new PartySearchStarted(party, properties.Get(RoomProperties.SearchNumber)));
            if (party.Leader != accountId && lobby.State is LobbyState.Search)
                lobby.ShowToastWithName("{0}开始匹配了", NameOf(party.Leader));
        }
        else
        {
            var changes = new Properties();
            if (properties.Get(RoomProperties.IsSearching))
                changes = new() { { RoomProperties.IsSearching, false },
                    { RoomProperties.SearchNumber, properties.Get(RoomProperties.SearchNumber) } };
            else if (state.Ended > 0) lobby.Handle(new PartySearchStopped());
            if (late.Length > 0) changes.Add(RoomProperties.KickedPlayers, late);
            late = [];
            if (changes.Count > 0) room.SetProperties(changes);
            SetPlayerInfos(room);
        }
    }

    // ---- seats

    /// <param name="IsBack">false if the player hasn't returned yet or is offline</param>
    public sealed record Member(string UserId, string Name, bool IsMaster, bool IsBack);

    /// <summary>The members by seat; null for a free seat. Seats don't change during a search.</summary>
    public Member?[] Seats { get; } = new Member?[Size];

    /// <summary>Whether the player can start searches for the team.</summary>
    public bool IsLeader => MenuManager.IsMaster && lobby.State is LobbyState.Team;
    public bool CanStart => IsLeader && previousMatchAllPlayerInfos.Count == 0;

    void SetPlayerInfos(Online.Room room)
    {
        for (int i = 0; i < Seats.Length; i++)
        {
            var member = room.FindPlayer(room.Properties.Get(RoomProperties.FriendSeats[i]));
            Seats[i] = member == null
                ? null : new(member.UserId, member.NickName, member.IsMasterClient, !member.IsInactive);
            if (member != null) previousMatchAllPlayerInfos.Remove(member.UserId);
        }
        foreach (string late in previousMatchAllPlayerInfos)
            if (Array.IndexOf(Seats, null) is >= 0 and var free) Seats[free] = new(late, "", false, false);
    }

    /// <summary>Returns the name of a team mate, who needn't be the player's own friend.</summary>
    public string NameOf(string player)
    {
        if (TapFriendsAPI.Instance.GetFriendInfo(player)?.User.Nickname is { Length: > 0 } name) return name;
        if (Array.Find(Seats, seat => seat?.UserId == player) is { Name.Length: > 0 } seat) return seat.Name;
        return CurrentUser.recentlyInfos.Find(met => met.User.Id == player)?.User.Nickname
            ?? MenuManager.Localization("好友1");
    }

    /// <summary>Fills the empty seats when the player returns to a running search.</summary>
    public void SeatParty(Party party)
    {
        if (Array.TrueForAll(Seats, static seat => seat == null))
            for (int i = 0; i < Seats.Length && i < party.All.Length; i++)
                Seats[i] = new(party.All[i], "", party.All[i] == party.Leader, true);
    }

    /// <summary>Marks friends who are offline during a search.</summary>
    public void UpdateDisconnected(Online.Room room)
    {
        for (int i = 0; i < Seats.Length; i++)
            if (Seats[i] is { } seat)
                Seats[i] = seat with { IsBack = !SearchProgress.IsAway(room.FindPlayer(seat.UserId)) };
    }

    /// <summary>
    /// Asks the server where the missing friends are. The team stops waiting for those who are neither in the previous
    /// room nor in this one.
    /// </summary>
    public void ForgetLate()
    {
        if (previousMatchAllPlayerInfos.Count > 0) UIMain.Client?.FindFriends([.. previousMatchAllPlayerInfos]);
    }

    public void OnPlayersFound(IReadOnlyList<FoundPlayer> players)
    {
        foreach (var player in players)
            missed[player.UserId] =
                player.Room != "" && (player.Room == previousRoom || player.Room == lobby.Navigator.Here?.Room)
                    ? 0 : missed.GetValueOrDefault(player.UserId) + 1;
        if (previousMatchAllPlayerInfos.RemoveAll(id => missed.GetValueOrDefault(id) >= MaxMisses) == 0) return;
        if (lobby.State is LobbyState.Team && lobby.Navigator.Room is { } room) SetPlayerInfos(room);
        lobby.NotifyChanged();
    }

    public static bool IsFriend(string userId) => TapFriendsAPI.Instance.GetFriendInfo(userId) != null;

    /// <summary>Returns the profile of any player; null if it can't be loaded.</summary>
    public static async Task<FriendRecord?> GetFriendUserInfo(string userId) =>
        TapFriendsAPI.Instance.GetFriendInfo(userId) ?? CurrentUser.recentlyInfos.Find(met => met.User.Id == userId)
            ?? await Cloud.OrDefault(() => TapFriendsAPI.Instance.SearchUserById(userId));

    // ---- search

    /// <summary>Starts a search for the whole team. Only the leader can do that.</summary>
    public void OnStartMatching()
    {
        if (lobby.RequireRoom() is not { } room || !CanStart) return;
        if (!ReportObstacles(room)) room.SetProperties(new() { { RoomProperties.IsSearching, true } });
    }

    /// <summary>Returns whether any member can't search now, and tells the whole team why.</summary>
    bool ReportObstacles(Online.Room room)
    {
        long now = DateTimeUtil.GetSecondsTimestamp();
        bool isAny = false;
        foreach (var member in room.Players)
        {
            long left = member.Properties.Get(PlayerProperties.SuspendedUntil) - now;
            string? reason = null;
            if (left > 0) reason = "wait/" + left;
            else if (!MatchMode.Of(lobby.Mode).AcceptsCredit(member.Properties.Get(PlayerProperties.Credit)))
                reason = "credit";
            if (reason == null) continue;
            isAny = true;
            RoomMessages.Send(PlayerProperties.SearchObstacle, $"{member.UserId}/{reason}");
        }
        return isAny;
    }

    /// <param name="obstacle">the account ID and the reason, separated by a slash</param>
    public void ReportSearchObstacle(string obstacle)
    {
        string[] parts = obstacle.Split('/');
        if (parts is [var accountId, "wait", var left] && int.TryParse(left, out int seconds))
            Show("{0}还要等{1}才能匹配", accountId, $"{seconds / 60:D2}:{seconds % 60:D2}");
        else if (parts is [var other, "credit"])
            Show("{0}的信誉分不足，不能参加{1}", other, MenuManager.Localization(MatchMode.Of(lobby.Mode).Name));

        void Show(string term, string player, string detail)
        {
            string name = Screen.Text.RichText.Escape(player == CurrentUser.ObjectId
                ? CurrentUser.UserName : NameOf(player));
            lobby.ShowRawToast(string.Format(MenuManager.Localization(term), $"[{name}]", detail));
        }
    }

    // ---- invitations

    /// <param name="Invitation">what the friend's client reads</param>
    readonly record struct SentInvitation(Invitation Invitation, double When);

    /// <summary>
    /// Open invitations to this room, by account ID. They are sent together, because friends receive only the last of
    /// several quick presence changes.
    /// </summary>
    readonly OrderedDictionary<string, SentInvitation> invitations = [];
    int invitationCount = Random.Shared.Next(1000);

    /// <summary>Whether the room has a free seat.</summary>
    public bool HasRoom =>
        lobby.State is LobbyState.Team && lobby.Navigator.Room is { } room
            && room.PlayerCount + previousMatchAllPlayerInfos.Count < Size;

    /// <summary>Invites a friend, and allows them to enter the room.</summary>
    /// <returns>false if the friend's client has another version</returns>
    public bool Invite(FriendRecord friend)
    {
        if (friend.RichPresence?.GetValueOrDefault("appVersion") != MenuManager.matchVersion) return false;
        if (lobby.Navigator is not { HasArrived: true, Here.Room: var room }) return true;
        string id = friend.User.Id;
        // Repeated in OnJoined if the client is offline.
        lobby.Navigator.Room?.SetProperties(new() { { RoomProperties.Invited, [id] } });
        invitations.Remove(id);
        invitations[id] = new(new(room, id, (int)lobby.Mode, ++invitationCount), lobby.App!.Time);
        while (PresenceText.Length > Invitation.MaxLength) invitations.RemoveAt(0);
        SendInvitations();
        return true;
    }

    string PresenceText => Invitation.Join(invitations.Values.Select(static invitation => invitation.Invitation));

    void SendInvitations() => _ = invitations.Count == 0
        ? TapFriendsAPI.Instance.ClearRichPresence(Invitation.Key)
        : TapFriendsAPI.Instance.SetRichPresence(Invitation.Key, PresenceText);

    public bool HasInvited(string friend) => invitations.ContainsKey(friend);
    public bool HasJustInvited(string friend) =>
        invitations.TryGetValue(friend, out var invitation) && lobby.App!.Time < invitation.When + ReinviteDelay;

    /// <summary>Ends invitations that were accepted or have expired. Called for each rendered frame.</summary>
    public void Step()
    {
        for (int i = invitations.Count - 1; i >= 0; i--)
        {
            var (id, invitation) = invitations.GetAt(i);
            bool isHere = lobby.Navigator.Room?.FindPlayer(id) != null;
            if (!isHere && lobby.App!.Time < invitation.When + InvitationTimeout) continue;
            CancelInvitation(id);
            if (!isHere) lobby.ShowToastWithName("{0}没有回应邀请", NameOf(id));
        }
    }

    /// <summary>Cancels an invitation.</summary>
    public void CancelInvitation(string friend)
    {
        if (invitations.Remove(friend)) SendInvitations();
    }

    /// <summary>Cancels all invitations.</summary>
    public void CancelInvitation()
    {
        if (invitations.Count == 0) return;
        invitations.Clear();
        SendInvitations();
    }
}
