using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>Up to three friends who play together: who they are, and how they get from their room into the same match.</summary>
public sealed class TeamRoom(GameLobby lobby)
{
    const int Size = 3, MostMissed = 5;

    /// <summary>Seconds after which a friend can be invited again, and after which an invitation counts as unanswered.</summary>
    const float AskAgain = 5, Patience = 30;

    static UserManager Player => UserManager.Instance;

    /// <summary>The friends look for a match, or play it.</summary>
    public bool isMatching => lobby.State is LobbyState.Search or LobbyState.Match;

    public Party? Party => lobby.State switch { LobbyState.Search search => search.Party, LobbyState.Match match => match.Party, _ => null };

    /// <summary>Several friends search together.</summary>
    [PartnerApi] public bool IsTeamMatching => Party is { IsTeam: true };

    /// <summary>Friends from the last search or match who aren't back yet, and the room where that was.</summary>
    public List<string> previousMatchAllPlayerInfos { get; } = [];
    string last = "";

    /// <summary>How often in a row each of them was found in no room. On the way between rooms that is normal.</summary>
    readonly Dictionary<string, int> missed = [];

    /// <summary>Friends who weren't ready for the last match. The room has yet to be told.</summary>
    string[] late = [];

    /// <summary>A friend to invite as soon as there is a room.</summary>
    public FriendRecord? PendingInvitee { get; set; }

    /// <summary>Whether the team room is shown. During a search the player may look at the menu, and come back.</summary>
    public bool IsShown { get => lobby.State is LobbyState.Team || field && Party != null; set; }

    /// <summary>Begins with an empty room.</summary>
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

    /// <summary>Notes where the player comes from, for whom the room waits, and who may not stay.</summary>
    public void SetPreviousRoom(string room, IEnumerable<string> friends, string[] late)
    {
        (last, this.late) = (room, late);
        missed.Clear();
        previousMatchAllPlayerInfos.Clear();
        previousMatchAllPlayerInfos.AddRange(friends.Where(id => id != Player.ObjectId && !late.Contains(id)));
    }

    /// <summary>Returns how to open the room. The first friend to come back may find it closed, and opens it for the others.</summary>
    public RoomOptions Options(MatchModeType mode) => new(Size)
    {
        IsVisible = false, PlayerTtl = RoomNavigator.Settings.PlayerTtl, EmptyRoomTtl = RoomNavigator.Settings.EmptyRoomTtl,
        Properties = new() { { RoomProperties.RoomType, RoomProperties.TeamRoomType }, { RoomProperties.Mode, mode },
            { RoomProperties.Invited, [.. previousMatchAllPlayerInfos] } }
    };

    public void OnJoined(Online.Room room)
    {
        UIMain.Client!.LocalPlayer.SetProperties(new()
        {
            { PlayerProperties.SuspendedUntil, Player.SuspensionTime > 0 ? DateTimeUtil.GetSecondsTimestamp() + (long)Player.SuspensionTime : 0L },
            { PlayerProperties.Credit, Player.CreditScore },
            { PlayerProperties.AvatarUrl, Player.Avatar }, { PlayerProperties.MatchesPlayed, Player.totalField },
            { PlayerProperties.Rank, Player.qualifyingLevel }
        });
        // The connection may have broken before the room knew of them.
        if (called.Count > 0) room.SetProperties(new() { { RoomProperties.Invited, [.. called.Keys] } });
    }

    /// <summary>Takes over how the room is. It may have gone on without the player.</summary>
    public void OnRoomChanged(Online.Room room, LobbyState.Team state)
    {
        var has = room.Properties;
        string me = Player.ObjectId;
        string[] sentOut = has.Get(RoomProperties.KickedPlayers);
        if (sentOut.Contains(me))
        {
            room.SetProperties(new() { { RoomProperties.KickedPlayers, [.. sentOut.Where(id => id != me)] } });
            lobby.Handle(new Rejected("由于您游戏未准备，已被踢出该房间"));
        }
        else if (has.Get(RoomProperties.HasStarted)) lobby.Handle(new Rejected("该房间已开始游戏"));
        else if (state.IsGuest && !has.Get(RoomProperties.IsSearching) && room.PlayerCount == 1 && Array.TrueForAll(Seats, static seat => seat == null))
            lobby.Handle(new Rejected("好友已解散该房间"));
        else if (has.Get(RoomProperties.IsSearching) && (state.Ended == 0 || has.Get(RoomProperties.SearchNumber) > state.Ended))
        {
            var party = new Party(room.Name, has.Get(RoomProperties.SearchingPlayers), has.Get(RoomProperties.SearchLeader));
            lobby.Handle(new PartySearchStarted(party, has.Get(RoomProperties.SearchNumber)));
            if (party.Leader != me && lobby.State is LobbyState.Search) lobby.ShowToastWithName("{0}开始匹配了", NameOf(party.Leader));
        }
        else
        {
            var news = new Properties();
            if (has.Get(RoomProperties.IsSearching))
                news = new() { { RoomProperties.IsSearching, false }, { RoomProperties.SearchNumber, has.Get(RoomProperties.SearchNumber) } };
            else if (state.Ended > 0) lobby.Handle(new PartySearchStopped());
            if (late.Length > 0) news.Add(RoomProperties.KickedPlayers, late);
            late = [];
            if (news.Count > 0) room.SetProperties(news);
            SetPlayerInfos(room);
        }
    }

