using Velmora.Client.Social;
using Velmora.Screen.Text;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>
/// Handles invitations from friends, friends who decline the player's invitations, and ended friendships.
/// </summary>
/// <param name="requestDot">the dot that is visible while there are new friend requests</param>
public sealed class Invitations(Node requestDot) : Component
{
    /// <summary>
    /// The invitations so far, with the friend's account ID. If the same invitation arrives again, it is ignored.
    /// </summary>
    static readonly PerPlayer<HashSet<(string From, Invitation)>> handledInvitations = new(static () => []);

    /// <summary>
    /// The latest invitation of each friend, the oldest first. The dialog shows the first one.
    /// </summary>
    static readonly PerPlayer<List<(FriendRecord From, Invitation Invitation)>> pendingInvitations =
        new(static () => []);

    /// <summary>The presence key that tells friends that their invitation was declined.</summary>
    const string Declined = "declined";

    /// <summary>
    /// The dialog with the invitation. The scene's other dialog may show another question at the same time.
    /// </summary>
    PopUpUIText? popUp;

    /// <summary>The account ID of the friend whose invitation the dialog shows.</summary>
    string shownFriend = "";

    static UserManager Player => UserManager.Instance;
    static TapFriendsAPI Friends => TapFriendsAPI.Instance;

    /// <summary>
    /// Whether the connection was broken, so that notifications may have been lost. Set on another thread.
    /// </summary>
    volatile bool hasMissedChanges;
    Connection? connection;

    protected override void OnCreate()
    {
        App.Scheduler.Every(this, 0, Step);  // also runs during a match, to decline invitations
        _ = Cloud.RunAndLogErrors(InitFriendsInfo);
    }

    protected override void OnDestroy()
    {
        if (connection != null) connection.Reconnected -= OnReconnected;
    }

    void OnReconnected() => hasMissedChanges = true;

    void Step()
    {
        if (hasMissedChanges)
        {
            hasMissedChanges = false;
            _ = Cloud.RunAndLogErrors(Refresh);
        }
        if (pendingInvitations.Value.Count > 0 && !GameLobby.Instance.Presence.IsFree) DeclineAll();
    }

    async Task Refresh()
    {
        await Friends.LoadRequests();
        await Friends.RefreshFriendInfos();
        HandleAllFriends();
    }

    /// <summary>
    /// Handles invitations that came while the client was offline or closed, if they are still valid.
    /// </summary>
    void HandleAllFriends()
    {
        foreach (var friend in Player.friendInfos.ToArray()) HandlePresence(friend, friend.RichPresence);
    }

    async Task InitFriendsInfo()
    {
        if (!await LoginManager.WaitForPlayer(this)) return;
        (connection = Cloud.Connection).Reconnected += OnReconnected;
        Friends.AddFriendStatusChangedDelegate(OnRichPresenceChanged);
        Panel.GetOrCreate<ChatView>(Scene).Init();
        HandleAllFriends();
        await Friends.LoadRequests();
    }

    protected override void OnUpdate(float time)
    {
        requestDot.Visible = Friends.HasNewRequests;
        bool isPending = pendingInvitations.Value.Exists(pendingInvitation =>
            pendingInvitation.From.User.Id == shownFriend);
        if (popUp != null && (!popUp.IsShown || !isPending))
        {
            popUp.Node.Destroy();
            popUp = null;
        }
        else if (popUp == null && pendingInvitations.Value.Count > 0)
        {
            pendingInvitations.Value.RemoveAll(IsExpired);
            if (pendingInvitations.Value is [var (friend, _), ..]) ShowQuestion(friend);
        }
    }

    /// <summary>
    /// Returns whether the friend has withdrawn the invitation or gone offline. This can happen while the dialog shows
    /// another invitation.
    /// </summary>
    static bool IsExpired((FriendRecord From, Invitation Invitation) pendingInvitation) =>
        Friends.GetFriendInfo(pendingInvitation.From.User.Id) is not { Online: true } friend
            || !Invitation.Read(friend.RichPresence).Contains(pendingInvitation.Invitation);

    void ShowQuestion(FriendRecord friend)
    {
        shownFriend = friend.User.Id;
        popUp = PopUpUI.AddTo<PopUpUIText>(Scene);
        popUp.Node.Ids = ["invitation"];
        Action decline = () => Decline(RemoveInvitation(friend).From);
        popUp.ShowPopUp("好友邀请", new("{0}邀请你组队", $"[{friend.User.Nickname}]"), "同意", "拒绝",
            () => Accept(RemoveInvitation(friend)), decline, closeAction: decline);
    }

