namespace Velmora.Client.Social;

/// <param name="Sending">his own, until it has arrived</param>
/// <param name="IsLost">it never will</param>
public readonly record struct ChatLine(FriendRecord Sender, string Text, long Time, Guid? Sending = null, bool IsLost = false)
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

    readonly Dictionary<string, List<ChatLine>> talks = [];
    int pages;
    bool isLoading, isClosed;

    static UserManager Player => UserManager.Instance;
    static TapChatAPI Chat => TapChatAPI.Instance;

    /// <summary>What he has said in a talk has arrived, or can't.</summary>
    public event Action<string>? Told;

    /// <summary>Somebody says something; what was said before comes without a word.</summary>
    public event Action<string, ChatLine>? Said;

    /// <summary>So many lines of the world were put before the others.</summary>
    public event Action<int>? Older;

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
        if (Player.friendInfos.Count == 0) await TapFriendsAPI.Instance.InitFriendInfos();
        if (isClosed) return;                                                       // whoever came after him hears already
        // First of all: what was written while the player was away comes as soon as the chat opens.
        await Chat.AddListener(Hear, (friend, sender, message, _) =>
        {
            if (MayTalk(friend) && !IsBlocked(sender)) Recall(friend, new(sender, message.Text, message.Time));
        });
        if (isClosed) return;
        foreach (string friend in Player.friendInfos.Select(static friend => friend.User.Id))
            foreach (var (letter, text) in TapChatAPI.Unheard(friend))
                if (!Of(friend).Exists(line => line.Sending == letter.Number)) Of(friend).Add(new(Own, text, letter.Written, letter.Number));
        if (!await Chat.JoinComprehensiveChatRoom(Before)) _ = Cloud.Alone(JoinLater);
    }

    /// <summary>A lost answer doesn't leave him without the world.</summary>
    async Task JoinLater()
    {
        if (await Retry.Later(() => Chat.JoinComprehensiveChatRoom(Before), () => !isClosed, DateTimeUtil.Clock) && !isClosed) Older?.Invoke(0);
    }

    /// <summary>Nobody looks at it any more.</summary>
    public void Close()
    {
        isClosed = true;
        Outbox.Instance.Ended -= HasSaid;
    }

    /// <summary>Reads the page before the oldest line. One that brings nothing was the last.</summary>
    public async Task ReadOlder()
    {
        if (isLoading || pages == MostPages) return;
        (isLoading, pages) = (true, pages + 1);
        int before = Of(World).Count;
        isLoading = await Chat.RefreshComprehensiveChat(Before) && Of(World).Count == before;
    }

    /// <summary>The player says something. While he is muted only he sees it.</summary>
    public void Say(string talk, string text)
    {
        bool isMuted = Player.endChatBannedTime > DateTimeUtil.GetBeiJingTime();
        Add(talk, new(Own, text, DateTimeUtil.GetTimestamp(), isMuted ? null : Chat.SendChat(talk, text)?.Number));
    }

    static FriendRecord Own => new(new(Player.ObjectId, Player.UserName, Player.Avatar, Player.ShortId, "", false), true, null);

    void HasSaid(Letter letter, Answer answer)
    {
        foreach (var (talk, lines) in talks)
            if (lines.FindIndex(line => line.Sending == letter.Number) is >= 0 and var at)
            {
                lines[at] = lines[at] with { Sending = null, Time = answer.Code == 0 ? CloudJson.Read<ChatMessage>(answer.Result).Time : lines[at].Time,
                    IsLost = Outbox.Failure(letter, answer) != "" };
                Told?.Invoke(talk);
                return;
            }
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
    bool IsThere(string talk, ChatLine line) =>
        Of(talk).Exists(other => (other.Time == line.Time || other.Sending != null) && other.Text == line.Text && other.Sender.User.Id == line.Sender.User.Id);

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