    // ---- who sits where

    /// <param name="IsBack">false: the player hasn't come back yet, or has no connection</param>
    public sealed record Member(string UserId, string Name, bool IsMaster, bool IsBack);

    /// <summary>Null: the seat is free. The seats stay the same during a search.</summary>
    public Member?[] Seats { get; } = new Member?[Size];

    /// <summary>The player has the start button.</summary>
    public bool IsLeader => MenuManager.IsMaster && lobby.State is LobbyState.Team;
    public bool CanStart => IsLeader && previousMatchAllPlayerInfos.Count == 0;

    void SetPlayerInfos(Online.Room room)
    {
        for (int i = 0; i < Seats.Length; i++)
        {
            var member = room.FindPlayer(room.Properties.Get(RoomProperties.FriendSeats[i]));
            Seats[i] = member == null ? null : new(member.UserId, member.NickName, member.IsMasterClient, !member.IsInactive);
            if (member != null) previousMatchAllPlayerInfos.Remove(member.UserId);
        }
        foreach (string late in previousMatchAllPlayerInfos)
            if (Array.IndexOf(Seats, null) is >= 0 and var free) Seats[free] = new(late, "", false, false);
    }

    /// <summary>Returns the name of a player in the team, who may be a friend's friend.</summary>
    public string NameOf(string player) => TapFriendsAPI.Instance.GetFriendInfo(player)?.User.Nickname is { Length: > 0 } name ? name
        : Array.Find(Seats, seat => seat?.UserId == player) is { Name.Length: > 0 } seat
            ? seat.Name : Player.recentlyInfos.Find(met => met.User.Id == player)?.User.Nickname ?? MenuManager.Localization("好友1");

    /// <summary>Fills the seats of a player who comes back into a search.</summary>
    public void SeatParty(Party party)
    {
        if (Array.TrueForAll(Seats, static seat => seat == null))
            for (int i = 0; i < Seats.Length && i < party.All.Length; i++) Seats[i] = new(party.All[i], "", party.All[i] == party.Leader, true);
    }

    /// <summary>Shows which friends have no connection during a search.</summary>
    public void UpdateDisconnected(Online.Room room)
    {
        for (int i = 0; i < Seats.Length; i++)
            if (Seats[i] is { } seat) Seats[i] = seat with { IsBack = !SearchProgress.IsAway(room.FindPlayer(seat.UserId)) };
    }

    /// <summary>Asks where the missing friends are. The room stops waiting for those who are neither there nor here.</summary>
    public void ForgetLate()
    {
        if (previousMatchAllPlayerInfos.Count > 0) UIMain.Client?.FindFriends([.. previousMatchAllPlayerInfos]);
    }

    public void OnPlayersFound(IReadOnlyList<FoundPlayer> players)
    {
        foreach (var player in players)
            missed[player.UserId] =
                player.Room != "" && (player.Room == last || player.Room == lobby.Navigator.Here?.Room) ? 0 : missed.GetValueOrDefault(player.UserId) + 1;
        if (previousMatchAllPlayerInfos.RemoveAll(id => missed.GetValueOrDefault(id) >= MostMissed) == 0) return;
        if (lobby.State is LobbyState.Team && lobby.Navigator.Room is { } room) SetPlayerInfos(room);
        lobby.NotifyChanged();
    }

    public static bool IsFriend(string userId) => TapFriendsAPI.Instance.GetFriendInfo(userId) != null;

    /// <summary>Returns the profile of any player; null if it can't be read.</summary>
    public static async Task<FriendRecord?> GetFriendUserInfo(string userId) =>
        TapFriendsAPI.Instance.GetFriendInfo(userId) ?? Player.recentlyInfos.Find(met => met.User.Id == userId)
            ?? await Cloud.OrDefault(() => TapFriendsAPI.Instance.SearchUserById(userId));

    // ---- into the search

