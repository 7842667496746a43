using System.Collections.Concurrent;
using System.Text.Json;
using Dapper;

namespace Velmora.Server;

/// <summary>
/// The conversation of a public room or of two players, named by its owner. The row's revision is the number of the next message.
/// </summary>
/// <param name="isTransient">True for rooms: players only receive what is said after they join.</param>
sealed record Talk(string name, bool isTransient) : IRow { public static string Class => "_Conversation"; }

/// <summary>A member of a conversation, and how far they have read.</summary>
/// <param name="speaks">True if the member has sent a message themselves; otherwise null.</param>
sealed record TalkMember(string conversation, string name, long read = 0, bool? speaks = null) : IRow { public static string Class => "_Member"; }

/// <summary>A message. The row's owner is the conversation.</summary>
sealed record TalkLine(string from, string text) : IRow { public static string Class => "_Message"; }

/// <summary>
/// Chat between players. A conversation's row is locked while a message gets its number, so all members have the same messages in the
/// same order. Messages are stored before they are sent.
/// </summary>
sealed class Conversations(Database database, RowStore store, Players players, Blocks blocks, Ledger ledger, TimeProvider clock)
{
    const int Most = 100, KeptInRooms = 1000, KeptInTalks = 10_000, AtOnce = 1000;

    /// <summary>Maximum conversations with strangers that a player gets after sign-in. Any number of strangers may have written.</summary>
    const int MostOfOthers = 20;

    /// <summary>How long a conversation stays after its last message, read or not, because friends return to what they said.</summary>
    static readonly TimeSpan stays = TimeSpan.FromDays(365), pause = TimeSpan.FromSeconds(1);

    readonly ConcurrentDictionary<string, ConcurrentDictionary<string, bool>> rooms = [];

    /// <summary>Subscribed players, each with the players they have blocked.</summary>
    readonly ConcurrentDictionary<string, HashSet<string>> listening = [];

    /// <summary>Rate limits for busy rooms, where thousands write more than anybody reads. What isn't delivered is still in the list.</summary>
    readonly RateLimit spoken = new(Limits.Spoken, clock), ofOne = new(Limits.SpokenByOne, clock), heard = new(Limits.Heard, clock),
        ofStrangers = new(Limits.HeardOfStrangers, clock);

    /// <summary>
    /// Delayed notifications for players to whom strangers write too much: the last message of each conversation. Clients fetch the rest.
    /// </summary>
    readonly Dictionary<(string Player, string Talk), MessageNotice> delayed = [];

    /// <param name="Members">Empty for rooms.</param>
    sealed record Said(ChatMessage Message, string[] Members, bool IsOfStranger);

    sealed record Numbered(string Id, long Revision, string Data)
    {
        public T Read<T>() where T : IRow => JsonSerializer.Deserialize<T>(Data, CloudJson.Options)!;
    }

    const string Other = nameof(Friendship.other);

