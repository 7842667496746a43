/*
 * Shows two lists of players and lets the user invite friends, chat, open a player's card or
 * request friendship. Refresh copies both lists from the player's data, sets the row counts and
 * has the rows drawn again through ShowFriend and ShowRecentPlayer, which look their entry up by
 * index. Taps use the same index, so rows and copies must change together. OnUpdate repeats this
 * about once a second while also sending an invitation that waits for a free seat, and actions
 * that change a row's look call Refresh themselves.
 */
using Velmora.Client.Social;

namespace Velmora.Client.Lobby;

/// <summary>
/// The lists beside the team room: friends whom the player can invite, and players from recent matches.
/// </summary>
sealed class InviteFriends : Component
{
    const float RefreshInterval = 1;

    /// <summary>Moves the lines of a friend without a rank to the middle of the row.</summary>
    const float UnrankedOffset = 18;

    /// <summary>The lists of friends and of players from recent matches.</summary>
    [Id] readonly ScrollList friendsParent = null!, recentlyParent = null!;
    [Id] readonly Node emptyFriends = null!;

    /// <summary>
    /// Account IDs asked for friendship from here. Nothing removes them, so their add button stays
    /// hidden as long as this component lives.
    /// </summary>
    readonly HashSet<string> requestedIds = [];

    /// <summary>
    /// The friends and recent players in the rows. They are copies, because the player's lists may change before a tap.
    /// </summary>
    readonly List<FriendRecord> friends = [], recentPlayers = [];
    Pages pages = null!;

    /// <summary>Seconds until the next refresh.</summary>
    float updateStatusCd;

