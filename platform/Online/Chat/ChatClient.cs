namespace Velmora.Online;

/// <summary>
/// The signed-in player's chat. It delivers each message once and in order. After a connection loss, it fetches the
/// messages that the client has missed. Use it only on the thread that created it.
/// </summary>
public sealed class ChatClient
{
    const int MessagesPerRequest = 100;

    /// <summary>The numbers up to which the client has received and handled the messages of a conversation.</summary>
    sealed class Inbox(Conversation conversation, long lastReceived)
    {
        public readonly Conversation Conversation = conversation;
        public long LastReceived = lastReceived;    // last message that has arrived
        public long LastHandled = lastReceived;     // last message that OnMessage has handled
        public long LastKnown = lastReceived;       // last message that exists, as far as the client knows
        public long LastRead;                       // last message that the server has marked as read
        public bool IsFetching;

        /// <summary>
        /// Continues after an earlier message, because the server's operator has restored a backup. The next messages
        /// have numbers that others had before.
        /// </summary>
        public void GoBackTo(long number)
        {
            LastReceived = number;
            LastHandled = number;
            LastKnown = number;
        }
    }

    readonly Connection connection;
    readonly Dictionary<string, Inbox> inboxes = [];
    readonly List<ChatMessage> deferredMessages = [];
    int deferralCount;
    bool isOpen;

    public ChatClient(Connection connection)
    {
        this.connection = connection;
        var loop = SynchronizationContext.Current ?? new SynchronizationContext();
        connection.Subscribe<MessageNotification>(notification => _ = HandleMessage(notification.Message));
        connection.Reconnected += () => loop.Post(state => _ = Resume(), null);
    }

    /// <summary>
    /// Receives each message of other players, including private messages that are unread when the chat opens. While it
    /// is null, no messages are delivered.
    /// </summary>
    public Func<ChatMessage, Task>? OnMessage { get; set; }

    /// <summary>Called when a broken connection has been restored.</summary>
    public Action? OnReconnected { get; set; }

    /// <summary>Subscribes to new messages, and delivers the last unread messages of each conversation.</summary>
    public Task Open() => DeferMessagesDuring(async () =>
    {
        isOpen = true;
        var openedInboxes = new List<Inbox>();
        var conversations = await connection.Request(new OpenChat());
        foreach (var (conversation, lastNumber, lastReadNumber) in conversations)
        {
            var inbox = GetOrAddInbox(conversation, lastReadNumber);
            inbox.LastRead = lastReadNumber;
            inbox.LastKnown = Math.Max(inbox.LastKnown, lastNumber);
            long lastSkipped = Math.Max(lastReadNumber, inbox.LastKnown - MessagesPerRequest);
            inbox.LastReceived = Math.Max(inbox.LastReceived, lastSkipped);
            inbox.LastHandled = Math.Max(inbox.LastHandled, lastSkipped);
            openedInboxes.Add(inbox);
        }
        await CatchUp(openedInboxes);
    });

    /// <summary>
    /// Runs the work and defers messages that arrive during it. Afterwards, delivers the deferred messages that the
    /// work hasn't fetched.
    /// </summary>
    public async Task DeferMessagesDuring(Func<Task> work)
    {
        deferralCount++;
        try { await work(); }
        finally
        {
            deferralCount--;
            if (deferralCount == 0)
            {
                var messages = deferredMessages.ToArray();
                deferredMessages.Clear();
                foreach (var message in messages) await HandleMessage(message);
            }
        }
    }

    /// <summary>Stops delivering messages.</summary>
    public void Close()
    {
        isOpen = false;
        inboxes.Clear();
    }

    public Task<Conversation[]> FindRooms(string name) => connection.Request(new FindChatRooms(name));

    public async Task<Conversation> GetOrCreateRoom(string name)
    {
        var room = await connection.Request(new CreateChatRoom(name));
        await Join(room);
        return room;
    }

    internal Task<Conversation> GetOrCreateConversation(string player) =>
        connection.Request(new CreateConversation(player));

    /// <returns>The number of the last message before the player joined.</returns>
    public async Task<long> Join(Conversation room)
    {
        long lastReceived = inboxes.GetValueOrDefault(room.Id)?.LastReceived ?? 0;
        long lastNumber = await connection.Request(new JoinChatRoom(room.Id));
        var inbox = GetOrAddInbox(room, lastNumber);
        if (lastNumber < lastReceived) inbox.GoBackTo(lastNumber);
        inbox.LastKnown = Math.Max(inbox.LastReceived, lastNumber);
        inbox.LastReceived = inbox.LastKnown;
        return lastNumber;
    }

    public async Task<ChatMessage> Send(Conversation conversation, string text)
    {
        var message = await connection.Request(new SendMessage(conversation.Id, text));
        ConfirmSent(message);
        return message;
    }

    /// <summary>Registers the player's own message, so that it counts neither as missing nor as unread.</summary>
    public void ConfirmSent(ChatMessage message)
    {
        var inbox = GetOrAddInbox(message.Conversation, GetStartOfInbox(message));
        if (message.Number == inbox.LastReceived + 1) inbox.LastReceived++;
        if (message.Number == inbox.LastHandled + 1) inbox.LastHandled++;
    }

    /// <summary>Returns the newest messages below a number, oldest first.</summary>
    public Task<ChatMessage[]> GetMessages(Conversation conversation, int limit, long beforeNumber) =>
        connection.Request(new ListMessages(conversation.Id, limit, beforeNumber));