    public void Open(Desk desk)
    {
        players.News.Hear<Blocking>(now =>
        {
            if (!listening.TryGetValue(now.Who, out var blocked)) return;
            lock (blocked)
                if (now.IsBlocked) blocked.Add(now.Other);
                else blocked.Remove(now.Other);
        });
        players.Gone += Close;
        players.News.Hear<Said>(Pass);
        desk.Answers<OpenChat, ConversationState[]>(async (who, _) =>
        {
            listening[who] = await blocks.By(who);
            var rows = await database.Read(c => c.QueryAsync<Numbered>($"""
                select talk.id, talk.revision, member.data
                from (
                    select id, min(place) as place from (
                        select talk.id || ':' || @who as id, 1 as place
                        from record friend join record talk on talk.class = '{Talk.Class}'
                            and talk.owner in (@who || '&' || (friend.data->>'{Other}'), (friend.data->>'{Other}') || '&' || @who)
                        where friend.class = '{Friendship.Class}' and friend.owner = @who
                        union all {Latest(2, $"and data->>'{nameof(TalkMember.speaks)}' is not null")} union all {Latest(3)}
                    ) every group by id
                ) known
                join record member on member.class = '{TalkMember.Class}' and member.id = known.id
                join record talk on talk.class = '{Talk.Class}' and talk.id = member.data->>'{nameof(TalkMember.conversation)}'
                order by known.place
                """, new { who, MostOfOthers }));
            return [.. rows.Select(row =>
            {
                var member = row.Read<TalkMember>();
                return new ConversationState(new(row.Id, member.name, false), row.Revision - 1, member.read);
            })];
        });
        desk.Answers<FindRooms, Conversation[]>(async (_, find) =>
            await database.Read(c => c.QueryFirstOrDefaultAsync<string>($"select id from record where class = '{Talk.Class}' and owner = @owner",
                new { owner = Room(find.Name) }))
                is { } id ? [new(id, find.Name, true)] : []);
        desk.Changes<MakeRoom, Conversation>((_, make, work) => MakeFor(work, make.Name));
        desk.Changes<MakeConversation, Conversation>((who, make, work) => Between(work, who, make.With));
        desk.Changes<WriteTo, ChatMessage>(
            async (who, line, work) =>
                await Send(who, new((line.IsRoom ? await MakeFor(work, line.To) : await Between(work, who, line.To)).Id, line.Text), work));
        desk.Answers<JoinRoom, long>(async (who, join) =>
        {
            string last = $"select revision - 1 from record where class = '{Talk.Class}' and id = @Conversation and owner like 'room:%'";
            if (await database.Read(c => c.QueryFirstOrDefaultAsync<long?>(last, join)) == null) throw NotHere();
            rooms.GetOrAdd(join.Conversation, _ => [])[who] = true;
            return (await database.Read(c => c.QueryFirstOrDefaultAsync<long?>(last, join)))!.Value;       // later ones are delivered
        });
        desk.Changes<SendMessage, ChatMessage>(Send);
        desk.Answers<ListMessages, ChatMessage[]>(List);
        desk.Changes<MarkRead, bool>(async (who, mark, work) =>
        {
            if (await work.First<long?>($"select revision from record where class = '{Talk.Class}' and id = @Conversation", mark) is not { } next) return false;
            await SetRead(work, new(mark.Conversation, "", false), who, Math.Min(mark.Number ?? long.MaxValue, next - 1));
            return true;
        });
    }

    /// <summary>
    /// Selects a player's latest conversations. Those in which they have written get a list of their own, which strangers can't fill.
    /// </summary>
    static string Latest(int place, string which = "") => $"""
        select id, {place} from (
            select id from record where class = '{TalkMember.Class}' and owner = @who {which} order by updated desc limit @MostOfOthers) latest{place}
        """;

    void Close(string who)
    {
        listening.TryRemove(who, out _);
        foreach (var room in rooms.Values) room.TryRemove(who, out _);
    }

    async Task<Conversation> MakeFor(Work work, string room) =>
        !Array.Exists(ChatRoom.All, one => one.Name == room) ? throw new CloudException(Refused.NotFound, "the chat has no room of this name")
        : await Find(work, Room(room)) ?? await Make(work, Room(room), room, isTransient: true);

    async Task<Conversation> Between(Work work, string who, string other)
    {
        var pair = (string[])[who, other];
        Array.Sort(pair, string.CompareOrdinal);
        string key = string.Join('&', pair);
        if (await Find(work, key) is { } known) return known;
        if (!await RowStore.Has<Person>(work, other)) throw new CloudException(Refused.NotFound, "there is no such player");
        ledger.Wait(Limits.NewTalks, who, players.AddressOf(who));
        var talk = await Make(work, key, who + "&" + other, isTransient: false);
        foreach (var player in pair) await SetRead(work, talk, player, null);
        return talk;
    }

    static async Task<Conversation?> Find(Work work, string key) =>
        (await RowStore.AllOf<Talk>(work, key)).SingleOrDefault() is { } row && row.Read<Talk>() is var talk ? new(row.Id, talk.name, talk.isTransient) : null;

    /// <summary>Creates a conversation, unless another request has just done so.</summary>
    async Task<Conversation> Make(Work work, string key, string name, bool isTransient)
    {
        await store.Add(work, key, new Talk(name, isTransient));
        return (await Find(work, key))!;
    }

