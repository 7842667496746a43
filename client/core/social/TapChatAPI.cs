namespace Velmora.Client.Core;

/// <summary>
/// Chat rooms and private chats. The server pushes new messages. Private messages, their order and unread marks are
/// kept until the player signs out. If nobody is signed in, all methods do nothing.
/// </summary>
public sealed class TapChatAPI
{
    public const string MessageLost = "消息没有送达";
    const int PageSize = 20;

    /// <summary>How long a message to a room may wait for a connection. Older messages are dropped.</summary>
    static readonly TimeSpan roomMessageLifetime = TimeSpan.FromMinutes(1);

    static readonly PerGame<TapChatAPI> instance = new(static () => new());

    /// <param name="conversation">the key of a chat room, or the ID of the player who sent a private message</param>
    public delegate void MessageHandler(string conversation, FriendRecord sender, string text, long time);
    public delegate void HistoryHandler(FriendRecord sender, string text, long time, bool isFirstPage);
    public delegate void RecordHandler(string userId, FriendRecord sender, ChatMessage message, bool isUnread);

    public static TapChatAPI Instance => instance.Value;

    /// <summary>
    /// The IDs of players with whom the player has exchanged private messages. The latest conversation is last.
    /// </summary>
    public readonly List<string> friendChatOrder = [];

    /// <summary>The private messages, by the ID of the other player.</summary>
    public readonly Dictionary<string, List<ChatMessage>> messageRecordings = [];

    /// <summary>Whether there are unread private messages, by the ID of the other player.</summary>
    public readonly Dictionary<string, bool> isUnreadMessages = [];

    /// <summary>Conversations, by the key of the chat room or the ID of the other player.</summary>
    public readonly Dictionary<string, Conversation> conversations = [];

    /// <summary>The oldest message that has been loaded from each chat room.</summary>
    readonly Dictionary<ChatRoom, ChatMessage> oldestMessage = [];

    TapChatAPI() => Outbox.Instance.Completed += OnSent;

    static UserManager Player => UserManager.Instance;
    static ChatClient? Chat => Player.Chat;

    /// <summary>
    /// Subscribes to new messages. Each call replaces the last subscription.
    /// </summary>
    /// <param name="onShowMessageRecordings">receives the private messages that have arrived earlier</param>
    public Task AddListener(MessageHandler handler, RecordHandler? onShowMessageRecordings = null) =>
        RunWithClient(async chat =>
    {
        // The chat reports new connections, after which the friends' status must be restored, too.
        chat.OnReconnected = () => _ = TapFriendsAPI.Instance.RestoreAfterReconnect();
        chat.OnMessage = message => Cloud.RunAndLogErrors(() =>
        {
            Receive(message, handler);
            return Task.CompletedTask;
        });
        if (onShowMessageRecordings == null) return;
        foreach (var (userId, messages) in messageRecordings.ToArray())
            foreach (var storedMessage in messages.ToArray())
                if (GetSender(storedMessage) is { } sender)
                    onShowMessageRecordings(userId, sender, storedMessage, isUnreadMessages.GetValueOrDefault(userId));
    });

    /// <summary>Unsubscribes from new messages, and clears all private messages on this device.</summary>
    public void RemoveListener()
    {
        if (Chat is not { } chat) return;
        chat.OnMessage = null;
        friendChatOrder.Clear();
        messageRecordings.Clear();
        isUnreadMessages.Clear();
        conversations.Clear();
        chat.Close();
    }

    /// <summary>Joins a chat room and loads its latest page.</summary>
    /// <returns>false if there was no response, so that the caller must try again</returns>
    public async Task<bool> JoinComprehensiveChatRoom(ChatRoom chatRoom, HistoryHandler handler)
    {
        bool mustTryAgain = Chat != null;               // without a signed-in player, there is nothing to join
        await RunWithClient(async chat =>
        {
            Conversation? room = null;
            long lastNumber = 0;
            await chat.DeferMessagesDuring(async () =>
            {
                await chat.Open();
                room = (await chat.FindRooms(chatRoom.Name)).FirstOrDefault();
                if (room != null) lastNumber = await chat.Join(room);
                room ??= await chat.GetOrCreateRoom(chatRoom.Name);
                conversations[chatRoom.Key] = room;
            });
            // The server pushes all messages after this page.
            if (lastNumber > 0)
            {
                var page = await chat.GetMessages(room!, PageSize, beforeNumber: lastNumber + 1);
                HandlePage(chatRoom, page, handler, isFirstPage: true);
            }
            mustTryAgain = false;
        });
        return !mustTryAgain;
    }