    /// <summary>
    /// Marks a message as seen, so that it can be marked as read while <see cref="OnMessage"/> is running.
    /// </summary>
    public void MarkSeen(ChatMessage message)
    {
        if (inboxes.TryGetValue(message.Conversation.Id, out var inbox))
            inbox.LastHandled = Math.Max(inbox.LastHandled, message.Number);
    }

    /// <summary>
    /// Marks the messages that the player has seen as read. Messages that haven't arrived yet stay unread.
    /// </summary>
    public async Task MarkRead(Conversation conversation)
    {
        var inbox = inboxes.GetValueOrDefault(conversation.Id);
        long? lastSeen = inbox?.LastHandled;
        await connection.Request(new MarkRead(conversation.Id, lastSeen));
        if (inbox != null && lastSeen > inbox.LastRead) inbox.LastRead = lastSeen.Value;
    }

    /// <summary>
    /// Returns the number after which a new inbox begins: in a room, the number before this message; in a private
    /// conversation, 0.
    /// </summary>
    static long GetStartOfInbox(ChatMessage message) => message.Conversation.IsTransient ? message.Number - 1 : 0;

    Inbox GetOrAddInbox(Conversation conversation, long lastReceived)
    {
        if (inboxes.TryGetValue(conversation.Id, out var inbox)) return inbox;
        inbox = new(conversation, lastReceived);
        inboxes[conversation.Id] = inbox;
        return inbox;
    }

    async Task HandleMessage(ChatMessage message)
    {
        if (deferralCount > 0)
        {
            deferredMessages.Add(message);
            return;
        }
        if (!isOpen || OnMessage == null) return;
        var inbox = GetOrAddInbox(message.Conversation, GetStartOfInbox(message));
        inbox.LastKnown = Math.Max(inbox.LastKnown, message.Number);
        if (inbox.IsFetching || message.Number <= inbox.LastReceived) return;
        // Busy rooms drop messages, so a gap is normal there.
        bool isMissingMessages = !message.Conversation.IsTransient && message.Number > inbox.LastReceived + 1;
        if (isMissingMessages)
        {
            await CatchUp(inbox);
            return;
        }
        inbox.LastReceived = message.Number;
        await OnMessage(message);
        MarkSeen(message);
    }

    async Task CatchUp(Inbox inbox)
    {
        if (inbox.IsFetching) return;         // the loop below is running, and also fetches the newest message
        inbox.IsFetching = true;
        try
        {
            while (isOpen && inbox.LastReceived < inbox.LastKnown && OnMessage is { } handle)
            {
                var request = new ListMessages(inbox.Conversation.Id, MessagesPerRequest, After: inbox.LastReceived);
                var missedMessages = await RequestUntilSuccess(request);
                foreach (var message in missedMessages)
                {
                    inbox.LastReceived = message.Number;
                    if (message.From != connection.SignedIn?.User.Id) await handle(message);
                    MarkSeen(message);
                }
                // The server may no longer have these messages.
                if (missedMessages.Length == 0) inbox.LastReceived = inbox.LastKnown;
            }
        }
        finally { inbox.IsFetching = false; }
    }

    async Task Resume()
    {
        if (!isOpen) return;
        OnReconnected?.Invoke();
        await DeferMessagesDuring(async () =>
        {
            var lastNumbers = inboxes.ToDictionary(static inbox => inbox.Key,
                static inbox => (inbox.Value.LastReceived, inbox.Value.LastRead));
            var conversations = await RequestUntilSuccess(new OpenChat());
            foreach (var (conversation, lastNumber, lastReadNumber) in conversations)
            {
                var inbox = GetOrAddInbox(conversation, lastReadNumber);
                // After a restored backup, the server has fewer messages, or players have written others since.
                var (lastReceived, lastRead) = lastNumbers.GetValueOrDefault(conversation.Id);
                if (lastNumber < lastReceived || lastReadNumber < lastRead) inbox.GoBackTo(lastReadNumber);
                inbox.LastRead = lastReadNumber;
                inbox.LastKnown = Math.Max(inbox.LastKnown, lastNumber);
            }
        });
        await CatchUp(inboxes.Values);
    }

    /// <summary>Delivers the messages that the client has missed, one conversation after the other.</summary>
    async Task CatchUp(IEnumerable<Inbox> incompleteInboxes)
    {
        foreach (var inbox in incompleteInboxes.ToArray())
            try
            {
                if (inbox.Conversation.IsTransient)
                {
                    long lastReceived = inbox.LastReceived;
                    long lastNumber = await RequestUntilSuccess(new JoinChatRoom(inbox.Conversation.Id));
                    if (lastNumber < lastReceived) inbox.GoBackTo(lastNumber);
                    inbox.LastKnown = lastNumber;
                    // One page is enough: nobody reads an hour of room chat.
                    inbox.LastReceived = Math.Max(inbox.LastReceived, inbox.LastKnown - MessagesPerRequest);
                }
                await CatchUp(inbox);
            }
            // After other errors, the next message of the conversation requests the missed ones again.
            catch (CloudException exception)
            {
                bool isUnreadable = exception.Code == CloudError.NotFound;
                if (isUnreadable) inboxes.Remove(inbox.Conversation.Id);
            }
    }

    /// <summary>Repeats a request until the server has handled it, the chat is closed or the session ends.</summary>
    Task<T> RequestUntilSuccess<T>(IRequest<T> request) =>
        Retry.Run(() => connection.Request(request), attempts: int.MaxValue,
            canRetry: exception => isOpen && connection.SignedIn != null
                && exception is CloudException { IsTransient: true });
}
