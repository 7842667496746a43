using Velmora.Client.Social;
using Velmora.Screen.Text;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>What friends tell while the menu is open: who is none any more, and who wants the player in his team.</summary>
/// <param name="requestDot">shines while somebody has asked for friendship and the player hasn't read it</param>
public sealed class Invitations(Node requestDot) : Component
{
    /// <summary>He has read them, or couldn't come.</summary>
    static readonly PerPlayer<HashSet<(string From, Invitation)>> heard = new(static () => []);

    /// <summary>One from each friend, as they came: the player is asked about the first.</summary>
    static readonly PerPlayer<List<(FriendRecord From, Invitation Invitation)>> waiting = new(static () => []);

    /// <summary>The presence key by which he hears it whose invitation was refused.</summary>
    const string Declined = "declined";

    /// <summary>A dialog of its own: it must not take the place of a question that is being answered.</summary>
    PopUpUIText? popUp;

    /// <summary>About whom.</summary>
    string asked = "";

    static UserManager Player => UserManager.Instance;
    static TapFriendsAPI Friends => TapFriendsAPI.Instance;

    /// <summary>What came while the line was broken nobody tells again.</summary>
    volatile bool hasMissed;
    Connection? road;

    protected override void OnCreate()
    {
        App.Calls.Every(this, 0, Step);                      // also in a match: he can't come, and whoever waits for him hears so
        _ = Cloud.Alone(InitFriendsInfo);
    }

    protected override void OnDestroy()
    {
        if (road != null) road.Resumed -= Miss;
    }

    void Miss() => hasMissed = true;

    void Step()
    {
        if (hasMissed)
        {
            hasMissed = false;
            _ = Cloud.Alone(AskAgain);
        }
        if (waiting.Value.Count > 0 && !GameLobby.Instance.Doing.IsFree) DeclineAll();
    }

    async Task AskAgain()
    {
        await Friends.LookForRequests();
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
        Friends.AddFriendStatusChangedDelegate(OnRichPresenceChanged);
        Panel.Of<ChatView>(Scene).Init();
        HearAll();
        await Friends.LookForRequests();
    }

    protected override void OnUpdate(float time)
    {
        requestDot.Visible = Friends.HasNewRequests;
        if (popUp != null && (!popUp.IsShown || !waiting.Value.Exists(call => call.From.User.Id == asked)))
        {
            popUp.Node.Destroy();
            popUp = null;
        }
        else if (popUp == null && waiting.Value.Count > 0)
        {
            waiting.Value.RemoveAll(IsOver);
            if (waiting.Value is [var (friend, _), ..]) Ask(friend);
        }
    }

    /// <summary>While he was asked about another one, this friend has given up.</summary>
    static bool IsOver((FriendRecord From, Invitation Invitation) call) =>
        Friends.GetFriendInfo(call.From.User.Id) is not { Online: true } friend || !Invitation.Read(friend.RichPresence).Contains(call.Invitation);

    void Ask(FriendRecord friend)
    {
        asked = friend.User.Id;
        popUp = PopUpUI.AddTo<PopUpUIText>(Scene);
        popUp.Node.Ids = ["invitation"];
        popUp.ShowPopUp("好友邀请", new("{0}邀请你组队", $"[{friend.User.Nickname}]"), "同意", "拒绝",
            () => Accept(Take(friend)), () => Decline(Take(friend).From));
    }

    /// <summary>He has answered: he may have been called anew while he read.</summary>
    static (FriendRecord From, Invitation Invitation) Take(FriendRecord friend)
    {
        int at = waiting.Value.FindIndex(call => call.From.User.Id == friend.User.Id);
        var call = waiting.Value[at];
        waiting.Value.RemoveAt(at);
        return call;
    }

    /// <summary>Each hears it by a change of its own: of what is said quickly friends hear the last.</summary>
    static void Decline(FriendRecord friend) => _ = Cloud.Alone(() => Friends.SetRichPresenceAwait(Declined, friend.User.Id));

    static void DeclineAll()
    {
        foreach (var (friend, _) in waiting.Value) Decline(friend);
        waiting.Value.Clear();
    }

    void OnRichPresenceChanged(FriendRecord friend, Dictionary<string, string> presence)
    {
        if (IsDestroyed) return;
        if (presence.GetValueOrDefault("opType") == "delete" && presence.GetValueOrDefault("delete") == Player.ObjectId)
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
        if (!lobby.Doing.IsFree) Decline(friend);
        // They call each other at once: both go to the same room.
        else if (lobby.Team.HasCalled(friend.User.Id) && string.CompareOrdinal(Player.ObjectId, friend.User.Id) < 0)
            lobby.SayOf("{0}也邀请了你，你的房间等着", friend.User.Nickname);
        else if (waiting.Value.FindIndex(call => call.From.User.Id == friend.User.Id) is >= 0 and var again) waiting.Value[again] = (friend, invitation);
        else waiting.Value.Add((friend, invitation));
    }

    /// <summary>Whoever invites is told, and doesn't wait in vain.</summary>
    void HearNo(FriendRecord friend)
    {
        if (MenuManager.Instance is not { gameHasStarted: false } lobby) return;
        lobby.Team.Uncall(friend.User.Id);
        lobby.MessagesUI?.AddMessageRaw(string.Format(MenuManager.Localization("{0}现在来不了"), RichText.Plain(friend.User.Nickname)), "", MessageLevel.None);
    }

    /// <summary>Whoever else has called him needn't wait for him.</summary>
    void Accept((FriendRecord, Invitation) call)
    {
        var (_, invitation) = call;
        if (MenuManager.Instance is not { gameHasStarted: false } lobby) return;
        var mode = (MatchModeType)invitation.Mode;
        string? refusal = MenuManager.Room?.Name == invitation.Room ? "已在该房间中" : Gates.LackOfCredit(mode);
        if (refusal != null)
        {
            lobby.MessagesUI?.AddMessage(refusal, "", MessageLevel.None);
            return;
        }
        DeclineAll();
        Panel.CloseAll(Scene);
        if (Scene.Root.Component<NoticeView>() is { } news) news.Popup.Visible = false;
        lobby.Follow(invitation.Room, mode);
    }
}