    /// <summary>Begins a search for all in the room. Only the leader can.</summary>
    public void OnStartMatching()
    {
        if (lobby.RequireRoom() is not { } room || !CanStart) return;
        if (!HasHindered(room)) room.SetProperties(new() { { RoomProperties.IsSearching, true } });
    }

    /// <summary>Returns whether a member may not search, and tells all in the room why. No search begins then.</summary>
    bool HasHindered(Online.Room room)
    {
        long now = DateTimeUtil.GetSecondsTimestamp();
        bool isAny = false;
        foreach (var member in room.Players)
        {
            long left = member.Properties.Get(PlayerProperties.SuspendedUntil) - now;
            string? reason = left > 0 ? "wait/" + left : MatchMode.Of(lobby.Mode).AcceptsCredit(member.Properties.Get(PlayerProperties.Credit))
                ? null : "credit";
            if (reason == null) continue;
            isAny = true;
            RoomMessages.Say(PlayerProperties.SearchObstacle, $"{member.UserId}/{reason}");
        }
        return isAny;
    }

    /// <param name="said">the account, and the reason</param>
    public void ReportSearchObstacle(string said)
    {
        string[] parts = said.Split('/');
        if (parts is [var accountId, "wait", var left] && int.TryParse(left, out int seconds))
            Say("{0}还要等{1}才能匹配", accountId, $"{seconds / 60:D2}:{seconds % 60:D2}");
        else if (parts is [var other, "credit"]) Say("{0}的信誉分不足，不能参加{1}", other, MenuManager.Localization(MatchMode.Of(lobby.Mode).Name));

        void Say(string term, string player, string what)
        {
            string name = Screen.Text.RichText.Escape(player == Player.ObjectId ? Player.UserName : NameOf(player));
            lobby.ShowRawToast(string.Format(MenuManager.Localization(term), $"[{name}]", what));
        }
    }

    // ---- invitations

    /// <param name="Invitation">what the friend's client reads</param>
    readonly record struct SentInvitation(Invitation Invitation, double When);

    /// <summary>
    /// Open invitations into this room. All are sent together: if several presences follow quickly, friends receive the last one.
    /// </summary>
    readonly OrderedDictionary<string, SentInvitation> called = [];
    int calls = Random.Shared.Next(1000);

    /// <summary>The room has a free seat.</summary>
    public bool HasRoom => lobby.State is LobbyState.Team && lobby.Navigator.Room is { } room && room.PlayerCount + previousMatchAllPlayerInfos.Count < Size;

    /// <summary>Invites a friend, who may enter then.</summary>
    /// <returns>false: the friend's client has another version</returns>
    public bool Invite(FriendRecord friend)
    {
        if (friend.RichPresence?.GetValueOrDefault("appVersion") != MenuManager.matchVersion) return false;
        if (lobby.Navigator is not { HasArrived: true, Here.Room: var room }) return true;
        string id = friend.User.Id;
        lobby.Navigator.Room?.SetProperties(new() { { RoomProperties.Invited, [id] } });              // without a connection the room hears that later
        called.Remove(id);
        called[id] = new(new(room, id, (int)lobby.Mode, ++calls), lobby.App!.Time);
        while (Calls.Length > Invitation.MaxLength) called.RemoveAt(0);
        TellCalls();
        return true;
    }

    string Calls => Invitation.Join(called.Values.Select(static call => call.Invitation));

    void TellCalls() => _ = called.Count == 0
        ? TapFriendsAPI.Instance.ClearRichPresence(Invitation.Key) : TapFriendsAPI.Instance.SetRichPresence(Invitation.Key, Calls);

    public bool HasInvited(string friend) => called.ContainsKey(friend);
    public bool HasJustInvited(string friend) => called.TryGetValue(friend, out var call) && lobby.App!.Time < call.When + AskAgain;

    /// <summary>Called once a rendered frame. Ends invitations that were accepted, or not answered.</summary>
    public void Step()
    {
        for (int i = called.Count - 1; i >= 0; i--)
        {
            var (id, call) = called.GetAt(i);
            bool isHere = lobby.Navigator.Room?.FindPlayer(id) != null;
            if (!isHere && lobby.App!.Time < call.When + Patience) continue;
            CancelInvitation(id);
            if (!isHere) lobby.ShowToastWithName("{0}没有回应邀请", NameOf(id));
        }
    }

    /// <summary>Takes an invitation back.</summary>
    public void CancelInvitation(string friend)
    {
        if (called.Remove(friend)) TellCalls();
    }

    /// <summary>Takes all invitations back.</summary>
    public void CancelInvitation()
    {
        if (called.Count == 0) return;
        called.Clear();
        TellCalls();
    }
}
