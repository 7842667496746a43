using Velmora.Client.Social;
using Velmora.Screen.Text;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>What friends tell while the menu is open: who would like to be one, who is none any more, and who wants the player in his team.</summary>
/// <param name="requestDots">light up when somebody asks for friendship</param>
public sealed class Invitations(params Node[] requestDots) : Component
{
    /// <summary>He has read them, or couldn't come.</summary>
    static readonly PerPlayer<HashSet<(string From, Invitation)>> heard = new(static () => []);

    /// <summary>The presence key by which he hears it whose invitation was refused.</summary>
    const string Declined = "declined";

    /// <summary>A dialog of its own: it must not take the place of a question that is being answered.</summary>
    PopUpUIText? popUp;
    bool hasHeard;

    static UserManager Player => UserManager.Instance;
    static TapFriendsAPI Friends => TapFriendsAPI.Instance;

    /// <summary>What came while the line was broken nobody tells again.</summary>
    volatile bool hasMissed;
    Connection? road;

    protected override void OnCreate()
    {
        App.Calls.Every(this, 0, CatchUp);                      // also in a match: he can't come, and whoever waits for him hears so
        _ = Cloud.Alone(InitFriendsInfo);
    }

    protected override void OnDestroy()
    {
        if (road != null) road.Resumed -= Miss;
    }

    void Miss() => hasMissed = true;

    void CatchUp()
    {
        if (!hasMissed) return;
        hasMissed = false;
        _ = Cloud.Alone(AskAgain);
    }

    async Task AskAgain()
    {
        if (await Friends.QueryFriendRequestList() is { Length: > 0 }) ShowRequests(true);
        await Friends.RefreshFriendInfos();
        HearAll();
    }

    /// <summary>Whoever has called him while his line was silent, or he elsewhere, and still waits for him.</summary>
    void HearAll()
    {
        foreach (var friend in Player.friendInfos.ToArray()) HearOf(friend, friend.RichPresence);
    }

    async Task InitFriendsInfo()
    {
        if (!await LoginManager.KnownTo(this)) return;
        (road = Cloud.Connection).Resumed += Miss;
        Friends.AddFriendStatusChangedDelegate(() =>
        {
            hasHeard = true;
            ShowRequests(true);
        }, OnRichPresenceChanged);
        Panel.Of<ChatView>(Scene).Init();
        HearAll();
        if (await Friends.QueryFriendRequestList() is { } requests && !hasHeard) ShowRequests(requests.Length > 0);
    }

    void ShowRequests(bool areThere)
    {
        if (IsDestroyed) return;
        if (Panel.In(Scene, "friends") is FriendsView { IsOpen: true } page)
        {
            if (areThere) page.RequestCame();
            return;
        }
        foreach (var dot in requestDots) dot.Visible = areThere;
    }

    /// <summary>A question that came before the search began would only be in its way.</summary>
    protected override void OnUpdate(float time)
    {
        if (popUp == null || popUp.IsShown && MenuManager.Instance is not { isMatching: true }) return;
        popUp.Node.Destroy();
        popUp = null;
    }

    void OnRichPresenceChanged(FriendRecord? friend, Dictionary<string, string> presence)
    {
        if (IsDestroyed) return;
        if (friend == null) Engine.Log.Error("userInfo Equal to null");
        else if (presence.GetValueOrDefault("opType") == "delete" && presence.GetValueOrDefault("delete") == Player.ObjectId)
            _ = Cloud.Alone(() => Friends.DeleteFriend(friend.User.Id));
        else if (presence.GetValueOrDefault("opType") == Declined && presence.GetValueOrDefault(Declined) == Player.ObjectId) HearNo(friend);
        else HearOf(friend, presence);
    }

    void HearOf(FriendRecord friend, Dictionary<string, string>? presence)
    {
        foreach (var invitation in Invitation.Read(presence))
            if (friend.Online && !IsDestroyed && invitation.Player == Player.ObjectId && heard.Value.Add((friend.User.Id, invitation)))
                Hear(friend, invitation);
    }

    void Hear(FriendRecord friend, Invitation invitation)
    {
        var lobby = GameLobby.Instance;
        void Decline() => _ = Friends.SetRichPresence(Declined, friend.User.Id);
        if (!lobby.Doing.IsFree) Decline();
        // They call each other at once: both go to the same room.
        else if (lobby.Team.HasCalled(friend.User.Id) && string.CompareOrdinal(Player.ObjectId, friend.User.Id) < 0)
            lobby.SayOf("{0}也邀请了你，你的房间等着", friend.User.Nickname);
        else Ask("好友邀请", string.Format(MenuManager.Localization("{0}邀请你组队"), $"[{friend.User.Nickname}]"), "同意", "拒绝", () => Accept(invitation), Decline);
    }

    /// <summary>Whoever invites is told, and doesn't wait in vain.</summary>
    void HearNo(FriendRecord friend)
    {
        if (MenuManager.Instance is not { gameHasStarted: false } lobby) return;
        lobby.Team.Uncall(friend.User.Id);
        lobby.MessagesUI?.AddMessageRaw(string.Format(MenuManager.Localization("{0}现在来不了"), RichText.Plain(friend.User.Nickname)), "", MessageLevel.None);
    }

    void Ask(string title, string message, string yes, string no, Action accept, Action decline)
    {
        if (popUp == null)
        {
            popUp = PopUpUI.AddTo<PopUpUIText>(Scene);
            popUp.Node.Ids = ["invitation"];
        }
        popUp.ShowPopUp(title, message, yes, no, accept, decline);
    }

    void Accept(Invitation invitation)
    {
        if (MenuManager.Instance is not { gameHasStarted: false } lobby) return;
        var mode = (MatchModeType)invitation.Mode;
        string? refusal = MenuManager.Room?.Name == invitation.Room ? "已在该房间中" : Gates.LackOfCredit(mode);
        if (refusal != null)
        {
            lobby.MessagesUI?.AddMessage(refusal, "", MessageLevel.None);
            return;
        }
        Panel.CloseAll(Scene);
        if (Scene.Root.Component<NoticeView>() is { } news) news.Popup.Visible = false;
        lobby.Follow(invitation.Room, mode);
    }
}
