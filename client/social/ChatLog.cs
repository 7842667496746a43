namespace Velmora.Client.Social;

/// <summary>A message in a chat.</summary>
/// <param name="PendingId">
/// ID of a message from the signed-in player that hasn't been delivered yet; otherwise null
/// </param>
/// <param name="IsLost">whether the message can't be delivered</param>
public readonly record struct ChatLine(FriendRecord Sender, string Text, long Time, Guid? PendingId = null,
    bool IsLost = false)
{
    public bool IsOwn => Sender.User.Id == UserManager.Instance.ObjectId;
}

/// <summary>
/// The messages in the chat rooms and with each friend since the menu opened, oldest first. Messages from blocked
/// players and private messages from strangers are left out.
/// </summary>
public sealed class ChatLog
{
    const int MaxPages = 25;

    readonly Dictionary<string, List<ChatLine>> conversations = [];
    readonly Dictionary<ChatRoom, int> loadedPageCounts = [];

    /// <summary>
    /// Rooms for which no older messages can be requested: they are loading, or all have been loaded.
    /// </summary>
    readonly HashSet<ChatRoom> roomsNotToLoad = [];
    bool isClosed;

    static UserManager Player => UserManager.Instance;
    static TapChatAPI Chat => TapChatAPI.Instance;

    /// <summary>Raised with the conversation when a message from the player has been delivered or has failed.</summary>
    public event Action<string>? SendCompleted;

    /// <summary>Raised for each new message, but not for older messages that are loaded later.</summary>
    public event Action<string, ChatLine>? LineAdded;

    /// <summary>
    /// Raised with the number of older messages that have been inserted at the beginning of a room; 0 if the room was
    /// joined late.
    /// </summary>
    public event Action<ChatRoom, int>? OlderLinesAdded;

    /// <summary>Returns the messages of a conversation: of a room, by its key, or with a friend, by their ID.</summary>
    public List<ChatLine> GetLines(string conversation) =>
        conversations.TryGetValue(conversation, out var lines) ? lines : conversations[conversation] = [];

    public static bool IsUnread(string friendId) => Chat.isUnreadMessages.GetValueOrDefault(friendId);

    public Task Open()
    {
        Outbox.Instance.Completed += CompleteMessage;
        return StartReceiving();
    }

    async Task StartReceiving()
    {
        conversations.Clear();
        if (!Player.areFriendsKnown) await TapFriendsAPI.Instance.InitFriendInfos();
        if (isClosed) return;  // another log has replaced this one
        // Subscribe first: messages that arrived while the player was away are delivered as soon as the chat opens.
        await Chat.AddListener(OnMessage, (friend, sender, message, _) =>
        {
            if (IsFriend(friend) && !IsBlocked(sender)) InsertByTime(friend, new(sender, message.Text, message.Time));
        });
        if (isClosed) return;
        foreach (string friend in Player.friendInfos.Select(static friend => friend.User.Id))
            foreach (var (change, text) in TapChatAPI.GetUnsentMessages(friend))
                if (!GetLines(friend).Exists(line => line.PendingId == change.Number))
                    GetLines(friend).Add(new(OwnRecord, text, change.Written, change.Number));
        foreach (var room in ChatRoom.All)
            if (!await Chat.JoinComprehensiveChatRoom(room, CreateHistoryHandler(room)))
                _ = Cloud.RunAndLogErrors(() => JoinLater(room));
    }

    /// <summary>Tries to join a room until the server responds.</summary>
    async Task JoinLater(ChatRoom room)
    {
        bool hasJoined = await Retry.RunUntilSuccess(
            () => Chat.JoinComprehensiveChatRoom(room, CreateHistoryHandler(room)),
            () => !isClosed, DateTimeUtil.Clock);
        if (hasJoined && !isClosed) OlderLinesAdded?.Invoke(room, 0);
    }

    /// <summary>Stops receiving messages.</summary>
    public void Close()
    {
        isClosed = true;
        Outbox.Instance.Completed -= CompleteMessage;
    }

    /// <summary>
    /// Loads a page with the messages before the oldest one. If the page is empty, there are no older messages.
    /// </summary>
    public async Task ReadOlder(ChatRoom room)
    {
        int page = loadedPageCounts.GetValueOrDefault(room), lineCount = GetLines(room.Key).Count;
        if (page == MaxPages || roomsNotToLoad.Contains(room)) return;
        roomsNotToLoad.Add(room);
        loadedPageCounts[room] = page + 1;
        bool hasSucceeded = await Chat.RefreshComprehensiveChat(room, CreateHistoryHandler(room));
        // After an empty page, the room stays in the set: there are no older messages.
        bool isPageEmpty = hasSucceeded && GetLines(room.Key).Count == lineCount;
        if (!isPageEmpty) roomsNotToLoad.Remove(room);
    }

    /// <summary>Sends a message. If the player is muted, nobody else sees it.</summary>
    public void Send(string conversation, string text)
    {
        bool isMuted = Player.endChatBannedTime > DateTimeUtil.GetBeiJingTime();
        Add(conversation,
            new(OwnRecord, text, DateTimeUtil.GetTimestamp(),
                isMuted ? null : Chat.SendChat(conversation, text)?.Number));
    }

    static FriendRecord OwnRecord =>
        new(new(Player.ObjectId, Player.UserName, Player.Avatar, Player.ShortId, "", false), true, null);

    void CompleteMessage(QueuedChange change, Response response)
    {
        foreach (var (conversation, lines) in conversations)
            if (lines.FindIndex(line => line.PendingId == change.Number) is >= 0 and var index)
            {
                lines[index] = lines[index] with
                {
                    PendingId = null,
                    Time = response.Code == 0 ? CloudJson.Read<ChatMessage>(response.Result).Time : lines[index].Time,
                    IsLost = Outbox.GetErrorMessage(change, response) != ""
                };
                SendCompleted?.Invoke(conversation);
                return;
            }
    }

    void OnMessage(string conversation, FriendRecord sender, string text, long time)
    {
        if (!IsBlocked(sender) && (ChatRoom.Of(conversation) != null || IsFriend(conversation)))
            Add(conversation, new(sender, text, time));
    }

    void Add(string conversation, ChatLine line)
    {
        GetLines(conversation).Add(line);
        LineAdded?.Invoke(conversation, line);
    }

    /// <summary>
    /// Returns whether the conversation contains a message. Messages that are sent while older ones are loading can
    /// arrive twice.
    /// </summary>
    bool Contains(string conversation, ChatLine line) =>
        GetLines(conversation)
            .Exists(other => (other.Time == line.Time || other.PendingId != null) && other.Text == line.Text
            && other.Sender.User.Id == line.Sender.User.Id);

    void InsertByTime(string friendId, ChatLine line)
    {
        if (Contains(friendId, line)) return;
        int index = GetLines(friendId).FindIndex(other => other.Time > line.Time);
        GetLines(friendId).Insert(index < 0 ? GetLines(friendId).Count : index, line);
    }

    TapChatAPI.HistoryHandler CreateHistoryHandler(ChatRoom room) => (sender, text, time, isFirstPage) =>
    {
        var line = new ChatLine(sender, text, time);
        if (IsBlocked(sender) || Contains(room.Key, line)) return;
        GetLines(room.Key).Insert(0, line);
        if (!isFirstPage) OlderLinesAdded?.Invoke(room, 1);
    };

    static bool IsBlocked(FriendRecord sender) => Player.HasBlocked(sender.User.Id);
    static bool IsFriend(string friendId) => TapFriendsAPI.Instance.GetFriendInfo(friendId) != null;
}