    /// <summary>Loads the messages before the oldest one that has been loaded.</summary>
    /// <returns>whether the request succeeded</returns>
    public async Task<bool> RefreshComprehensiveChat(ChatRoom chatRoom, HistoryHandler handler)
    {
        bool hasSucceeded = false;
        await RunWithClient(async chat =>
        {
            if (conversations.TryGetValue(chatRoom.Key, out var room)
                && oldestMessage.TryGetValue(chatRoom, out var oldest))
            {
                var page = await chat.GetMessages(room, PageSize, oldest.Number);
                HandlePage(chatRoom, page, handler, isFirstPage: false);
            }
            hasSucceeded = true;
        });
        return hasSucceeded;
    }

    /// <summary>
    /// Sends a message. If the client is offline, the message is sent later. Returns null if nobody is signed in.
    /// </summary>
    /// <param name="key">the key of a chat room, or a player's ID</param>
    public QueuedChange? SendChat(string key, string content)
    {
        if (Chat == null) return null;
        if (ChatRoom.Of(key) is { } chatRoom)
            return Outbox.Instance.Post(new WriteTo(chatRoom.Name, IsRoom: true, content), MessageLost,
                roomMessageLifetime);
        return Outbox.Instance.Post(new WriteTo(key, IsRoom: false, content), MessageLost);
    }

    /// <summary>Returns the messages to a player that haven't been sent yet.</summary>
    public static IEnumerable<(QueuedChange Change, string Text)> GetUnsentMessages(string userId) =>
        Outbox.Instance.PendingChanges.Where(static change => change.Name == nameof(WriteTo))
            .Select(static change => (Change: change, Message: CloudJson.Read<WriteTo>(change.Body)))
            .Where(entry => entry.Message.To == userId)
            .Select(static entry => (entry.Change, entry.Message.Text));

    void OnSent(QueuedChange change, Response response)
    {
        if (change.Name != nameof(WriteTo) || response.Code != 0 || Chat == null) return;
        var request = CloudJson.Read<WriteTo>(change.Body);
        var message = CloudJson.Read<ChatMessage>(response.Result);
        Chat.ConfirmSent(message);
        if (request.IsRoom) return;
        conversations[request.To] = message.Conversation;
        AddToHistory(request.To, message);
    }

    /// <summary>Marks all messages from a player as read.</summary>
    public Task OnRead(string userId) => RunWithClient(async chat =>
    {
        if (isUnreadMessages.TryGetValue(userId, out bool isUnread) && !isUnread) return;
        isUnreadMessages[userId] = false;
        if (conversations.TryGetValue(userId, out var conversation)) await chat.MarkRead(conversation);
    });

    static Task RunWithClient(Func<ChatClient, Task> work) =>
        Chat is { } chat ? Cloud.RunAndLogErrors(() => work(chat)) : Task.CompletedTask;

    void Receive(ChatMessage message, MessageHandler handler)
    {
        if (GetSender(message) is not { } sender || Chat is not { OnMessage: not null } chat) return;
        message = message with { Text = SensitiveWordsManager.Mask(message.Text) };
        var chatRoom = Array.Find(ChatRoom.All, room => room.Name == message.Conversation.Name);
        if (chatRoom == null)
        {
            AddToHistory(sender.User.Id, message);
            isUnreadMessages[sender.User.Id] = true;
            conversations[sender.User.Id] = message.Conversation;
        }
        chat.MarkSeen(message);
        handler(chatRoom?.Key ?? sender.User.Id, sender, message.Text, message.Time);
    }

    void AddToHistory(string userId, ChatMessage message)
    {
        friendChatOrder.Remove(userId);
        friendChatOrder.Add(userId);
        if (!messageRecordings.TryGetValue(userId, out var history))
        {
            history = [];
            messageRecordings[userId] = history;
        }
        history.Add(message);
    }

    void HandlePage(ChatRoom chatRoom, ChatMessage[] page, HistoryHandler handler, bool isFirstPage)
    {
        if (page.Length > 0) oldestMessage[chatRoom] = page[0];
        foreach (var message in page.Reverse())
            if (GetSender(message) is { } sender)
                handler(sender, SensitiveWordsManager.Mask(message.Text), message.Time, isFirstPage);
    }

    /// <summary>Returns null if the sender's account no longer exists.</summary>
    static FriendRecord? GetSender(ChatMessage message) =>
        message.Sender is { } writer ? new(writer, Online: true, RichPresence: null) : null;
}
