using Dapper;

namespace Velmora.Server;

/// <summary>
/// Friends, requests and blocked players. Each link is a row of who has it: a friendship two, one from each side.
/// </summary>
sealed class Friendships(Database database, RowStore store, Players players, Presences presences, Func<string, IPlatform?> platforms)
{
    const string Friend = "_Friend", Wish = "_FriendRequest", Block = "_Block";
    const int Most = 100, MostBlocked = 1000;

    /// <summary>Somebody doesn't want to hear another any more, or does again.</summary>
    public event Action<string, string, bool>? Blocked;

    public static Task<bool> HasBlocked(Work work, string who, string other) => Has(work, Block, who, other);

    public Task<string[]> BlockedBy(string who) =>
        database.Read(async c =>
            (await c.QueryAsync<string>("select data->>'other' from record where class = '_Block' and owner = @who", new { who })).ToArray());

    public void Open(Desk desk)
    {
        desk.Answers<ListFriends, FriendRecord[]>((who, list) => Linked(Friend, who, list.From, list.Limit));
        desk.Answers<ListBlocked, FriendRecord[]>((who, list) => Linked(Block, who, list.From, list.Limit));
        desk.Answers<ListFriendRequests, FriendRequest[]>(async (who, list) =>
            [.. (await Linked(Wish, who, list.From, list.Limit)).Select(from => new FriendRequest(Id(who, from.User.Id), from.User))]);
        desk.Answers<FindPlayers, FriendRecord[]>((who, find) => (find.Id, find.ShortId, find.Name) switch
        {
            ({ } id, _, _) => Users(who, "id = @value", new { value = id, Most }),
            (_, { } code, _) => Users(who, "data->>'shortId' = @value", new { value = code, Most }),
            (_, _, { } name) => Users(who, "lower(data->>'nickname') = lower(@value)", new { value = name, Most }),
            _ => Task.FromResult(Array.Empty<FriendRecord>())
        });
        desk.Answers<ListPlatformFriends, PlatformFriend[]>((_, list) =>
            platforms(Platforms.Store)?.FindFriends(list.AccessToken, list.MacKey, list.Cursor, Math.Clamp(list.Size, 0, Most))
                ?? throw new CloudException(Refused.NotAvailable, "the platform's friends are not available here"));

        desk.Changes<AskFriendship, bool>(async (who, ask, work) =>
        {
            string other = ask.Id ?? await work.First<string>("select id from record where class = '_User' and data->>'shortId' = @ShortId",
                new { ask.ShortId })
                ?? throw new CloudException(Refused.NotFound, "there is no such player");
            if (other == who || await Has(work, Friend, who, other)) return false;
            if (!await Exists(work, other)) throw new CloudException(Refused.NotFound, "there is no such player");
            // Whom he wants for a friend he wants to hear.
            if (await Unlink(work, Block, who, other)) work.AfterCommit(() => Blocked?.Invoke(who, other, false));
            if (await Has(work, Block, other, who)) return false;
            if (!await Link(work, Wish, other, who)) return false;                   // he has asked before
            await players.Tell(work, other, new FriendNotice(FriendEvent.RequestCame, who));
            return true;
        });
        desk.Changes<AnswerFriendRequest, bool>(async (who, answer, work) =>
        {
            string from = answer.Request[(answer.Request.IndexOf(':') + 1)..];
            if (answer.Request != Id(who, from) || !await Unlink(work, Wish, who, from)) return false;
            if (answer.Answer == FriendAnswer.Delete) return true;
            bool isAccepted = answer.Answer == FriendAnswer.Accept;
            if (isAccepted)
            {
                await Link(work, Friend, who, from);
                await Link(work, Friend, from, who);
                await Unlink(work, Wish, from, who);                                 // they asked each other
            }
            await players.Tell(work, from, new FriendNotice(isAccepted ? FriendEvent.RequestAccepted : FriendEvent.RequestDeclined, who));
            if (isAccepted) await players.Tell(work, who, new FriendNotice(FriendEvent.Added, from));
            return true;
        });
        desk.Changes<EndFriendship, bool>((who, end, work) => End(work, who, end.Friend));
        desk.Changes<BlockPlayer, bool>(async (who, block, work) =>
        {
            work.AfterCommit(() => Blocked?.Invoke(who, block.Player, block.IsBlocked));
            if (!block.IsBlocked) return await Unlink(work, Block, who, block.Player);
            if (await work.First<int>("select count(*) from record where class = '_Block' and owner = @who", new { who }) >= MostBlocked)
                throw new CloudException(Refused.TooLarge, $"a player blocks {MostBlocked} others at most");
            await Unlink(work, Wish, who, block.Player);
            await Unlink(work, Wish, block.Player, who);                             // or a late yes would make them friends
            await End(work, who, block.Player);
            return await Link(work, Block, who, block.Player);
        });

        desk.Answers<SetPresence, bool>(async (who, change) =>
        {
            if (change.Keys is { } keys && (keys.Count > Limits.PresenceKeys || keys.Any(k => k.Key.Length + (k.Value?.Length ?? 0) > Limits.PresenceText)))
                throw new CloudException(Refused.TooLarge, "this is too much to tell friends");
            // Who signs out on one device is still there on another.
            await presences.Set(who, change.Online == false && players.DevicesOf(who) > 1 ? change with { Online = null } : change);
            if (!players.IsHere(who)) await presences.Set(who, new(Online: false));            // he has gone while he said it
            return true;
        });
    }