    /// <summary>
    /// Removes and returns the friend's latest invitation. The friend may have sent it after the question appeared.
    /// </summary>
    static (FriendRecord From, Invitation Invitation) RemoveInvitation(FriendRecord friend)
    {
        int index = pendingInvitations.Value.FindIndex(pendingInvitation =>
            pendingInvitation.From.User.Id == friend.User.Id);
        var pendingInvitation = pendingInvitations.Value[index];
        pendingInvitations.Value.RemoveAt(index);
        return pendingInvitation;
    }

    /// <summary>
    /// Notifies the friend that the player declines their invitation. Each call is a separate change of the presence,
    /// because friends only see the last of several quick changes.
    /// </summary>
    static void Decline(FriendRecord friend) =>
        _ = Cloud.RunAndLogErrors(() => Friends.SetRichPresenceAwait(Declined, friend.User.Id));

    static void DeclineAll()
    {
        foreach (var (friend, _) in pendingInvitations.Value) Decline(friend);
        pendingInvitations.Value.Clear();
    }

    void OnRichPresenceChanged(FriendRecord friend, Dictionary<string, string> presence)
    {
        if (IsDestroyed) return;
        if (presence.GetValueOrDefault("opType") == "delete"
            && presence.GetValueOrDefault("delete") == Player.ObjectId)
            _ = Cloud.RunAndLogErrors(() => Friends.DeleteFriend(friend.User.Id));
        else if (presence.GetValueOrDefault("opType") == Declined
            && presence.GetValueOrDefault(Declined) == Player.ObjectId) HandleDecline(friend);
        else HandlePresence(friend, presence);
    }

    void HandlePresence(FriendRecord friend, Dictionary<string, string>? presence)
    {
        foreach (var invitation in Invitation.Read(presence))
            if (friend.Online && !IsDestroyed && invitation.Player == Player.ObjectId
                && handledInvitations.Value.Add((friend.User.Id, invitation)))
                HandleInvitation(friend, invitation);
    }

    void HandleInvitation(FriendRecord friend, Invitation invitation)
    {
        var lobby = GameLobby.Instance;
        if (!lobby.Presence.IsFree) Decline(friend);
        // Both players have invited each other. The player with the lower ID ignores the friend's invitation.
        else if (lobby.Team.HasInvited(friend.User.Id)
            && string.CompareOrdinal(Player.ObjectId, friend.User.Id) < 0)
            lobby.ShowToastWithName("{0}也邀请了你，你的房间等着", friend.User.Nickname);
        else if (pendingInvitations.Value.FindIndex(pendingInvitation =>
            pendingInvitation.From.User.Id == friend.User.Id) is >= 0 and var index)
            pendingInvitations.Value[index] = (friend, invitation);
        else pendingInvitations.Value.Add((friend, invitation));
    }

    /// <summary>Shows the player that a friend has declined their invitation.</summary>
    void HandleDecline(FriendRecord friend)
    {
        if (MenuManager.Instance is not { gameHasStarted: false } menu) return;
        menu.Team.CancelInvitation(friend.User.Id);
        menu.MessagesUI?.AddMessageRaw(string.Format(MenuManager.Localization("{0}现在来不了"),
            RichText.Escape(friend.User.Nickname)), "", MessageLevel.None);
    }

    /// <summary>Goes to the friend's room, and declines all other invitations.</summary>
    void Accept((FriendRecord, Invitation) pendingInvitation)
    {
        var (friend, invitation) = pendingInvitation;
        if (MenuManager.Instance is not { gameHasStarted: false } menu) return;
        var mode = (MatchModeType)invitation.Mode;
        if (MenuManager.Room?.Name == invitation.Room)
        {
            menu.MessagesUI?.AddMessage("已在该房间中", "", MessageLevel.None);
            return;
        }
        if (ModeAccess.FindCreditProblem(mode) is { } refusal)
        {
            menu.MessagesUI?.AddMessage(refusal, "", MessageLevel.None);
            Decline(friend);
            return;
        }
        DeclineAll();
        Panel.CloseAll(Scene);
        if (Scene.Root.GetComponent<NoticeView>() is { } notice) notice.Popup.Visible = false;
        _ = Join(menu, friend, mode, invitation.Room);
    }

    /// <summary>
    /// The rooms of accepted invitations that the player is about to enter. If they have accepted two invitations to
    /// the same room, it is listed twice.
    /// </summary>
    readonly List<string> acceptedRooms = [];

    /// <summary>Joins the friend, or declines if the player prefers to stay in a match on another device.</summary>
    async Task Join(MenuManager menu, FriendRecord friend, MatchModeType mode, string room)
    {
        acceptedRooms.Add(room);
        await menu.JoinFriend(room, mode);
        acceptedRooms.Remove(room);
        bool hasJoined = GameLobby.Instance.Facts.Place.Key == new LobbyState.Team(mode, room).Key;
        if (!hasJoined && !acceptedRooms.Contains(room)) Decline(friend);
    }
}
