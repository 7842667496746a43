namespace Velmora.Client.Social;

/// <param name="Sending">his own, until it has arrived</param>
/// <param name="IsLost">it never will</param>
public readonly record struct ChatLine(FriendRecord Sender, string Text, long Time, Guid? Sending = null, bool IsLost = false)
{
    public bool IsOwn => Sender.User.Id == UserManager.Instance.ObjectId;
}

/// <summary>
/// What was said in the open rooms and with each friend since the menu is there, the oldest first. Who is blocked
/// or no friend isn't heard.
/// </summary>
public sealed class ChatLog
{
    const int MostPages = 25;

    readonly Dictionary<string, List<ChatLine>> talks = [];
    readonly Dictionary<ChatRoom, int> pages = [];

    /// <summary>Rooms whose older lines are on their way, or all read.</summary>
    readonly HashSet<ChatRoom> loading = [];
    bool isClosed;

    static UserManager Player => UserManager.Instance;
    static TapChatAPI Chat => TapChatAPI.Instance;

    /// <summary>What he has said in a talk has arrived, or can't.</summary>
    public event Action<string>? Told;

    /// <summary>Somebody says something; what was said before comes without a word.</summary>
    public event Action<string, ChatLine>? Said;

    /// <summary>So many lines of a room were put before the others.</summary>
    public event Action<ChatRoom, int>? Older;

    public List<ChatLine> Of(string talk) => talks.TryGetValue(talk, out var lines) ? lines : talks[talk] = [];

    public static bool IsUnread(string friend) => Chat.isUnreadMessages.GetValueOrDefault(friend);

    public Task Open()
    {
        Outbox.Instance.Ended += HasSaid;
        return Begin();
    }

    async Task Begin()
    {
        talks.Clear();
        if (!Player.areFriendsKnown) await TapFriendsAPI.Instance.InitFriendInfos();
        if (isClosed) return;                                                       // whoever came after him hears already
        // First of all: what was written while the player was away comes as soon as the chat opens.
        await Chat.AddListener(Hear, (friend, sender, message, _) =>
        {
            if (MayTalk(friend) && !IsBlocked(sender)) Recall(friend, new(sender, message.Text, message.Time));
        });
        if (isClosed) return;
        foreach (string friend in Player.friendInfos.Select(static friend => friend.User.Id))
            foreach (var (posted, text) in TapChatAPI.Unheard(friend))
                if (!Of(friend).Exists(line => line.Sending == posted.Number)) Of(friend).Add(new(Own, text, posted.Written, posted.Number));
        foreach (var room in ChatRoom.All)
            if (!await Chat.JoinComprehensiveChatRoom(room, Before(room))) _ = Cloud.Alone(() => JoinLater(room));
    }

    /// <summary>A lost answer doesn't leave him without a room.</summary>
    async Task JoinLater(ChatRoom room)
    {
        bool hasJoined = await Retry.Later(() => Chat.JoinComprehensiveChatRoom(room, Before(room)), () => !isClosed, DateTimeUtil.Clock);
        if (hasJoined && !isClosed) Older?.Invoke(room, 0);
    }

    /// <summary>Nobody looks at it any more.</summary>
    public void Close()
    {
        isClosed = true;
        Outbox.Instance.Ended -= HasSaid;
    }

    /// <summary>Reads the page before the oldest line. One that brings nothing was the last.</summary>
    public async Task ReadOlder(ChatRoom room)
    {
        int page = pages.GetValueOrDefault(room), before = Of(room.Key).Count;
        if (page == MostPages || !loading.Add(room)) return;
        pages[room] = page + 1;
        if (!await Chat.RefreshComprehensiveChat(room, Before(room)) || Of(room.Key).Count != before) loading.Remove(room);
    }

    /// <summary>The player says something. While he is muted only he sees it.</summary>
    public void Say(string talk, string text)
    {
        bool isMuted = Player.endChatBannedTime > DateTimeUtil.GetBeiJingTime();
        Add(talk, new(Own, text, DateTimeUtil.GetTimestamp(), isMuted ? null : Chat.SendChat(talk, text)?.Number));
    }

    static FriendRecord Own => new(new(Player.ObjectId, Player.UserName, Player.Avatar, Player.ShortId, "", false), true, null);

    void HasSaid(PostedChange posted, Answer answer)
    {
        foreach (var (talk, lines) in talks)
            if (lines.FindIndex(line => line.Sending == posted.Number) is >= 0 and var at)
            {
                lines[at] = lines[at] with { Sending = null, Time = answer.Code == 0 ? CloudJson.Read<ChatMessage>(answer.Result).Time : lines[at].Time,
                    IsLost = Outbox.Failure(posted, answer) != "" };
                Told?.Invoke(talk);
                return;
            }
    }

    void Hear(string talk, FriendRecord sender, string text, long time)
    {
        if (!IsBlocked(sender) && (ChatRoom.Of(talk) != null || MayTalk(talk))) Add(talk, new(sender, text, time));
    }

    void Add(string talk, ChatLine line)
    {
        Of(talk).Add(line);
        Said?.Invoke(talk, line);
    }

    /// <summary>Somebody may speak while it is read what was said before: his line comes twice then.</summary>
    bool IsThere(string talk, ChatLine line) =>
        Of(talk).Exists(other => (other.Time == line.Time || other.Sending != null) && other.Text == line.Text && other.Sender.User.Id == line.Sender.User.Id);

    void Recall(string friend, ChatLine line)
    {
        if (IsThere(friend, line)) return;
        int later = Of(friend).FindIndex(other => other.Time > line.Time);
        Of(friend).Insert(later < 0 ? Of(friend).Count : later, line);
    }

    TapChatAPI.HistoryHandler Before(ChatRoom room) => (sender, text, time, isFirstPage) =>
    {
        var line = new ChatLine(sender, text, time);
        if (IsBlocked(sender) || IsThere(room.Key, line)) return;
        Of(room.Key).Insert(0, line);
        if (!isFirstPage) Older?.Invoke(room, 1);
    };

    static bool IsBlocked(FriendRecord sender) => Player.HasBlocked(sender.User.Id);
    static bool MayTalk(string friend) => TapFriendsAPI.Instance.GetFriendInfo(friend) != null;
}