    /// <summary>The oldest first; but whoever hasn't played lately stands behind those who have, however many have come only to ask.</summary>
    Task<FriendRecord[]> Linked(string kind, string who, int from, int limit) => Read(who, $"""
        select other.id, other.owner, other.created, other.updated, other.data
        from record link join record other on other.class = '_User' and other.id = link.data->>'other'
        where link.class = @kind and link.owner = @who
        order by {(kind == Wish ? "exists (select 1 from record seat where seat.class = '_Seat' and seat.owner = other.id) desc, " : "")}link.created, link.id
        limit @limit offset @from
        """, new { kind, who, from = Math.Max(from, 0), limit = Math.Clamp(limit, 0, Most) });

    Task<FriendRecord[]> Users(string who, string which, object values) => Read(who, $"{Stored.Where} class = '_User' and {which} limit @Most", values);

    /// <summary>What somebody tells his friends nobody else hears.</summary>
    async Task<FriendRecord[]> Read(string who, string query, object values)
    {
        var rows = (await database.Read(c => c.QueryAsync<Stored>(query, values))).ToArray();
        var said = await presences.Of(rows.Select(row => row.Id));
        var links = new DynamicParameters();
        string these = Query.List(links, "link", rows.Select(row => Id(row.Id, who)));
        var friends = (await database.Read(c =>
            c.QueryAsync<string>($"select owner from record where class = '_Friend' and id in {these}", links))).ToHashSet();
        return [.. rows.Select(row =>
        {
            var (isOnline, keys) = said.GetValueOrDefault(row.Id);
            return new FriendRecord(Accounts.AsUser(row), isOnline, row.Id == who || friends.Contains(row.Id) ? keys ?? [] : []);
        })];
    }

    static string Id(string who, string other) => who + ":" + other;

    /// <summary>For both. The other one sees his friend leave, and his list is read again.</summary>
    async Task<bool> End(Work work, string who, string friend)
    {
        if (!(await Unlink(work, Friend, who, friend) | await Unlink(work, Friend, friend, who))) return false;
        await players.Tell(work, friend, new FriendNotice(FriendEvent.Offline, who));
        return true;
    }

    async Task<bool> Link(Work work, string kind, string who, string other) =>
        await store.Insert(work, kind, Id(who, other), who, new() { ["other"] = CloudJson.Write(other) }, isOnly: false) != null;

    static async Task<bool> Unlink(Work work, string kind, string who, string other) =>
        await work.Execute("delete from record where class = @kind and id = @id", new { kind, id = Id(who, other) }) > 0;

    static async Task<bool> Has(Work work, string kind, string who, string other) =>
        await work.First<int>("select count(*) from record where class = @kind and id = @id", new { kind, id = Id(who, other) }) > 0;

    static Task<bool> Exists(Work work, string player) => Has(work, Person.Class, player);

    static async Task<bool> Has(Work work, string kind, string id) =>
        await work.First<int>("select count(*) from record where class = @kind and id = @id", new { kind, id }) > 0;
}
