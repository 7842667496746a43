using System.Text.RegularExpressions;

namespace Velmora.Client.Social;

/// <summary>
/// The drawer with the chat rooms and the chats with friends. After <see cref="Init"/>, it receives messages even while
/// it is closed. The button on the home screen shows the latest message, and a dot for unread messages from friends.
/// </summary>
public sealed partial class ChatView()
    : Panel("chat", "ChatView", opens: static sounds => sounds.PlayCommonButtonClick())
{
    const int MinShownLength = 8;               // of a name or text on the home button, in characters
    const float UpdateInterval = 1;

    /// <summary>Older messages are loaded when the player scrolls closer to the first message than this.</summary>
    const float NearTop = 1000;

    /// <summary>The messages in the current room.</summary>
    [Id] readonly ScrollList comprehensiveContent = null!;

    /// <summary>The list of friends.</summary>
    [Id] readonly ScrollList friendContent = null!;

    /// <summary>The messages in the chat with the selected friend.</summary>
    [Id] readonly ScrollList FriendChatScrollView = null!;
    [Id] readonly Node emptyWorld = null!, emptyFriends = null!, redDots1 = null!;
    [Id] readonly Widget newMessagePromptBtn = null!, newMessagePromptTxt = null!, friendNameTxt = null!,
        inputField = null!, send = null!;

    /// <summary>Index of the last tab.</summary>
    static readonly int FriendsTabIndex = ChatRoom.All.Length;

    readonly ChatLog log = new();
    readonly ChatFriends chatFriends = new();
    Pages pages = null!;
    TextField textField = null!;
    ChatRoom room = ChatRoom.World;

    /// <summary>ID of the selected friend; "" for none.</summary>
    string conversationKey = "";

    /// <summary>Number of new messages below the visible part of the room.</summary>
    int newMessageCount;

    /// <summary>Seconds until the status of the friends is updated.</summary>
    float updateStatusCd;
    float lastOffset, lastSendTime = -UpdateInterval;
    bool isStarted;

    /// <summary>Whether the chats with friends are visible.</summary>
    public bool ShowsFriends => IsOpen && pages.SelectedTab == FriendsTabIndex;

    protected override void OnCreate()
    {
        if (Scene.Root.GetComponentInChildren<SensitiveWordsManager>() == null)
            Scene.Root.Attach(new SensitiveWordsManager { messagesUI = MessagesUI.AddTo(Scene) });
        pages = new(Widgets, [.. ChatRoom.All.Select(static room => room.Key), "friends"],
            [.. ChatRoom.All.Select(static _ => "comprehensiveChatView"), "friendChatView"]);
        pages.Changed += ShowPage;
        comprehensiveContent.Bind = (row, i) => ChatItem.Show(row, log.GetLines(room.Key)[i]);
        comprehensiveContent.OnTap(i => ShowDetails(log.GetLines(room.Key)[i].Sender), "avatarImg");
        FriendChatScrollView.Bind = (row, i) => ChatItem.Show(row, log.GetLines(conversationKey)[i]);
        FriendChatScrollView.OnTap(i => ShowDetails(log.GetLines(conversationKey)[i].Sender), "avatarImg");
        friendContent.Bind = ShowFriend;
        friendContent.OnTap(i => FriendChat(chatFriends[i].User.Id));
        friendContent.OnTap(i =>
        {
            FriendChat(chatFriends[i].User.Id);
            ShowDetails(chatFriends[i]);
        }, "avatarImg");
        newMessagePromptBtn.Clicked += ShowNewest;
        newMessagePromptBtn.Visible = redDots1.Visible = false;
        textField = new(inputField, ChatMessage.MaxLength) { Fits = ChatItem.Fits };
        textField.Submitted += _ =>
        {
            OnSending();
            App.Stage.SetFocus(textField);                          // for the next message
        };
        send.Clicked += OnSending;
        log.LineAdded += OnMessage;
        log.OlderLinesAdded += ShowOlder;
        log.SendCompleted += conversation => (conversation == room.Key ? comprehensiveContent : FriendChatScrollView)
            .Refresh();
    }

    protected override void OnDestroy() => log.Close();

    /// <summary>
    /// Starts receiving messages. The home screen calls this as soon as it appears. Without a home screen, the panel
    /// calls it when it first opens.
    /// </summary>
    public void Init()
    {
        if (isStarted) return;
        isStarted = true;
        if (HomeLabel is { } line) line.Text = MenuManager.Localization("点击聊天");
        _ = Cloud.RunAndLogErrors(async () =>
        {
            await log.Open();
            if (IsDestroyed) return;
            Refill();
            ShowDots();
            ShowLatest();
        });
    }

    // ---- opening and closing

    /// <summary>Opens the chat with a friend.</summary>
    public void Show(string userId)
    {
        chatFriends.TopFriendId = userId;
        Open();
        pages.Show(FriendsTabIndex);
    }

    protected override void OnShow()
    {
        Init();
        if (HomeDot is { } dot) dot.Visible = false;
        RequestFriendUpdates();
        _ = Cloud.RunAndLogErrors(TapFriendsAPI.Instance.ReloadFriends);
        Refill();
        // The home button shows messages from friends. Players who tap it want to answer the friend, not a whole room.
        if (pages.SelectedTab != FriendsTabIndex && HasUnreadFriend) pages.Show(FriendsTabIndex);
        else if (pages.SelectedTab == FriendsTabIndex) ShowPage(FriendsTabIndex);
    }

    protected override void OnHide()
    {
        chatFriends.TopFriendId = "";
        if (MenuManager.Instance is not { } menu) return;
        _ = TapFriendsAPI.Instance.RefreshFriendInfos();
        menu.needUpdateFriendList = false;
    }

    void ShowPage(int page)
    {
        textField.Set("");
        if (page != FriendsTabIndex)
        {
            room = ChatRoom.All[page];
            lastOffset = 0;
            ShowMessages(comprehensiveContent, room.Key);
            ShowNewest();
            return;
        }
        redDots1.Visible = false;
        ShowFriends();
        FriendChat(chatFriends.Count > 0 ? chatFriends[0].User.Id : "");
    }

    protected override void OnUpdate(float time)
    {
        if (newMessagePromptBtn.Visible && comprehensiveContent.IsAtEnd) ShowNewest();
        if (pages.SelectedTab != FriendsTabIndex && comprehensiveContent.Offset < lastOffset
            && comprehensiveContent.Offset < NearTop)
            _ = Cloud.RunAndLogErrors(() => log.ReadOlder(room));
        lastOffset = comprehensiveContent.Offset;
        updateStatusCd -= time;
        if (updateStatusCd > 0) return;
        updateStatusCd = UpdateInterval;
        RequestFriendUpdates();
        if (pages.SelectedTab == FriendsTabIndex) ShowFriends();
    }

    /// <summary>Makes the client reload the friends when something changes.</summary>
    static void RequestFriendUpdates()
    {
        if (MenuManager.Instance is { } menu) menu.needUpdateFriendList = true;
    }

    // ---- friends

    void ShowFriends()
    {
        chatFriends.Sort();
        friendContent.Count = chatFriends.Count;
        emptyFriends.Visible = UserManager.Instance.areFriendsKnown && chatFriends.Count == 0;
        friendContent.Refresh();
        if (conversationKey != "" && TapFriendsAPI.Instance.GetFriendInfo(conversationKey) == null)
            FriendChat(chatFriends.Count > 0 ? chatFriends[0].User.Id : "");
    }

    void ShowFriend(Node row, int i)
    {
        row.ShowFriend(chatFriends[i]);
        string id = chatFriends[i].User.Id;
        ((Widget)row).Look = id == conversationKey ? "row_dark_selected" : "row_dark";
        row.Find("redDot").Visible = ChatLog.IsUnread(id);
    }

    /// <summary>Shows the chat with a friend, and marks it as read.</summary>
    void FriendChat(string userId)
    {
        if (conversationKey != userId)
        {
            textField.Set("");
            if (chatFriends.TopFriendId != userId) chatFriends.TopFriendId = "";
            conversationKey = userId;
        }
        friendNameTxt.Text = TapFriendsAPI.Instance.GetFriendInfo(userId) is { } friend
            ? PlayerText.ToSingleLine(friend.User.Nickname) : "";
        ShowMessages(FriendChatScrollView, userId);
        if (userId != "") _ = TapChatAPI.Instance.OnRead(userId);
        friendContent.Refresh();
    }

    void ShowDetails(FriendRecord player) =>
        GetOrCreate<PlayerDetails>(Scene).Show(player.User.Id, player.User.Avatar, player.User.Nickname, level: null);

    // ---- messages

    void OnMessage(string conversation, ChatLine line)
    {
        if (Node.Scene == null) return;
        ShowAtHome(conversation, line);
        if (ChatRoom.Of(conversation) == null) OnFriendMessage(conversation);
        else if (conversation != room.Key) return;
        else if (line.IsOwn || !comprehensiveContent.IsShown || comprehensiveContent.IsAtEnd)
            ShowMessages(comprehensiveContent, conversation);
        else
        {
            comprehensiveContent.Count = log.GetLines(conversation).Count;
            newMessageCount++;
            newMessagePromptTxt.Text = MenuManager.Localization("新消息") + Numbers.Format(newMessageCount);
            newMessagePromptBtn.Visible = true;
        }
    }

    void OnFriendMessage(string friend)
    {
        if (ShowsFriends && friend == conversationKey)
        {
            _ = TapChatAPI.Instance.OnRead(friend);
            ShowMessages(FriendChatScrollView, friend);
        }
        updateStatusCd = 0;
        ShowDots();
    }

    static bool HasUnreadFriend =>
        UserManager.Instance.friendInfos.Exists(static friend => ChatLog.IsUnread(friend.User.Id));

    void ShowDots()
    {
        bool isUnread = HasUnreadFriend;
        redDots1.Visible = isUnread && !ShowsFriends;
        if (HomeDot is { } dot) dot.Visible = isUnread && !IsOpen;
    }

    void Refill()
    {
        ShowMessages(comprehensiveContent, room.Key);
        ShowMessages(FriendChatScrollView, conversationKey);
    }

    /// <summary>Shows all messages of a conversation, and scrolls to the newest one.</summary>
    void ShowMessages(ScrollList list, string conversation)
    {
        list.Count = log.GetLines(conversation).Count;
        if (list == comprehensiveContent) emptyWorld.Visible = list.Count == 0;
        list.ScrollToEnd();
        list.Refresh();
    }

    /// <summary>Adds older messages at the top without moving those that the player is reading.</summary>
    void ShowOlder(ChatRoom olderRoom, int lineCount)
    {
        if (Node.Scene == null || olderRoom != room) return;
        comprehensiveContent.Count = log.GetLines(room.Key).Count;
        comprehensiveContent.Offset += lineCount * comprehensiveContent.Step.Y;
        lastOffset = comprehensiveContent.Offset;
        comprehensiveContent.Refresh();
        if (lineCount > 0) return;              // 0: the room was joined late, and its first page has just arrived
        Refill();
        ShowLatest();
    }

    void ShowNewest()
    {
        newMessageCount = 0;
        newMessagePromptBtn.Visible = false;
        comprehensiveContent.ScrollToEnd();
    }

    // ---- the button on the home screen

    static Widget? HomeLabel => GUIFeedbacksManager.Instance?.Home?.FindOrNull("menuTxt") as Widget;
    static Node? HomeDot => GUIFeedbacksManager.Instance?.Home?.FindOrNull("chatBtn")?.FindOrNull("redDot");

    /// <summary>Shows the latest message on the home button: an unread one from a friend, or one from a room.</summary>
    void ShowLatest()
    {
        var conversations = UserManager.Instance.friendInfos.Select(static friend => friend.User.Id)
            .Where(ChatLog.IsUnread)
            .Concat(ChatRoom.All.Select(static room => room.Key))
            .Where(conversation => log.GetLines(conversation).Count > 0);
        if (conversations.MaxBy(conversation => log.GetLines(conversation)[^1].Time) is { } conversation)
            ShowAtHome(conversation, log.GetLines(conversation)[^1]);
    }

    /// <summary>
    /// Shows a message on the home button. If it doesn't fit, first the sender's name is shortened, then the text.
    /// </summary>
    static void ShowAtHome(string conversation, ChatLine line)
    {
        if (HomeLabel is not { } label) return;
        string tag = ChatRoom.Of(conversation) is { } chatRoom
            ? $"<color=#5ABA55>[{MenuManager.Localization(chatRoom.Tag)}]</color>"
            : $"<color=#F9D70E>[{MenuManager.Localization("好友1")}]</color>";
        string nickname = line.Sender.User.Nickname;
        int nameLength = nickname.Length, textLength = ChatItem.CountFitting(line.Text);
        while (true)
        {
            label.Text = string.Format(MenuManager.Localization("{0}{1}:{2}"), tag,
                PlayerText.ToSingleLine(nickname, nameLength), PlayerText.ToSingleLine(line.Text, textLength));
            if (label.FitsText()) return;
            if (nameLength > MinShownLength) nameLength--;
            else
            {
                textLength -= 2;
                if (textLength < MinShownLength) return;
            }
        }
    }

    // ---- writing

    void OnSending()
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        string text = Unprintable().Replace(textField.Text, "");
        string conversation = pages.SelectedTab == FriendsTabIndex ? conversationKey : room.Key;
        textField.Set(text);
        // An empty field shortly after a message means that the player has pressed twice.
        if (text == "" && App.Time < lastSendTime + UpdateInterval) return;
        if (text == "") ShowToast("发送内容为空");
        else if (conversation == "") ShowToast("请选择聊天对象");
        else if (textField.SendText(line => log.Send(conversation, line))) lastSendTime = (float)App.Time;
    }

    /// <summary>Emoji and other characters that the game's font doesn't contain.</summary>
    [GeneratedRegex(@"\p{Cs}|\p{Co}|\p{Cn}|[\u2702-\u27B0]")] private static partial Regex Unprintable();
}
