namespace Velmora.Client.Core;

/// <summary>
/// The open rooms and private chats. Messages only come by push; private ones are kept, with who wrote last and what is
/// unread, until the player signs out. Without a signed-in player nothing happens here.
/// </summary>
public sealed class TapChatAPI
{
    public const string Lost = "消息没有送达";
    const int Page = 20;

    /// <summary>What is said to all is soon out of date.</summary>
    static readonly TimeSpan news = TimeSpan.FromMinutes(1);

    static readonly PerGame<TapChatAPI> own = new(static () => new());

    /// <param name="talk">the key of an open room, or the id of who has written to the player alone</param>
    public delegate void MessageHandler(string talk, FriendRecord sender, string text, long time);
    public delegate void HistoryHandler(FriendRecord sender, string text, long time, bool isFirstPage);
    public delegate void RecordHandler(string userId, FriendRecord sender, ChatMessage message, bool isUnread);

    public static TapChatAPI Instance => own.Value;

    /// <summary>Who wrote or was written to, the latest last.</summary>
    public readonly List<string> friendChatOrder = [];
    public readonly Dictionary<string, List<ChatMessage>> messageRecordings = [];
    public readonly Dictionary<string, bool> isUnreadMessages = [];
    public readonly Dictionary<string, Conversation> conversations = [];

    /// <summary>Of each open room, as far as it was read.</summary>
    readonly Dictionary<ChatRoom, ChatMessage> oldestMessage = [];

    TapChatAPI() => Outbox.Instance.Ended += HasSaid;

    static UserManager Player => UserManager.Instance;
    static ChatClient? Chat => Player.Chat;

    /// <summary>Hears new messages from now on, in place of whoever did before, and gets the private ones kept so far.</summary>
    public Task AddListener(MessageHandler message, RecordHandler? onShowMessageRecordings = null) => With(async chat =>
    {
        chat.OnResumed = () => _ = TapFriendsAPI.Instance.ComeBack();
        chat.OnMessage = came => Cloud.Alone(() =>
        {
            Receive(came, message);
            return Task.CompletedTask;
        });
        chat.OnUnread = unread => Cloud.Alone(async () =>
        {
            foreach (var (conversation, count) in unread)
                foreach (var came in await chat.Unread(conversation, count))
                    if (came.From != Player.ObjectId) Receive(came, message);
        });
        if (onShowMessageRecordings == null) return;
        foreach (var (userId, messages) in messageRecordings.ToArray())
            foreach (var kept in messages.ToArray())
                if (Sender(kept) is { } sender) onShowMessageRecordings(userId, sender, kept, isUnreadMessages.GetValueOrDefault(userId));
    });

    public void RemoveListener()
    {
        if (Chat is not { } chat) return;
        (chat.OnMessage, chat.OnUnread) = (null, null);
        friendChatOrder.Clear();
        messageRecordings.Clear();
        isUnreadMessages.Clear();
        conversations.Clear();
        chat.Close();
    }

    /// <summary>Hears an open room from now on, and reads its last page.</summary>
    /// <returns>false: an answer was lost, and it takes another call</returns>
    public async Task<bool> JoinComprehensiveChatRoom(ChatRoom open, HistoryHandler message)
    {
        bool isLost = Chat != null;
        await With(async chat =>
        {
            var (room, last) = (default(Conversation), 0L);
            await chat.Hold(async () =>
            {
                await chat.Open();
                room = (await chat.FindRooms(open.Name)).FirstOrDefault();
                if (room != null) last = await chat.Join(room);
                conversations[open.Key] = room ??= await chat.MakeRoom(open.Name);
            });
            // Whatever comes after the last one is heard live.
            if (last > 0) HandOver(open, await chat.Messages(room!, Page, before: last + 1), message, isFirstPage: true);
            isLost = false;
        });
        return !isLost;
    }

    /// <summary>The page before the oldest message known.</summary>
    /// <returns>whether it was read</returns>
    public async Task<bool> RefreshComprehensiveChat(ChatRoom open, HistoryHandler message)
    {
        bool isRead = false;
        await With(async chat =>
        {
            if (conversations.TryGetValue(open.Key, out var room) && oldestMessage.TryGetValue(open, out var oldest))
                HandOver(open, await chat.Messages(room, Page, oldest.Number), message, isFirstPage: false);
            isRead = true;
        });
        return isRead;
    }

    /// <summary>It arrives as soon as there is a line. Null: nobody is signed in.</summary>
    /// <param name="key">of an open room, else a player's id</param>
    public PostedChange? SendChat(string key, string content)
    {
        if (Chat == null) return null;
        return ChatRoom.Of(key) is { } open ? Outbox.Instance.Post(new WriteTo(open.Name, IsRoom: true, content), Lost, news)
            : Outbox.Instance.Post(new WriteTo(key, IsRoom: false, content), Lost);
    }

    /// <summary>What he has written to somebody, and nobody has heard yet.</summary>
    public static IEnumerable<(PostedChange Posted, string Text)> Unheard(string userId) =>
        Outbox.Instance.Waiting.Where(static posted => posted.Name == nameof(WriteTo)).Select(static posted => (posted, CloudJson.Read<WriteTo>(posted.Body)))
            .Where(line => line.Item2.To == userId).Select(static line => (line.posted, line.Item2.Text));

    void HasSaid(PostedChange posted, Answer answer)
    {
        if (posted.Name != nameof(WriteTo) || answer.Code != 0 || Chat == null) return;
        var (line, message) = (CloudJson.Read<WriteTo>(posted.Body), CloudJson.Read<ChatMessage>(answer.Result));
        Chat.HasSaid(message);
        if (line.IsRoom) return;
        conversations[line.To] = message.Conversation;
        Keep(line.To, message);
    }

    public Task OnRead(string userId) => With(async chat =>
    {
        if (isUnreadMessages.TryGetValue(userId, out bool isUnread) && !isUnread) return;
        isUnreadMessages[userId] = false;
        if (conversations.TryGetValue(userId, out var conversation)) await chat.MarkRead(conversation);
    });

    static Task With(Func<ChatClient, Task> work) => Chat is { } chat ? Cloud.Alone(() => work(chat)) : Task.CompletedTask;

    void Receive(ChatMessage message, MessageHandler handler)
    {
        if (Sender(message) is not { } sender || Chat is not { OnMessage: not null } chat) return;
        message = message with { Text = SensitiveWordsManager.Mask(message.Text) };
        var open = Array.Find(ChatRoom.All, room => room.Name == message.Conversation.Name);
        if (open == null)
        {
            Keep(sender.User.Id, message);
            isUnreadMessages[sender.User.Id] = true;
            conversations[sender.User.Id] = message.Conversation;
        }
        chat.Take(message);
        handler(open?.Key ?? sender.User.Id, sender, message.Text, message.Time);
    }

    void Keep(string userId, ChatMessage message)
    {
        friendChatOrder.Remove(userId);
        friendChatOrder.Add(userId);
        if (!messageRecordings.TryGetValue(userId, out var kept)) messageRecordings[userId] = kept = [];
        kept.Add(message);
    }

    void HandOver(ChatRoom open, ChatMessage[] page, HistoryHandler handler, bool isFirstPage)
    {
        if (page.Length > 0) oldestMessage[open] = page[0];
        foreach (var message in page.Reverse())
            if (Sender(message) is { } sender) handler(sender, SensitiveWordsManager.Mask(message.Text), message.Time, isFirstPage);
    }

    /// <summary>Null: he is no player any more.</summary>
    static FriendRecord? Sender(ChatMessage message) => message.Writer is { } who ? new(who, true, null) : null;
}