    /// <summary>Stores how far a member has read. Null only adds the member.</summary>
    /// <param name="after">Change it only if the member has read up to this number.</param>
    /// <param name="speaks">The member has sent the message themselves.</param>
    async Task SetRead(Work work, Conversation talk, string player, long? number, long after = 0, bool speaks = false)
    {
        string id = talk.Id + ":" + player;
        if (number is not { } now) await store.Add(work, player, new TalkMember(talk.Id, talk.Name), id);
        else if (await store.Lock<TalkMember>(work, id) is { } row && row.Read<TalkMember>() is var member)
        {
            var next = member with { read = member.read >= after ? Math.Max(member.read, now) : member.read, speaks = speaks ? true : member.speaks };
            if (next != member) await store.Replace(work, row, next);
        }
    }

    async Task<ChatMessage> Send(string who, SendMessage send, Work work)
    {
        if (await IsMuted(work, who)) throw new CloudException(Refused.Forbidden, "this player is muted for a while");
        var talk = await work.First<Numbered>(
            $"update record set revision = revision + 1, updated = @Now where class = '{Talk.Class}' and id = @Conversation returning id, revision, data",
            new { send.Conversation, Now = clock.GetUtcNow().ToUnixTimeMilliseconds() })
            ?? throw NotHere();
        var (name, isTransient) = talk.Read<Talk>();
        string[] members = isTransient ? [] : [.. (await RowStore.Under<TalkMember>(work, talk.Id)).Select(static member => member.Owner)];
        if (!isTransient && !members.Contains(who)) throw NotHere();
        if (isTransient) ledger.Wait(Limits.Lines, who, players.AddressOf(who));
        // Players who only write now and then are heard even while a crowd floods the room.
        if (isTransient && !spoken.IsOn(talk.Id) && !ofOne.IsOn(who))
            throw new CloudException(Refused.TooOften, "too many messages in this room at the moment");
        var (isBlocked, isFriend) = await Friendships.Know(work, who, [.. members.Where(other => other != who)]);
        if (isBlocked) throw new CloudException(Refused.Forbidden, "the other player has blocked this one");
        long number = talk.Revision - 1;
        var conversation = new Conversation(talk.Id, name, isTransient);
        var row = (await store.Add(work, talk.Id, new TalkLine(who, send.Text), Name(talk.Id, number)))!;
        var message = new ChatMessage(conversation, number, who, row.Created, send.Text, await Accounts.Read(work, who));
        if (!isTransient) await SetRead(work, conversation, who, number, after: number - 1, speaks: true);
        if (number % 100 == 0)
            await work.Execute($"delete from record where class = '{TalkLine.Class}' and id > @from and id < @to",
                new { from = talk.Id + "-", to = Name(talk.Id, Math.Max(0, number - (isTransient ? KeptInRooms : KeptInTalks))) });
        await players.News.Say(work, new Said(message, members, !isFriend));
        return message;
    }

    /// <summary>Deletes conversations that nobody has continued for long. A later message begins a new one.</summary>
    public static async Task<int> Clean(Work work, long now)
    {
        var values = new DynamicParameters(new { then = now - (long)stays.TotalMilliseconds, AtOnce });
        string rooms = Query.List(values, "rooms", ChatRoom.All.Select(static room => Room(room.Name)));
        string[] over = await work.All<string>($"""
            delete from record where class = '{Talk.Class}' and id in (
                select talk.id from record talk where talk.class = '{Talk.Class}' and talk.updated < @then and (talk.owner in {rooms}) is not true
                and not exists (select 1 from record line where line.class = '{TalkLine.Class}' and line.owner = talk.id and line.updated >= @then)
                limit @AtOnce)
            returning id
            """, values);
        foreach (string talk in over)
            await work.Execute(
                $"delete from record where class = '{TalkLine.Class}' and owner = @talk or class = '{TalkMember.Class}' and id > @from and id < @to",
                new { talk, from = talk + ":", to = talk + ";" });
        return over.Length;
    }

