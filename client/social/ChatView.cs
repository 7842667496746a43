using System.Text.RegularExpressions;

namespace Velmora.Client.Social;

/// <summary>
/// The drawer in which players talk, in the open rooms and with each friend. It hears them from <see cref="Init"/> on, also
/// while it is closed: then home's button shows the newest line, and a dot for friends.
/// </summary>
public sealed partial class ChatView() : Panel("chat", "ChatView", opens: static sounds => sounds.PlayCommonButtonClick())
{
    const int ShortName = 8;
    const float Second = 1, NearTop = 1000;

    [Id] readonly ScrollList comprehensiveContent = null!, friendContent = null!, FriendChatScrollView = null!;
    [Id] readonly Node emptyWorld = null!, emptyFriends = null!, redDots1 = null!;
    [Id] readonly Widget newMessagePromptBtn = null!, newMessagePromptTxt = null!, friendNameTxt = null!, inputField = null!, send = null!;

    /// <summary>The last tab.</summary>
    static readonly int Friends = ChatRoom.All.Length;

    readonly ChatLog log = new();
    readonly ChatFriends people = new();
    Pages pages = null!;
    TextField field = null!;
    ChatRoom room = ChatRoom.World;
    string conversationKey = "";
    int newMessageCount;
    float updateStatusCd, top, said = -Second;
    bool isStarted;

    /// <summary>The column of friends and the talk with one of them are in sight.</summary>
    public bool ShowsFriends => IsOpen && pages.Shown == Friends;

    protected override void OnCreate()
    {
        if (Scene.Root.ComponentBelow<SensitiveWordsManager>() == null) Scene.Root.Attach(new SensitiveWordsManager { messagesUI = MessagesUI.AddTo(Scene) });
        pages = new(Widgets, [.. ChatRoom.All.Select(static room => room.Key), "friends"],
            [.. ChatRoom.All.Select(static _ => "comprehensiveChatView"), "friendChatView"]);
        pages.Changed += Turn;
        comprehensiveContent.Bind = (row, i) => ChatItem.Show(row, log.Of(room.Key)[i]);
        comprehensiveContent.OnTap(i => ShowDetails(log.Of(room.Key)[i].Sender), "avatarImg");
        FriendChatScrollView.Bind = (row, i) => ChatItem.Show(row, log.Of(conversationKey)[i]);
        FriendChatScrollView.OnTap(i => ShowDetails(log.Of(conversationKey)[i].Sender), "avatarImg");
        friendContent.Bind = ShowFriend;
        friendContent.OnTap(i => FriendChat(people[i].User.Id));
        friendContent.OnTap(i =>
        {
            FriendChat(people[i].User.Id);
            ShowDetails(people[i]);
        }, "avatarImg");
        newMessagePromptBtn.Clicked += ShowNewest;
        newMessagePromptBtn.Visible = redDots1.Visible = false;
        field = new(inputField, ChatMessage.Longest) { Fits = static text => ChatItem.Fitting(text) == text.Length };
        field.Ended += async _ => await Cloud.Alone(ReadMute);
        field.Sent += _ =>
        {
            OnSending();
            App.Stage.SetFocus(field);                          // for the next line
        };
        send.Clicked += OnSending;
        log.Said += Hear;
        log.Older += ShowOlder;
        log.Told += talk => (talk == room.Key ? comprehensiveContent : FriendChatScrollView).Refresh();
    }

    protected override void OnDestroy() => log.Close();

    /// <summary>Begins to hear. Home does this as soon as it is there; otherwise the first opening does.</summary>
    public void Init()
    {
        if (isStarted) return;
        isStarted = true;
        if (HomeLine is { } line) line.Text = MenuManager.Localization("点击聊天");
        _ = Cloud.Alone(async () =>
        {
            await log.Open();
            if (IsDestroyed) return;
            Refill();
            ShowDots();
            ShowLatest();
        });
    }

    // ---- opening and closing

    /// <summary>Opens it at the talk with a friend.</summary>
    public void Show(string userId)
    {
        people.Asked = userId;
        Open();
        pages.Show(Friends);
    }

