using System.Collections.Concurrent;
using System.Text.Json;
using Dapper;

namespace Velmora.Server;

/// <summary>
/// The conversation of a public room or of two players. The row's owner is the conversation's key: the room's name, or
/// the account IDs of the two players. The row's revision is the number of the next message.
/// </summary>
/// <param name="isTransient">True for rooms: players only receive messages that are sent after they join.</param>
sealed record StoredConversation(string name, bool isTransient) : IRow
{
    public static string Class => "_Conversation";
}

/// <summary>A member of a conversation, and how far they have read.</summary>
/// <param name="speaks">True if the member has sent a message themselves; otherwise null.</param>
sealed record ConversationMember(string conversation, string name, long read = 0, bool? speaks = null) : IRow
{
    public static string Class => "_Member";
}

/// <summary>A message. The row's owner is the conversation.</summary>
sealed record StoredMessage(string from, string text) : IRow { public static string Class => "_Message"; }

/// <summary>
/// Chat between players. A conversation's row is locked while a message gets its number, so all members have the same
/// messages in the same order. Messages are stored before they are sent.
/// </summary>
sealed class Conversations(Database database, RowStore store, ConnectedPlayers players, Blocks blocks,
    QuotaTracker quotas, TimeProvider clock)
{
    const int MaxMessages = 100;                        // per response
    const int MaxStoredInRooms = 1000;                  // messages that are kept in each public room
    const int MaxStoredInConversations = 10_000;        // messages that are kept in each private conversation
    const int BatchSize = 1000;                         // conversations that are deleted at a time

    /// <summary>
    /// Maximum conversations that a player gets after sign-in, in addition to those with friends. Any number of
    /// strangers may have written.
    /// </summary>
    const int MaxLatest = 20;

    /// <summary>How long a conversation is kept after its last message.</summary>
    public static readonly TimeSpan Lifetime = TimeSpan.FromDays(365);

    /// <summary>How long a notification is delayed if strangers write too much to a player.</summary>
    static readonly TimeSpan notificationDelay = TimeSpan.FromSeconds(1);

    /// <summary>
    /// The players in each public room who are connected to this server. The keys are conversation IDs, then account
    /// IDs.
    /// </summary>
    readonly ConcurrentDictionary<string, ConcurrentDictionary<string, bool>> rooms = [];

    /// <summary>Subscribed players, each with the players they have blocked.</summary>
    readonly ConcurrentDictionary<string, HashSet<string>> subscribers = [];

    /// <summary>
    /// Rate limits for busy rooms, where thousands of players write more than anybody can read. Clients can still list
    /// messages that weren't delivered.
    /// </summary>
    readonly RateLimit roomLimit = new(Limits.MessagesPerRoom, clock),
        playerLimit = new(Limits.GuaranteedMessages, clock),
        deliveryLimit = new(Limits.PublicDeliveries, clock);

    /// <summary>Limits how often strangers' messages notify a player.</summary>
    readonly RateLimit strangerLimit = new(Limits.StrangerNotifications, clock);

    /// <summary>
    /// Delayed notifications for players to whom strangers write too much: the last message of each conversation.
    /// Clients request the earlier messages.
    /// </summary>
    readonly Dictionary<(string Player, string Conversation), MessageNotification> delayedNotifications = [];

    /// <param name="Members">The account IDs of the members; empty for public rooms.</param>
    sealed record MessagePosted(ChatMessage Message, string[] Members, bool IsOfStranger) : IClusterEvent;

    sealed record RevisionedRow(string Id, long Revision, string Data)
    {
        public T Read<T>() where T : IRow => JsonSerializer.Deserialize<T>(Data, CloudJson.Options)!;
    }

    const string OtherField = nameof(Friendship.other);

    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        players.Events.Subscribe<BlockChanged>(change =>
        {
            if (!subscribers.TryGetValue(change.Who, out var blocked)) return;
            lock (blocked)
                if (change.IsBlocked) blocked.Add(change.Other);
                else blocked.Remove(change.Other);
        });
        players.LastConnectionClosed += Unsubscribe;
        players.Events.Subscribe<MessagePosted>(Deliver);
        dispatcher.Handle<OpenChat, ConversationState[]>(async (accountId, _) =>
        {
            subscribers[accountId] = await blocks.GetPlayersBlockedBy(accountId);
            // Conversations with friends come first, then the latest in which the player has written, then the latest
            // others. The key of a friends' conversation begins with the lower account ID.
            var rows = await database.Read(c => c.QueryAsync<RevisionedRow>($"""
                select talk.id, talk.revision, member.data
                from (
                    select id, min(priority) as priority from (
                        select talk.id || ':' || @accountId as id, 1 as priority
                        from record friend join record talk on talk.class = '{StoredConversation.Class}'
                            and talk.owner = case when friend.owner < friend.data->>'{OtherField}'
                                then @accountId || '&' || (friend.data->>'{OtherField}')
                                else (friend.data->>'{OtherField}') || '&' || @accountId end
                        where friend.class = '{Friendship.Class}' and friend.owner = @accountId
                        union all {SelectLatest(2, $"and data->>'{nameof(ConversationMember.speaks)}' is not null")}
                        union all {SelectLatest(3)}
                    ) candidates group by id
                ) chosen
                join record member on member.class = '{ConversationMember.Class}' and member.id = chosen.id
                join record talk on talk.class = '{StoredConversation.Class}'
                    and talk.id = member.data->>'{nameof(ConversationMember.conversation)}'
                order by chosen.priority
                """, new { accountId, MaxLatest }));
            return [.. rows.Select(row =>
            {
                var member = row.Read<ConversationMember>();
                return new ConversationState(new(row.Id, member.name, false), row.Revision - 1, member.read);
            })];
        });
        dispatcher.Handle<FindChatRooms, Conversation[]>(async (_, request) =>
        {
            string? id = await database.Read(c => c.QueryFirstOrDefaultAsync<string>(
                $"select id from record where class = '{StoredConversation.Class}' and owner = @owner",
                new { owner = GetRoomKey(request.Name) }));
            return id != null ? [new(id, request.Name, true)] : [];
        });
        dispatcher.HandleChange<MutePlayer, bool>(async (accountId, request, transaction) =>
        {
            var moderators = await store.GetGlobal<ChatModerators>(transaction);
            if (!moderators.Any(list => list.administrators.Contains(accountId)))
                throw new CloudException(CloudError.Forbidden, "only moderators can mute players");
            var end = Beijing.FromUtc(store.UtcNow) + Mute.Duration;
            await store.Update<Mute>(transaction, request.Player, mute => mute.endTime = end);
            return true;
        });
        dispatcher.HandleChange<CreateChatRoom, Conversation>((_, request, transaction) =>
            GetOrCreateRoom(transaction, request.Name));
        dispatcher.HandleChange<CreateConversation, Conversation>((accountId, request, transaction) =>
            GetOrCreatePrivateConversation(transaction, accountId, request.Player));
        dispatcher.HandleChange<WriteTo, ChatMessage>(async (accountId, request, transaction) =>
        {
            var conversation = request.IsRoom
                ? await GetOrCreateRoom(transaction, request.To)
                : await GetOrCreatePrivateConversation(transaction, accountId, request.To);
            return await Send(accountId, new(conversation.Id, request.Text), transaction);
        });
        dispatcher.Handle<JoinChatRoom, long>(async (accountId, request) =>
        {
            string lastNumberSql = $"""
                select revision - 1 from record
                where class = '{StoredConversation.Class}' and id = @Conversation and owner like 'room:%'
                """;
            if (await database.Read(c => c.QueryFirstOrDefaultAsync<long?>(lastNumberSql, request)) == null)
                throw NotFound();
            rooms.GetOrAdd(request.Conversation, _ => [])[accountId] = true;
            // Read the number after joining: the client requests messages up to it, and all later ones are delivered.
            return (await database.Read(c => c.QueryFirstOrDefaultAsync<long?>(lastNumberSql, request)))!.Value;
        });
        dispatcher.HandleChange<SendMessage, ChatMessage>(Send);
        dispatcher.Handle<ListMessages, ChatMessage[]>(GetMessages);
        dispatcher.HandleChange<MarkRead, bool>(async (accountId, request, transaction) =>
        {
            long? nextNumber = await transaction.QueryFirst<long?>(
                $"select revision from record where class = '{StoredConversation.Class}' and id = @Conversation",
                request);
            if (nextNumber == null) return false;
            long lastRead = Math.Min(request.Number ?? long.MaxValue, nextNumber.Value - 1);
            await SetRead(transaction, request.Conversation, accountId, lastRead);
            return true;
        });
    }

    /// <summary>
    /// Selects a player's latest conversations. Conversations in which the player has written are selected separately,
    /// so that strangers can't push them out by writing to the player.
    /// </summary>
    static string SelectLatest(int priority, string condition = "") => $"""
        select id, {priority} from (
            select id from record where class = '{ConversationMember.Class}' and owner = @accountId {condition}
            order by updated desc limit @MaxLatest) latest{priority}
        """;

    void Unsubscribe(string accountId)
    {
        subscribers.TryRemove(accountId, out _);
        foreach (var room in rooms.Values) room.TryRemove(accountId, out _);
    }

    async Task<Conversation> GetOrCreateRoom(Transaction transaction, string name)
    {
        if (!Array.Exists(ChatRoom.All, chatRoom => chatRoom.Name == name))
            throw new CloudException(CloudError.NotFound, "the chat has no room of this name");
        string key = GetRoomKey(name);
        return await Find(transaction, key) ?? await Create(transaction, key, name, isTransient: true);
    }

    async Task<Conversation> GetOrCreatePrivateConversation(Transaction transaction, string accountId,
        string otherPlayer)
    {
        string[] members = [accountId, otherPlayer];
        Array.Sort(members, string.CompareOrdinal);
        string key = string.Join('&', members);
        if (await Find(transaction, key) is { } existing) return existing;
        if (!await RowStore.Has<PlayerProfile>(transaction, otherPlayer))
            throw new CloudException(CloudError.NotFound, "there is no such player");
        quotas.Reserve(Limits.NewConversations, accountId, players.GetIpAddress(accountId));
        var conversation = await Create(transaction, key, accountId + "&" + otherPlayer, isTransient: false);
        foreach (string player in members) await AddMember(transaction, conversation, player);
        return conversation;
    }

    static async Task<Conversation?> Find(Transaction transaction, string key)
    {
        var row = (await RowStore.GetAll<StoredConversation>(transaction, key)).SingleOrDefault();
        if (row == null) return null;
        var (name, isTransient) = row.Read<StoredConversation>();
        return new(row.Id, name, isTransient);
    }

    /// <summary>Creates a conversation, unless another request has just done so.</summary>
    async Task<Conversation> Create(Transaction transaction, string key, string name, bool isTransient)
    {
        await store.Add(transaction, key, new StoredConversation(name, isTransient));
        return (await Find(transaction, key))!;
    }

    static string GetMemberId(string conversationId, string player) => conversationId + ":" + player;

    Task AddMember(Transaction transaction, Conversation conversation, string player) =>
        store.Add(transaction, player, new ConversationMember(conversation.Id, conversation.Name),
            GetMemberId(conversation.Id, player));

    /// <summary>Stores that a member has read the messages up to a number.</summary>
    /// <param name="minLastRead">The stored number only changes if it is at least this one.</param>
    /// <param name="isSender">True if the member has sent the message themselves.</param>
    async Task SetRead(Transaction transaction, string conversationId, string player, long lastRead,
        long minLastRead = 0, bool isSender = false)
    {
        var row = await store.Lock<ConversationMember>(transaction, GetMemberId(conversationId, player));
        if (row == null) return;
        var member = row.Read<ConversationMember>();
        var newMember = member with
        {
            read = member.read >= minLastRead ? Math.Max(member.read, lastRead) : member.read,
            speaks = isSender ? true : member.speaks
        };
        if (newMember != member) await store.Replace(transaction, row, newMember);
    }

    async Task<ChatMessage> Send(string accountId, SendMessage request, Transaction transaction)
    {
        if (await IsMuted(transaction, accountId))
            throw new CloudException(CloudError.Forbidden, "this player is muted for a while");
        var conversationRow = await transaction.QueryFirst<RevisionedRow>($"""
            update record set revision = revision + 1, updated = @Now
            where class = '{StoredConversation.Class}' and id = @Conversation
            returning id, revision, data
            """, new { request.Conversation, Now = clock.GetUtcNow().ToUnixTimeMilliseconds() }) ?? throw NotFound();
        var (name, isTransient) = conversationRow.Read<StoredConversation>();
        string[] members = isTransient ? []
            : [.. (await RowStore.GetByIdPrefix<ConversationMember>(transaction, conversationRow.Id))
                .Select(static member => member.Owner)];
        if (!isTransient && !members.Contains(accountId)) throw NotFound();
        if (isTransient) quotas.Reserve(Limits.PublicMessages, accountId, players.GetIpAddress(accountId));
        // Players who write rarely may write even while a crowd floods the room.
        if (isTransient && !roomLimit.TryAcquire(conversationRow.Id) && !playerLimit.TryAcquire(accountId))
            throw new CloudException(CloudError.RateLimited, "too many messages in this room at the moment");
        string[] others = [.. members.Where(other => other != accountId)];
        var (isBlocked, isFriend) = await Friendships.GetRelations(transaction, accountId, others);
        if (isBlocked) throw new CloudException(CloudError.Forbidden, "the other player has blocked the sender");
        long number = conversationRow.Revision - 1;
        var conversation = new Conversation(conversationRow.Id, name, isTransient);
        var storedMessage = new StoredMessage(accountId, request.Text);
        var row = (await store.Add(transaction, conversationRow.Id, storedMessage,
            GetMessageId(conversationRow.Id, number)))!;
        var sender = await Accounts.GetUser(transaction, accountId);
        var message = new ChatMessage(conversation, number, accountId, row.Created, request.Text, sender);
        // The sender has read their own message, unless earlier ones are unread.
        if (!isTransient)
            await SetRead(transaction, conversation.Id, accountId, number, minLastRead: number - 1, isSender: true);
        if (number % 100 == 0)                          // sometimes, delete the old messages
        {
            int maxStored = isTransient ? MaxStoredInRooms : MaxStoredInConversations;
            await transaction.Execute(
                $"delete from record where class = '{StoredMessage.Class}' and id > @from and id < @to",
                new { from = conversationRow.Id + "-", to = GetMessageId(conversationRow.Id,
                    Math.Max(0, number - maxStored)) });
        }
        players.Events.Publish(transaction, new MessagePosted(message, members, !isFriend));
        return message;
    }

    /// <summary>
    /// Deletes conversations whose last message is older than <see cref="Lifetime"/>. A later message
    /// creates a new conversation.
    /// </summary>
    public static async Task<int> DeleteOldConversations(Transaction transaction, long now)
    {
        long oldest = now - (long)Lifetime.TotalMilliseconds;
        var values = new DynamicParameters(new { oldest, BatchSize });
        string rooms = SqlQuery.AddInClause(values, "rooms", ChatRoom.All.Select(static room => GetRoomKey(room.Name)));
        string[] deletedIds = await transaction.QueryAll<string>($"""
            delete from record where class = '{StoredConversation.Class}' and id in (
                select talk.id from record talk
                where talk.class = '{StoredConversation.Class}' and talk.updated < @oldest
                and (talk.owner in {rooms}) is not true
                and not exists (
                    select 1 from record message
                    where message.class = '{StoredMessage.Class}' and message.owner = talk.id
                        and message.updated >= @oldest)
                {DatabaseCleanup.OldestFirst} limit @BatchSize)
            returning id
            """, values);
        // The IDs of members begin with the conversation's ID and ':', and ';' is the next character.
        foreach (string conversation in deletedIds)
            await transaction.Execute($"""
                delete from record where class = '{StoredMessage.Class}' and owner = @talk
                    or class = '{ConversationMember.Class}' and id > @from and id < @to
                """, new { talk = conversation, from = conversation + ":", to = conversation + ";" });
        return deletedIds.Length;
    }

    /// <summary>Returns whether the player is muted. The end of a mute is stored as Beijing time.</summary>
    async Task<bool> IsMuted(Transaction transaction, string accountId)
    {
        var row = (await RowStore.GetAll<Mute>(transaction, accountId)).FirstOrDefault();
        var now = clock.GetUtcNow().UtcDateTime;
        return Mute.GetEnd(row == null ? null : new(row.AsRowData), now) > Beijing.FromUtc(now);
    }

    /// <summary>
    /// Delivers a message to the players on this server. Each server knows which of its own players are in a public
    /// room.
    /// </summary>
    void Deliver(MessagePosted posted)
    {
        var message = posted.Message;
        bool isRoom = message.Conversation.IsTransient;
        var members = isRoom ? rooms.GetValueOrDefault(message.Conversation.Id)?.Keys ?? [] : posted.Members;
        string[] recipients =
            [.. members.Where(player => player != message.From && AcceptsMessagesFrom(player, message.From))];
        // TryNotifyNow later notifies the players that it leaves out here.
        if (posted.IsOfStranger) recipients = [.. recipients.Where(player => TryNotifyNow(player, new(message)))];
        if (recipients.Length == 0) return;
        if (isRoom && !deliveryLimit.TryAcquire("", recipients.Length)) return;     // one limit for the whole server
        players.NotifyLocal(recipients, new MessageNotification(message));
    }

    /// <returns>False if strangers have written too much to the player, who is then notified later.</returns>
    bool TryNotifyNow(string player, MessageNotification notification)
    {
        var key = (player, notification.Message.Conversation.Id);
        lock (delayedNotifications)
        {
            if (!delayedNotifications.ContainsKey(key))
            {
                if (strangerLimit.TryAcquire(player)) return true;
                _ = NotifyLater();
            }
            delayedNotifications[key] = notification;
            return false;
        }

        async Task NotifyLater()
        {
            do await Task.Delay(notificationDelay);
            while (subscribers.ContainsKey(player) && !strangerLimit.TryAcquire(player));
            MessageNotification? latest;
            lock (delayedNotifications) delayedNotifications.Remove(key, out latest);
            players.NotifyLocal([player], latest!);
        }
    }

    bool AcceptsMessagesFrom(string accountId, string other)
    {
        if (!subscribers.TryGetValue(accountId, out var blocked)) return false;
        lock (blocked) return !blocked.Contains(other);
    }

    async Task<ChatMessage[]> GetMessages(string accountId, ListMessages request)
    {
        bool isForward = request.After != null;
        return await database.Read(async connection =>
        {
            var conversationRow = await connection.QueryFirstOrDefaultAsync<RevisionedRow>($"""
                select id, revision, data from record where class = '{StoredConversation.Class}' and id = @Conversation
                    and (owner like 'room:%' or exists (
                        select 1 from record m where m.class = '{ConversationMember.Class}' and m.id = @member))
                """, new { request.Conversation, member = request.Conversation + ":" + accountId }) ?? throw NotFound();
            var (name, isTransient) = conversationRow.Read<StoredConversation>();
            var conversation = new Conversation(conversationRow.Id, name, isTransient);
            var rows = await connection.QueryAsync<StoredRow>($"""
                {StoredRow.SelectFrom<StoredMessage>()} and id > @from and id < @to
                order by id {(isForward ? "" : "desc")} limit @limit
                """, new
            {
                from = GetMessageId(conversationRow.Id, request.After ?? 0),
                to = GetMessageId(conversationRow.Id, request.Before ?? long.MaxValue),
                limit = Math.Clamp(request.Limit, 0, MaxMessages)
            });
            var storedMessages = rows.Select(static row => (row.Id, row.Created, Message: row.Read<StoredMessage>()))
                .ToArray();
            var values = new DynamicParameters();
            string ids = SqlQuery.AddInClause(values, "writer", storedMessages.Select(static row => row.Message.from)
                .Distinct());
            var profiles = await connection.QueryAsync<StoredRow>(
                $"{StoredRow.SelectFrom<PlayerProfile>()} and id in {ids}", values);
            var writers = profiles.ToDictionary(static profile => profile.Id, Accounts.ToUser);
            var messages = storedMessages.Select(row => new ChatMessage(conversation, GetNumber(row.Id),
                row.Message.from, row.Created, row.Message.text, writers.GetValueOrDefault(row.Message.from)));
            return (isForward ? messages : messages.Reverse()).ToArray();
        });
    }

    /// <summary>
    /// Returns a message's ID: the conversation's ID and the message's number. A page of messages is therefore a range
    /// of the index.
    /// </summary>
    static string GetMessageId(string conversation, long number) => $"{conversation}-{number:x16}";
    static long GetNumber(string messageId) => Convert.ToInt64(messageId[^16..], 16);

    static string GetRoomKey(string name) => "room:" + name;
    static CloudException NotFound() => new(CloudError.NotFound, "there is no such conversation for this player");
}
