using Dapper;

namespace Velmora.Server;

/// <summary>What somebody has to do with another player. Its id names both: see <see cref="Friendships.Id"/>.</summary>
interface ILink : IRow
{
    /// <summary>The other one's account.</summary>
    string other { get; init; }
}

/// <summary>He sees him among his friends.</summary>
sealed record Friendship(string other) : ILink { public static string Class => "_Friend"; }

/// <summary>The other one has asked for his friendship.</summary>
sealed record FriendWish(string other) : ILink { public static string Class => "_FriendRequest"; }

/// <summary>He doesn't want to hear from him.</summary>
sealed record Block(string other) : ILink { public static string Class => "_Block"; }

/// <summary>Somebody doesn't want to hear another any more, or does again: news for every machine on which he may be.</summary>
sealed record Blocking(string Who, string Other, bool IsBlocked);

/// <summary>
/// Friends, requests and blocked players. Each link is a row of who has it: a friendship two, one from each side.
/// </summary>
sealed class Friendships(Database database, RowStore store, Players players, Presences presences, Func<string, IPlatform?> platforms)
{
    const int Most = ListFriends.Page, MostWishes = 1000;

    /// <returns>whether one of the others doesn't want to hear somebody, and whether all of them see him among their friends</returns>
    public static async Task<(bool IsBlocked, bool IsFriend)> Know(Work work, string who, string[] others)
    {
        if (others.Length == 0) return (false, true);
        var values = new DynamicParameters();
        string these = Query.List(values, "link", others.Select(other => Id(other, who)));
        string[] links = await work.All<string>($"select class from record where class in ('{Block.Class}', '{Friendship.Class}') and id in {these}", values);
        return (links.Contains(Block.Class), links.Count(static link => link == Friendship.Class) == others.Length);
    }

    public Task<string[]> BlockedBy(string who) =>
        database.Read(async c =>
            (await c.QueryAsync<string>($"select data->>'{nameof(Block.other)}' from record where class = '{Block.Class}' and owner = @who",
                new { who })).ToArray());