    protected override void OnShow()
    {
        Init();
        if (HomeDot is { } dot) dot.Visible = false;
        KeepFriendsFresh();
        _ = Cloud.Alone(TapFriendsAPI.Instance.LookAtFriends);
        Refill();
        // Home's button shows what a friend has written: whoever taps it means to answer him, and not everybody.
        if (pages.Shown != Friends && UnreadFriend) pages.Show(Friends);
        else if (pages.Shown == Friends) Turn(Friends);
    }

    protected override void OnHide()
    {
        people.Asked = "";
        if (MenuManager.Instance is not { } menu) return;
        _ = TapFriendsAPI.Instance.UpdateFriendInfos();
        menu.needUpdateFriendList = false;
    }

    void Turn(int page)
    {
        field.Set("");
        if (page != Friends)
        {
            (room, top) = (ChatRoom.All[page], 0);
            Fill(comprehensiveContent, room.Key);
            ShowNewest();
            return;
        }
        redDots1.Visible = false;
        ShowFriends();
        FriendChat(people.Count > 0 ? people[0].User.Id : "");
    }

    protected override void OnUpdate(float time)
    {
        if (newMessagePromptBtn.Visible && comprehensiveContent.IsAtEnd) ShowNewest();
        if (pages.Shown != Friends && comprehensiveContent.Offset < top && comprehensiveContent.Offset < NearTop)
            _ = Cloud.Alone(() => log.ReadOlder(room));
        top = comprehensiveContent.Offset;
        if ((updateStatusCd -= time) > 0) return;
        updateStatusCd = Second;
        KeepFriendsFresh();
        if (pages.Shown == Friends) ShowFriends();
    }

    static void KeepFriendsFresh()
    {
        if (MenuManager.Instance is { } menu) menu.needUpdateFriendList = true;
    }

    // ---- friends

    void ShowFriends()
    {
        people.Sort();
        (friendContent.Count, emptyFriends.Visible) = (people.Count, UserManager.Instance.areFriendsKnown && people.Count == 0);
        friendContent.Refresh();
        if (conversationKey != "" && TapFriendsAPI.Instance.GetFriendInfo(conversationKey) == null) FriendChat(people.Count > 0 ? people[0].User.Id : "");
    }

    void ShowFriend(Node row, int i)
    {
        row.ShowFriend(people[i]);
        string id = people[i].User.Id;
        ((Widget)row).Look = id == conversationKey ? "row_dark_selected" : "row_dark";
        row.Find("redDot").Visible = ChatLog.IsUnread(id);
    }

    /// <summary>Shows the talk with a friend, and all of it is read.</summary>
    void FriendChat(string userId)
    {
        if (conversationKey != userId)
        {
            field.Set("");
            if (people.Asked != userId) people.Asked = "";
            conversationKey = userId;
        }
        friendNameTxt.Text = TapFriendsAPI.Instance.GetFriendInfo(userId) is { } friend ? Typed.Line(friend.User.Nickname) : "";
        Fill(FriendChatScrollView, userId);
        if (userId != "") _ = TapChatAPI.Instance.OnRead(userId);
        friendContent.Refresh();
    }

    void ShowDetails(FriendRecord who) => Of<PlayerDetails>(Scene).Show(who.User.Id, who.User.Avatar, who.User.Nickname, level: null);

    // ---- lines

    void Hear(string talk, ChatLine line)
    {
        if (Node.Scene == null) return;
        ShowAtHome(talk, line);
        if (ChatRoom.Of(talk) == null) HearFriend(talk);
        else if (talk != room.Key) return;
        else if (line.IsOwn || !comprehensiveContent.IsShown || comprehensiveContent.IsAtEnd) Fill(comprehensiveContent, talk);
        else
        {
            comprehensiveContent.Count = log.Of(talk).Count;
            newMessagePromptTxt.Text = MenuManager.Localization("新消息") + Numbers.Of(++newMessageCount);
            newMessagePromptBtn.Visible = true;
        }
    }

