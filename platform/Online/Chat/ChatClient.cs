namespace Velmora.Online;

/// <summary>
/// The signed-in player's messages. Each is handed on once and in its order: what a broken connection has swallowed is
/// asked for. Lives on the thread that made it.
/// </summary>
public sealed class ChatClient
{
    const int Page = 100;

    /// <summary>What is known of a conversation: up to which number its messages have come, and were taken in by who listens.</summary>
    sealed class Inbox(Conversation conversation, long heard)
    {
        public readonly Conversation Conversation = conversation;
        public long Heard = heard, Taken = heard, Newest = heard;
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

    /// <summary>Gets every message of others. Without it they wait.</summary>
    public Func<ChatMessage, Task>? OnMessage { get; set; }

    /// <summary>After opening: conversations with messages that the player hasn't read or heard, and how many.</summary>
    public Func<IReadOnlyList<(Conversation Conversation, int Count)>, Task>? OnUnread { get; set; }

    /// <summary>The connection was broken and stands again.</summary>
    public Action? OnResumed { get; set; }

    public Task Open() => Hold(async () =>
    {
        isOpen = true;
        var unread = new List<(Conversation, int)>();
        foreach (var (conversation, last, read) in await connection.Ask(new OpenChat()))
        {
            var inbox = Box(conversation, read);
            long first = Math.Max(inbox.Heard, read);
            if (OnUnread != null && last > first) unread.Add((conversation, (int)Math.Min(last - first, Page)));
            inbox.Heard = inbox.Newest = OnUnread != null ? Math.Max(inbox.Heard, last) : first;
        }
        if (unread.Count > 0) await OnUnread!(unread);
        foreach (var inbox in inboxes.Values) inbox.Taken = inbox.Heard;
    });

    /// <summary>Messages that come meanwhile are handed on afterwards, those that this hasn't brought already.</summary>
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

    /// <summary>From now on nobody hears here.</summary>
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

    /// <returns>the number of the last message before that</returns>
    public async Task<long> Join(Conversation room)
    {
        long last = await connection.Ask(new JoinRoom(room.Id));
        var inbox = Box(room, last);
        inbox.Heard = inbox.Newest = Math.Max(inbox.Heard, last);
        return last;
    }

    public async Task<ChatMessage> Send(Conversation conversation, string text)
    {
        var message = await connection.Ask(new SendMessage(conversation.Id, text));
        HasSaid(message);
        return message;
    }

    /// <summary>His own message has arrived.</summary>
    public void HasSaid(ChatMessage message)
    {
        var inbox = Box(message.Conversation, Before(message));
        if (message.Number == inbox.Heard + 1) inbox.Heard++;
        if (message.Number == inbox.Taken + 1) inbox.Taken++;
    }

    /// <summary>The newest messages below a number; the oldest first.</summary>
    public Task<ChatMessage[]> Messages(Conversation conversation, int limit, long before) =>
        connection.Ask(new ListMessages(conversation.Id, limit, before));

    /// <summary>Those that <see cref="OnUnread"/> has counted; what has come since is handed on by itself.</summary>
    public Task<ChatMessage[]> Unread(Conversation conversation, int count) =>
        connection.Ask(new ListMessages(conversation.Id, count, Before: inboxes.TryGetValue(conversation.Id, out var inbox) ? inbox.Heard + 1 : null));

    /// <summary>He sees it now, so it can be marked as read, also before <see cref="OnMessage"/> comes back.</summary>
    public void Take(ChatMessage message)
    {
        if (inboxes.TryGetValue(message.Conversation.Id, out var inbox)) inbox.Taken = Math.Max(inbox.Taken, message.Number);
    }

    /// <summary>What is still on its way to him stays unread.</summary>
    public Task MarkRead(Conversation conversation) =>
        connection.Ask(new MarkRead(conversation.Id, inboxes.TryGetValue(conversation.Id, out var inbox) ? inbox.Taken : null));

    /// <summary>What had been heard before the first message that this client knows: of a crowd everything, of a friend nothing.</summary>
    static long Before(ChatMessage message) => message.Conversation.IsTransient ? message.Number - 1 : 0;

    Inbox Box(Conversation conversation, long heard) =>
        inboxes.TryGetValue(conversation.Id, out var inbox) ? inbox : inboxes[conversation.Id] = new(conversation, heard);

    async Task Arrived(ChatMessage message)
    {
        if (opening > 0) early.Add(message);
        if (opening > 0 || !isOpen || OnMessage == null) return;
        var inbox = Box(message.Conversation, Before(message));
        inbox.Newest = Math.Max(inbox.Newest, message.Number);
        if (inbox.IsAsking || message.Number <= inbox.Heard) return;
        if (message.Number > inbox.Heard + 1 && !message.Conversation.IsTransient) await CatchUp(inbox);
        else                                // of what a large crowd says everybody hears a part
        {
            inbox.Heard = message.Number;
            await OnMessage(message);
            Take(message);
        }
    }

    async Task CatchUp(Inbox inbox)
    {
        if (inbox.IsAsking) return;         // it goes on until the newest one
        inbox.IsAsking = true;
        try
        {
            while (isOpen && inbox.Heard < inbox.Newest && OnMessage is { } hand)
            {
                var missing = await connection.Ask(new ListMessages(inbox.Conversation.Id, Page, After: inbox.Heard));
                foreach (var message in missing)
                {
                    inbox.Heard = message.Number;
                    if (message.From != connection.SignedIn?.User.Id) await hand(message);
                    Take(message);
                }
                if (missing.Length == 0) inbox.Heard = inbox.Newest;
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
                    inbox.Heard = Math.Max(inbox.Heard, inbox.Newest - Page);       // nobody reads what a crowd said in an hour
                }
                await CatchUp(inbox);
            }
            catch (CloudException refusal) when (!refusal.MayPass) { inboxes.Remove(inbox.Conversation.Id); }      // the others are still open to him
    }
}