    /// <summary>Returns whether the player is muted. The end of a mute is stored as Beijing time.</summary>
    async Task<bool> IsMuted(Work work, string who)
    {
        var (row, now) = ((await RowStore.AllOf<Mute>(work, who)).FirstOrDefault(), clock.GetUtcNow().UtcDateTime);
        return Mute.EndOf(row == null ? null : new(row.Sent), now) > Beijing.Time(now);
    }

    /// <summary>Delivers a message to the players on this server. Each server knows which of its players are in a room.</summary>
    void Pass(Said said)
    {
        var (message, isOpen) = (said.Message, said.Message.Conversation.IsTransient);
        string[] to = [.. (isOpen ? rooms.GetValueOrDefault(message.Conversation.Id)?.Keys ?? [] : said.Members).Where(
            player => player != message.From && Hears(player, message.From))];
        if (said.IsOfStranger) to = [.. to.Where(player => HearsNow(player, new(message)))];
        if (to.Length > 0 && (!isOpen || heard.IsOn("", to.Length))) players.TellHere(to, new MessageNotice(message));
    }

    /// <returns>False if strangers have written too much to the player, who is then notified later.</returns>
    bool HearsNow(string player, MessageNotice notice)
    {
        var place = (player, notice.Message.Conversation.Id);
        lock (delayed)
        {
            if (!delayed.ContainsKey(place))
            {
                if (ofStrangers.IsOn(player)) return true;
                _ = Tell();
            }
            delayed[place] = notice;
            return false;
        }

        async Task Tell()
        {
            do await Task.Delay(pause);
            while (listening.ContainsKey(player) && !ofStrangers.IsOn(player));
            lock (delayed) delayed.Remove(place, out notice!);
            players.TellHere([player], notice);
        }
    }

    bool Hears(string who, string other)
    {
        if (!listening.TryGetValue(who, out var blocked)) return false;
        lock (blocked) return !blocked.Contains(other);
    }

    async Task<ChatMessage[]> List(string who, ListMessages list)
    {
        bool isForward = list.After != null;
        return await database.Read(async connection =>
        {
            var talk = await connection.QueryFirstOrDefaultAsync<Numbered>($"""
                select id, revision, data from record where class = '{Talk.Class}' and id = @Conversation
                    and (owner like 'room:%' or exists (select 1 from record m where m.class = '{TalkMember.Class}' and m.id = @member))
                """, new { list.Conversation, member = list.Conversation + ":" + who }) ?? throw NotHere();
            var (name, isTransient) = talk.Read<Talk>();
            var conversation = new Conversation(talk.Id, name, isTransient);
            var rows = await connection.QueryAsync<Stored>($"""
                {Stored.Any<TalkLine>()} and id > @from and id < @to
                order by id {(isForward ? "" : "desc")} limit @limit
                """, new { from = Name(talk.Id, list.After ?? 0), to = Name(talk.Id, list.Before ?? long.MaxValue), limit = Math.Clamp(list.Limit, 0, Most) });
            var lines = rows.Select(static row => (row.Id, row.Created, Line: row.Read<TalkLine>())).ToArray();
            var values = new DynamicParameters();
            string these = Query.List(values, "writer", lines.Select(static row => row.Line.from).Distinct());
            var writers = (await connection.QueryAsync<Stored>($"{Stored.Any<Person>()} and id in {these}", values))
                .ToDictionary(static one => one.Id, Accounts.AsUser);
            var messages = lines.Select(row => new ChatMessage(conversation, Convert.ToInt64(row.Id[^16..], 16), row.Line.from, row.Created, row.Line.text,
                writers.GetValueOrDefault(row.Line.from)));
            return (isForward ? messages : messages.Reverse()).ToArray();
        });
    }

    /// <summary>Returns a message's ID. It begins with the conversation and the number, so a page of messages is a range of the index.</summary>
    static string Name(string conversation, long number) => $"{conversation}-{number:x16}";

    static string Room(string name) => "room:" + name;
    static CloudException NotHere() => new(Refused.NotFound, "there is no such conversation for this player");
}