    static UserManager Player => UserManager.Instance;
    static MenuManager Menu => MenuManager.Instance!;

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        // The order matters: Refresh takes tab 0 for the friends and any other for the recent
        // players.
        pages = new(Node, ["friendsToggle", "recentlyToggle"], ["friendsParent", "recentlyParent"]);
        pages.Changed += _ => Refresh();
        friendsParent.Bind = ShowFriend;
        friendsParent.OnTap(i => Invite(friends[i]), "inviteBtn");
        friendsParent.OnTap(i => Panel.GetOrCreate<ChatView>(Scene).Show(friends[i].User.Id), "chatBtn");
        friendsParent.OnTap(i => ShowCard(friends[i], friendsParent.GetEntryCentre(i)), "avatarImg");
        recentlyParent.OnTap(i => ShowCard(recentPlayers[i], recentlyParent.GetEntryCentre(i)), "avatarImg");
        recentlyParent.Bind = ShowRecentPlayer;
        recentlyParent.OnTap(i => RequestFriendship(recentPlayers[i].User.Id), "addFriendBtn");
    }

    protected override void OnShow()
    {
        pages.Show(0);
        Refresh();
        Menu.needUpdateFriendList = true;
        _ = Cloud.RunAndLogErrors(TapFriendsAPI.Instance.ReloadFriends);
    }

    protected override void OnHide() => Menu.needUpdateFriendList = false;

    protected override void OnUpdate(float time)
    {
        // Checked at every update, ahead of the timer. The invitee is cleared before the call, so
        // one request leads to one attempt, even if Invite refuses it.
        if (Menu.Team is { HasFreeSeat: true, PendingInvitee: { } friend } team)
        {
            team.PendingInvitee = null;
            Invite(friend);
        }
        updateStatusCd -= time;
        if (updateStatusCd > 0) return;
        // The timer is set anew, not added to, so an overshoot is dropped: with updates 0.3 s
        // apart, a refresh comes at every fourth, after 1.2 s.
        updateStatusCd = RefreshInterval;
        Menu.needUpdateFriendList = true;                  // a page that has closed may have reset it
        Refresh();
    }

    public void Refresh()
    {
        friends.Clear();
        friends.AddRange(Player.friendInfos);
        recentPlayers.Clear();
        recentPlayers.AddRange(Player.recentlyInfos);
        (friendsParent.Count, recentlyParent.Count) = (friends.Count, recentPlayers.Count);
        // An empty friend list counts as empty only once the friends are known, so the hint
        // doesn't appear while they are still loading.
        emptyFriends.Visible = pages.SelectedTab == 0 ? Player.areFriendsKnown && friends.Count == 0
            : recentPlayers.Count == 0;
        if (emptyFriends.Visible)
            emptyFriends.Find<Widget>("line").Text =
                MenuManager.Localization(pages.SelectedTab == 0 ? "还没有好友，点空位找人一起玩" : "和你打过一场的玩家会在这里");
        friendsParent.Refresh();
        recentlyParent.Refresh();
    }

    void ShowFriend(Node row, int i)
    {
        var friend = friends[i];
        string id = friend.User.Id;
        var member = MenuManager.Room?.FindPlayer(id);
        // An invitation to a friend who has gone offline no longer counts here, so the row shows
        // the ordinary status again.
        bool isMember = member != null, isInvited = friend.Online && Menu.Team.HasInvited(id);
        row.Find<Widget>("nameTxt").Text = FriendStatus.FormatName(friend);
        var face = row.Find<Widget>("avatarImg");
        face.ShowAvatar(friend.User.Avatar);
        face.Alpha = friend.Online ? 1 : .5f;
        int level = Player.RankOf(id);
        var status = row.Find<Widget>("statusTxt");
        row.Find("lines").Position.Y = level == 0 ? UnrankedOffset : 0;
        row.Find<Widget>("rankIcon").ShowRank(level);
        // Level 0 means no rank, and names are counted from 0: level 1 asks for name 0.
        row.Find<Widget>("rank").Text = level == 0 ? ""
            : Player.GetQualifyingLevelName(level - 1, isHomePage: false);
        // Inactivity in the room comes first, whatever the friend's own status or an invitation
        // would say.
        if (member is { IsInactive: true }) status.Text = FriendStatus.FormatPresence(false);
        else status.Text = isInvited ? MenuManager.Localization("已邀请") : FriendStatus.Format(friend);
        // An invited friend keeps the button even if CanBeInvited says no, so the invitation can
        // be repeated; Invite turns down a tap that follows too soon.
        row.Find("inviteBtn").Visible =
            !isMember && !Menu.IsOffline && Menu.Team is { HasFreeSeat: true }
                && (FriendStatus.CanBeInvited(friend) || isInvited);
    }

    void ShowRecentPlayer(Node row, int i)
    {
        var user = recentPlayers[i].User;
        row.Find<Widget>("nameTxt").Text = Screen.Text.RichText.Escape(user.Nickname);
        row.Find<Widget>("avatarImg").ShowAvatar(user.Avatar);
        row.Find("addFriendBtn").Visible = !TeamRoom.IsFriend(user.Id) && !requestedIds.Contains(user.Id);
    }

    public void ShowCard(FriendRecord friend, Vector2 place)
    {
        if (Node.IsShown)
            Panel.GetOrCreate<PlayerDetails>(Scene)
                .ShowCard(friend.User.Id, friend.User.Avatar, friend.User.Nickname, place, level: null);
    }

    /// <summary>
    /// Handles a tap on an empty seat. Tells the player to invite a friend from the list; without friends, opens the
    /// page that finds them.
    /// </summary>
    public void HandleEmptySeatTap()
    {
        pages.Show(0);
        if (Player.friendInfos.Count == 0) Panel.GetOrCreate<FriendsView>(Scene).Open();
        else Menu.MessagesUI?.AddMessage("从名单里邀请一位好友吧", "", MessageLevel.None);
    }

    void Invite(FriendRecord friend)
    {
        // Without a connection nothing is sent. HasJustInvited is asked before Team.Invite,
        // because the latter would already send.
        if (!GameLobby.Instance.RequireConnection()) return;
        string? refusal = null;
        if (Menu.Team.HasJustInvited(friend.User.Id)) refusal = "已邀请该玩家";
        else if (!Menu.Team.Invite(friend)) refusal = "游戏版本不一致";
        if (refusal != null) Menu.MessagesUI?.AddMessage(refusal, "", MessageLevel.None);
        Refresh();
    }

    public void RequestFriendship(string userId)
    {
        // Added before Refresh, so that ShowRecentPlayer hides the button at once and not only
        // when the request is answered.
        requestedIds.Add(userId);
        TapFriendsAPI.Instance.AddFriend(userId, () => Menu.MessagesUI?.AddMessage("已发送好友申请", "", MessageLevel.None));
        Refresh();
    }
}
