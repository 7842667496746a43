namespace Velmora.Client.Social;

public readonly record struct ChatLine(FriendRecord Sender, string Text, long Time)
{
    public bool IsOwn => Sender.User.Id == UserManager.Instance.ObjectId;
}

/// <summary>
/// What was said in the world and with each friend since the menu is there, the oldest first. Who is blocked or no friend
/// isn't heard.
/// </summary>
public sealed class ChatLog
{
    /// <summary>The talk of all; every other one has the id of a friend.</summary>
    public const string World = TapChatAPI.World;

    const int MostPages = 25;

    static readonly TimeSpan pause = TimeSpan.FromSeconds(1);

    readonly Dictionary<string, List<ChatLine>> talks = [];
    Task opening = Task.CompletedTask;
    int pages;
    bool isLoading, isClosed;

    static UserManager Player => UserManager.Instance;
    static TapChatAPI Chat => TapChatAPI.Instance;

    /// <summary>Somebody says something; what was said before comes without a word.</summary>
    public event Action<string, ChatLine>? Said;

    /// <summary>So many lines of the world were put before the others.</summary>
    public event Action<int>? Older;

    public List<ChatLine> Of(string talk) => talks.TryGetValue(talk, out var lines) ? lines : talks[talk] = [];

    public static bool IsUnread(string friend) => Chat.isUnreadMessages.GetValueOrDefault(friend);

    public Task Open() => opening = Begin();

    async Task Begin()
    {
        talks.Clear();
        if (Player.friendInfos.Count == 0) await TapFriendsAPI.Instance.InitFriendInfos();
        if (isClosed) return;                                                       // whoever came after him hears already
        // First of all: what was written while the player was away comes as soon as the chat opens.
        await Chat.AddListener(Hear, (friend, sender, message, _) =>
        {
            if (MayTalk(friend) && !IsBlocked(sender)) Recall(friend, new(sender, message.Text, message.Time));
        });
        if (isClosed) return;
        if (!await Chat.JoinComprehensiveChatRoom(Before)) _ = Cloud.Alone(JoinLater);
    }

    /// <summary>A lost answer doesn't leave him without the world.</summary>
    async Task JoinLater()
    {
        do await Task.Delay(pause, DateTimeUtil.Clock);
        while (!isClosed && !await Chat.JoinComprehensiveChatRoom(Before));
        if (!isClosed) Older?.Invoke(0);
    }

    /// <summary>Nobody looks at it any more.</summary>
    public void Close() => isClosed = true;

    /// <summary>Reads the page before the oldest line. One that brings nothing was the last.</summary>
    public async Task ReadOlder()
    {
        if (isLoading || pages == MostPages) return;
        (isLoading, pages) = (true, pages + 1);
        int before = Of(World).Count;
        isLoading = await Chat.RefreshComprehensiveChat(Before) && Of(World).Count == before;
    }

    /// <summary>The player says something. While he is muted only he sees it.</summary>
    public async Task Say(string talk, string text)
    {
        var own = new User(Player.ObjectId, Player.UserName, Player.Avatar, Player.ShortId, "", false);
        Add(talk, new(new(own, true, null), text, DateTimeUtil.GetTimestamp()));
        if (Player.endChatBannedTime > DateTimeUtil.GetBeiJingTime()) return;
        await opening;                                                              // he may write as soon as he sees the field
        if (talk == World && !Chat.conversations.ContainsKey(World)) await (opening = Chat.JoinComprehensiveChatRoom(Before));
        await Chat.SendChat(talk, text);
    }

    void Hear(bool isWorld, FriendRecord sender, string text, long time)
    {
        if (!IsBlocked(sender) && (isWorld || MayTalk(sender.User.Id))) Add(isWorld ? World : sender.User.Id, new(sender, text, time));
    }

    void Add(string talk, ChatLine line)
    {
        Of(talk).Add(line);
        Said?.Invoke(talk, line);
    }

    /// <summary>Somebody may speak while it is read what was said before: his line comes twice then.</summary>
    bool IsThere(string talk, ChatLine line) => Of(talk).Exists(other => other.Time == line.Time && other.Text == line.Text && other.Sender.User.Id == line.Sender.User.Id);

    void Recall(string friend, ChatLine line)
    {
        if (IsThere(friend, line)) return;
        int later = Of(friend).FindIndex(other => other.Time > line.Time);
        Of(friend).Insert(later < 0 ? Of(friend).Count : later, line);
    }

    void Before(FriendRecord sender, string text, long time, bool isFirstPage)
    {
        var line = new ChatLine(sender, text, time);
        if (IsBlocked(sender) || IsThere(World, line)) return;
        Of(World).Insert(0, line);
        if (!isFirstPage) Older?.Invoke(1);
    }

    static bool IsBlocked(FriendRecord sender) => Player.friendBlockList.Contains(sender.User.Id);
    static bool MayTalk(string friend) => TapFriendsAPI.Instance.GetFriendInfo(friend) != null;
}
