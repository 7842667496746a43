namespace Velmora.Online;

/// <summary>
/// The signed-in player's chat. It delivers each message once and in order, and fetches those that a broken connection lost.
/// Use it only on the thread that created it.
/// </summary>
public sealed class ChatClient
{
    const int Page = 100;

    /// <summary>Message numbers of a conversation: the last one received, the last one that the listener has handled, and the newest known.</summary>
    sealed class Inbox(Conversation conversation, long received)
    {
        public readonly Conversation Conversation = conversation;
        public long Received = received, Handled = received, Newest = received;
        public bool IsAsking;
    }

    readonly Connection connection;
    readonly Dictionary<string, Inbox> inboxes = [];
    readonly List<ChatMessage> early = [];
    int opening;
    bool isOpen;

    public ChatClient(Connection connection)
    {
        this.connection = connection;
        var loop = SynchronizationContext.Current ?? new SynchronizationContext();
        connection.Hear<MessageNotice>(notice => _ = Arrived(notice.Message));
        connection.Resumed += () => loop.Post(_ => _ = Resume(), null);
    }

    /// <summary>Receives each message of other players. While it is null, messages wait.</summary>
    public Func<ChatMessage, Task>? OnMessage { get; set; }

    /// <summary>Receives, after opening, the conversations with unread messages and how many there are.</summary>
    public Func<IReadOnlyList<(Conversation Conversation, int Count)>, Task>? OnUnread { get; set; }

    /// <summary>Called when a broken connection has been restored.</summary>
    public Action? OnResumed { get; set; }

    public Task Open() => Hold(async () =>
    {
        isOpen = true;
        var unread = new List<(Conversation, int)>();
        foreach (var (conversation, last, read) in await connection.Ask(new OpenChat()))
        {
            var inbox = Box(conversation, read);
            long first = Math.Max(inbox.Received, read);
            if (OnUnread != null && last > first) unread.Add((conversation, (int)Math.Min(last - first, Page)));
            inbox.Received = inbox.Newest = OnUnread != null ? Math.Max(inbox.Received, last) : first;
        }
        if (unread.Count > 0) await OnUnread!(unread);
        foreach (var inbox in inboxes.Values) inbox.Handled = inbox.Received;
    });

    /// <summary>Runs the work and holds back messages that arrive meanwhile. Afterwards it delivers those that the work hasn't fetched.</summary>
    public async Task Hold(Func<Task> work)
    {
        opening++;
        try { await work(); }
        finally
        {
            if (--opening == 0)
            {
                var waiting = early.ToArray();
                early.Clear();
                foreach (var message in waiting) await Arrived(message);
            }
        }
    }

    /// <summary>Stops delivering messages.</summary>
    public void Close()
    {
        isOpen = false;
        inboxes.Clear();
    }

    public Task<Conversation[]> FindRooms(string name) => connection.Ask(new FindRooms(name));

    public async Task<Conversation> MakeRoom(string name)
    {
        var room = await connection.Ask(new MakeRoom(name));
        await Join(room);
        return room;
    }

    public Task<Conversation> MakeConversation(string with) => connection.Ask(new MakeConversation(with));

    /// <returns>The number of the last message before the player joined.</returns>
    public async Task<long> Join(Conversation room)
    {
        long last = await connection.Ask(new JoinRoom(room.Id));
        var inbox = Box(room, last);
        inbox.Received = inbox.Newest = Math.Max(inbox.Received, last);
        return last;
    }

    public async Task<ChatMessage> Send(Conversation conversation, string text)
    {
        var message = await connection.Ask(new SendMessage(conversation.Id, text));
        HasSaid(message);
        return message;
    }

    /// <summary>Registers the player's own message, so that it counts neither as missing nor as unread.</summary>
    public void HasSaid(ChatMessage message)
    {
        var inbox = Box(message.Conversation, Before(message));
        if (message.Number == inbox.Received + 1) inbox.Received++;
        if (message.Number == inbox.Handled + 1) inbox.Handled++;
    }