    void HearFriend(string friend)
    {
        if (ShowsFriends && friend == conversationKey)
        {
            _ = TapChatAPI.Instance.OnRead(friend);
            Fill(FriendChatScrollView, friend);
        }
        updateStatusCd = 0;
        ShowDots();
    }

    static bool UnreadFriend => UserManager.Instance.friendInfos.Exists(static friend => ChatLog.IsUnread(friend.User.Id));

    void ShowDots()
    {
        bool isUnread = UnreadFriend;
        redDots1.Visible = isUnread && !ShowsFriends;
        if (HomeDot is { } dot) dot.Visible = isUnread && !IsOpen;
    }

    void Refill()
    {
        Fill(comprehensiveContent, room.Key);
        Fill(FriendChatScrollView, conversationKey);
    }

    void Fill(ScrollList list, string talk)
    {
        list.Count = log.Of(talk).Count;
        if (list == comprehensiveContent) emptyWorld.Visible = list.Count == 0;
        list.ToEnd();
        list.Refresh();
    }

    /// <summary>Lines were put above: what the player reads stays where it is.</summary>
    void ShowOlder(ChatRoom older, int lines)
    {
        if (Node.Scene == null || older != room) return;
        comprehensiveContent.Count = log.Of(room.Key).Count;
        top = comprehensiveContent.Offset += lines * comprehensiveContent.Step.Y;
        comprehensiveContent.Refresh();
        if (lines > 0) return;
        Refill();
        ShowLatest();
    }

    void ShowNewest()
    {
        newMessageCount = 0;
        newMessagePromptBtn.Visible = false;
        comprehensiveContent.ToEnd();
    }

    // ---- home's button

    static Widget? HomeLine => GUIFeedbacksManager.Instance?.Home?.Seek("menuTxt") as Widget;
    static Node? HomeDot => GUIFeedbacksManager.Instance?.Home?.Seek("chatBtn")?.Seek("redDot");

    /// <summary>Of what was said before: a friend's line that the player hasn't read, or what somebody has said in a room since.</summary>
    void ShowLatest()
    {
        var talks = UserManager.Instance.friendInfos.Select(static friend => friend.User.Id).Where(ChatLog.IsUnread)
            .Concat(ChatRoom.All.Select(static room => room.Key)).Where(talk => log.Of(talk).Count > 0);
        if (talks.MaxBy(talk => log.Of(talk)[^1].Time) is { } talk) ShowAtHome(talk, log.Of(talk)[^1]);
    }

    /// <summary>As much of a line as has room there: a long name is cut before what he says.</summary>
    static void ShowAtHome(string talk, ChatLine line)
    {
        if (HomeLine is not { } label) return;
        string tag = ChatRoom.Of(talk) is { } open
            ? $"<color=#5ABA55>[{MenuManager.Localization(open.Tag)}]</color>" : $"<color=#F9D70E>[{MenuManager.Localization("好友1")}]</color>";
        string who = line.Sender.User.Nickname;
        for (int name = who.Length, most = ChatItem.Fitting(line.Text); ; )
        {
            label.Text = tag + Typed.Line(who, name) + ":" + Typed.Line(line.Text, most);
            if (label.Measure()) return;
            if (name > ShortName) name--;
            else if ((most -= 2) < ShortName) return;
        }
    }

    // ---- writing

    void OnSending()
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        string text = Unprintable().Replace(field.Text, ""), talk = pages.Shown == Friends ? conversationKey : room.Key;
        field.Set(text);
        if (text == "" && App.Time < said + Second) return;             // pressed twice, and the line is on its way
        if (text == "") Say("发送内容为空");
        else if (talk == "") Say("请选择聊天对象");
        else if (field.Say(line => log.Say(talk, line))) said = (float)App.Time;
    }

    /// <summary>Somebody may have muted him meanwhile.</summary>
    static Task ReadMute() => TapDataStorage.Instance.GetChatBanned(UserManager.Instance.ObjectId, isFresh: true);

    /// <summary>Pictures for which the game's face has no letter.</summary>
    [GeneratedRegex(@"\p{Cs}|\p{Co}|\p{Cn}|[\u2702-\u27B0]")] private static partial Regex Unprintable();
}