    public void Open(Desk desk)
    {
        desk.Answers<ListFriends, FriendRecord[]>((who, list) => Linked<Friendship>(who, list.From, list.Limit));
        desk.Answers<ListBlocked, FriendRecord[]>((who, list) => Linked<Block>(who, list.From, list.Limit));
        desk.Answers<ListFriendRequests, FriendRequest[]>(async (who, list) =>
            [.. (await Linked<FriendWish>(who, list.From, list.Limit)).Select(from => new FriendRequest(Id(who, from.User.Id), from.User))]);
        desk.Answers<FindPlayers, FriendRecord[]>((who, find) => (find.Id, find.ShortId, find.Name) switch
        {
            ({ } id, _, _) => Users(who, "id = @id", new { id, Most }),
            (_, { } code, _) => Users(who, Accounts.ByCode, new { code, Most }),
            (_, _, { } name) => Users(who, Accounts.ByName, new { name, Most }),
            _ => Task.FromResult(Array.Empty<FriendRecord>())
        });
        desk.Answers<ListPlatformFriends, PlatformFriend[]>((_, list) =>
            platforms(Platforms.Store)?.FindFriends(list.AccessToken, list.MacKey, list.Cursor, Math.Clamp(list.Size, 0, Most))
                ?? throw new CloudException(Refused.NotAvailable, "the platform's friends are not available here"));

        desk.Changes<AskFriendship, bool>(async (who, ask, work) =>
        {
            string other = ask.Id ?? (await work.First<Stored>($"{Stored.Any<Person>()} and {Accounts.ByCode}", new { code = ask.ShortId }))?.Id
                ?? throw new CloudException(Refused.NotFound, "there is no such player");
            if (other == who || await Has<Friendship>(work, who, other)) return false;
            if (!await RowStore.Has<Person>(work, other)) throw new CloudException(Refused.NotFound, "there is no such player");
            // Whom he wants for a friend he wants to hear.
            if (await Unlink<Block>(work, who, other)) await players.News.Say(work, new Blocking(who, other, IsBlocked: false));
            if (await Has<Block>(work, other, who)) return false;
            if (!await Link(work, other, new FriendWish(who))) return false;                   // he has asked before
            if (await RowStore.Count<FriendWish>(work, other) > MostWishes) await Forget(work, other);
            await players.Tell(work, other, new FriendNotice(FriendEvent.RequestCame, who));
            return true;
        });
        desk.Changes<AnswerFriendRequest, bool>(async (who, answer, work) =>
        {
            string from = answer.Request[(answer.Request.IndexOf(':') + 1)..];
            if (answer.Request != Id(who, from) || !await Unlink<FriendWish>(work, who, from)) return false;
            if (answer.Answer == FriendAnswer.Delete) return true;
            bool isAccepted = answer.Answer == FriendAnswer.Accept;
            if (isAccepted)
            {
                await Link(work, who, new Friendship(from));
                await Link(work, from, new Friendship(who));
                await Unlink<FriendWish>(work, from, who);                           // they asked each other
            }
            await players.Tell(work, from, new FriendNotice(isAccepted ? FriendEvent.RequestAccepted : FriendEvent.RequestDeclined, who));
            if (isAccepted) await players.Tell(work, who, new FriendNotice(FriendEvent.Added, from));
            return true;
        });
        desk.Changes<EndFriendship, bool>((who, end, work) => End(work, who, end.Friend));
        desk.Changes<BlockPlayer, bool>(async (who, block, work) =>
        {
            await players.News.Say(work, new Blocking(who, block.Player, block.IsBlocked));
            if (!block.IsBlocked) return await Unlink<Block>(work, who, block.Player);
            await Unlink<FriendWish>(work, who, block.Player);
            await Unlink<FriendWish>(work, block.Player, who);                        // or a late yes would make them friends
            await End(work, who, block.Player);
            return await Link(work, who, new Block(block.Player));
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
    Task<FriendRecord[]> Linked<T>(string who, int from, int limit) where T : ILink => Read(who, $"""
        select other.class, other.id, other.owner, other.created, other.updated, other.data
        from record link join record other on other.class = '{Person.Class}' and other.id = link.data->>'{nameof(ILink.other)}'
        where link.class = '{T.Class}' and link.owner = @who
        order by {(typeof(T) == typeof(FriendWish) ? HasPlayed + " desc, " : "")}link.created, link.id
        limit @limit offset @from
        """, new { who, from = Math.Max(from, 0), limit = Math.Clamp(limit, 0, Most) });

    Task<FriendRecord[]> Users(string who, string which, object values) => Read(who, $"{Stored.Any<Person>()} and {which} limit @Most", values);

    static readonly string HasPlayed = $"exists (select 1 from record seat where seat.class = '{TakenSeat.Class}' and seat.owner = other.id)";

    /// <summary>What somebody tells his friends nobody else hears.</summary>
    async Task<FriendRecord[]> Read(string who, string query, object values)
    {
        var rows = (await database.Read(c => c.QueryAsync<Stored>(query, values))).ToArray();
        var said = await presences.Of(rows.Select(row => row.Id));
        var links = new DynamicParameters();
        string these = Query.List(links, "link", rows.Select(row => Id(who, row.Id)));
        var friends = (await database.Read(c => c.QueryAsync<Stored>($"{Stored.Any<Friendship>()} and id in {these}", links)))
            .Select(static link => link.Read<Friendship>().other).ToHashSet();
        return [.. rows.Select(row =>
        {
            var (isOnline, keys) = said.GetValueOrDefault(row.Id);
            return new FriendRecord(Accounts.AsUser(row), isOnline, row.Id == who || friends.Contains(row.Id) ? keys ?? [] : []);
        })];
    }

    public static string Id(string who, string other) => who + ":" + other;

    /// <summary>For both. The other one sees his friend leave, and his list is read again.</summary>
    async Task<bool> End(Work work, string who, string friend)
    {
        if (!(await Unlink<Friendship>(work, who, friend) | await Unlink<Friendship>(work, friend, who))) return false;
        await players.Tell(work, friend, new FriendNotice(FriendEvent.Offline, who));
        return true;
    }

    /// <summary>Anybody may ask him, and his list stays short enough to be read: who has never played goes first, and then the oldest.</summary>
    static Task<int> Forget(Work work, string who) => work.Execute($"""
        delete from record where class = '{FriendWish.Class}' and id = (
            select link.id from record link join record other on other.class = '{Person.Class}' and other.id = link.data->>'{nameof(ILink.other)}'
            where link.class = '{FriendWish.Class}' and link.owner = @who order by {HasPlayed}, link.created, link.id limit 1)
        """, new { who });

    async Task<bool> Link<T>(Work work, string who, T link) where T : class, ILink => await store.Add(work, who, link, Id(who, link.other)) != null;

    static Task<bool> Unlink<T>(Work work, string who, string other) where T : ILink => RowStore.Remove<T>(work, Id(who, other));

    static Task<bool> Has<T>(Work work, string who, string other) where T : ILink => RowStore.Has<T>(work, Id(who, other));
}