    /// <summary>Returns the newest messages below a number, oldest first.</summary>
    public Task<ChatMessage[]> Messages(Conversation conversation, int limit, long before) =>
        connection.Ask(new ListMessages(conversation.Id, limit, before));

    /// <summary>Returns the messages that <see cref="OnUnread"/> has counted. Later ones are delivered as usual.</summary>
    public Task<ChatMessage[]> Unread(Conversation conversation, int count) =>
        connection.Ask(new ListMessages(conversation.Id, count, Before: inboxes.TryGetValue(conversation.Id, out var inbox) ? inbox.Received + 1 : null));

    /// <summary>Marks a message as seen, so that it can be marked as read while <see cref="OnMessage"/> is still running.</summary>
    public void Take(ChatMessage message)
    {
        if (inboxes.TryGetValue(message.Conversation.Id, out var inbox)) inbox.Handled = Math.Max(inbox.Handled, message.Number);
    }

    /// <summary>Marks as read what the player has seen. Messages that are still on their way stay unread.</summary>
    public Task MarkRead(Conversation conversation) =>
        connection.Ask(new MarkRead(conversation.Id, inboxes.TryGetValue(conversation.Id, out var inbox) ? inbox.Handled : null));

    /// <summary>Returns where a new inbox begins: in a room just before this message, with a friend at the first message of all.</summary>
    static long Before(ChatMessage message) => message.Conversation.IsTransient ? message.Number - 1 : 0;

    Inbox Box(Conversation conversation, long received) =>
        inboxes.TryGetValue(conversation.Id, out var inbox) ? inbox : inboxes[conversation.Id] = new(conversation, received);

    async Task Arrived(ChatMessage message)
    {
        if (opening > 0) early.Add(message);
        if (opening > 0 || !isOpen || OnMessage == null) return;
        var inbox = Box(message.Conversation, Before(message));
        inbox.Newest = Math.Max(inbox.Newest, message.Number);
        if (inbox.IsAsking || message.Number <= inbox.Received) return;
        if (message.Number > inbox.Received + 1 && !message.Conversation.IsTransient) await CatchUp(inbox);
        else                                // busy rooms drop messages, so a gap is normal
        {
            inbox.Received = message.Number;
            await OnMessage(message);
            Take(message);
        }
    }

    async Task CatchUp(Inbox inbox)
    {
        if (inbox.IsAsking) return;         // the running loop continues up to the newest one
        inbox.IsAsking = true;
        try
        {
            while (isOpen && inbox.Received < inbox.Newest && OnMessage is { } hand)
            {
                var missing = await connection.Ask(new ListMessages(inbox.Conversation.Id, Page, After: inbox.Received));
                foreach (var message in missing)
                {
                    inbox.Received = message.Number;
                    if (message.From != connection.SignedIn?.User.Id) await hand(message);
                    Take(message);
                }
                if (missing.Length == 0) inbox.Received = inbox.Newest;
            }
        }
        finally { inbox.IsAsking = false; }
    }

    async Task Resume()
    {
        if (!isOpen) return;
        OnResumed?.Invoke();
        foreach (var (conversation, last, _) in await connection.Ask(new OpenChat())) Box(conversation, 0).Newest = last;
        foreach (var inbox in inboxes.Values.ToArray())
            try
            {
                if (inbox.Conversation.IsTransient)
                {
                    inbox.Newest = await connection.Ask(new JoinRoom(inbox.Conversation.Id));
                    inbox.Received = Math.Max(inbox.Received, inbox.Newest - Page);       // one page is enough: nobody reads an hour of room chat
                }
                await CatchUp(inbox);
            }
            catch (CloudException refusal) when (!refusal.MayPass) { inboxes.Remove(inbox.Conversation.Id); }      // closed to this player
    }
}
