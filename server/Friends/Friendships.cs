using Dapper;

namespace Velmora.Server;

/// <summary>A player's relation to another one. The row's ID contains both, see <see cref="Friendships.Id"/>.</summary>
interface ILink : IRow
{
    /// <summary>The other player's account ID.</summary>
    string other { get; init; }
}

/// <summary>A friendship, from the owner's side.</summary>
sealed record Friendship(string other) : ILink { public static string Class => "_Friend"; }

/// <summary>A friend request from the other player to the owner.</summary>
sealed record FriendWish(string other) : ILink { public static string Class => "_FriendRequest"; }

/// <summary>A friend request from the other player that the owner has declined.</summary>
sealed record DeclinedWish(string other) : ILink { public static string Class => "_Declined"; }

/// <summary>The other player has withdrawn a request to the owner by blocking the owner.</summary>
sealed record WithdrawnWish(string other) : ILink { public static string Class => "_Withdrawn"; }

/// <summary>
/// Friends, friend requests and blocked players. Each player has a row of their own, so a friendship is two rows.
/// </summary>
sealed class Friendships(Database database, RowStore store, Players players, Presences presences, Blocks blocks, Func<string, IPlatform?> platforms)
{
    const int Most = ListFriends.Page, MostWishes = 1000, Lately = 100;

    /// <summary>A player who was declined, or withdrew a request, can't send another notice for this time.</summary>
    static readonly TimeSpan quiet = TimeSpan.FromDays(7);

    /// <returns>Whether one of the others has blocked the player, and whether all of them have the player as a friend.</returns>
    public static async Task<(bool IsBlocked, bool IsFriend)> Know(Work work, string who, string[] others)
    {
        if (others.Length == 0) return (false, true);
        var values = new DynamicParameters();
        string these = Query.List(values, "link", others.Select(other => Id(other, who)));
        string[] links = await work.All<string>($"select class from record where class in ('{Block.Class}', '{Friendship.Class}') and id in {these}", values);
        return (links.Contains(Block.Class), links.Count(static link => link == Friendship.Class) == others.Length);
    }

    public void Open(Desk desk)
    {
        desk.Answers<ListFriends, FriendRecord[]>((who, list) => Linked<Friendship>(who, list.From, list.Limit));
        desk.Answers<ListBlocked, FriendRecord[]>((who, list) => Linked<Block>(who, list.From, list.Limit));
        desk.Answers<ListFriendRequests, FriendRequest[]>(async (who, list) =>
            [.. (await Linked<FriendWish>(who, list.From, list.Limit)).Select(from => FriendRequest.To(who, from.User))]);
        desk.Answers<ListDeclinedRequests, FriendRequest[]>(async (who, list) =>
            [.. (await Linked<DeclinedWish>(who, list.From, list.Limit)).Select(from => FriendRequest.To(who, from.User))]);
        desk.Answers<FindPlayers, FriendRecord[]>((who, find) => (find.Id, find.ShortId, find.Name) switch
        {
            ({ } id, _, _) => Find(who, "other.id = @id", new { id, Most }, isKnown: true),
            (_, { } code, _) => Find(who, Accounts.ByCode, new { code, Most }),
            (_, _, { } name) => Find(who, Accounts.ByName, new { name, Most }),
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
            // A player who asks for friendship wants to get the other's messages.
            if (await Unlink<Block>(work, who, other)) await players.News.Say(work, new Blocking(who, other, IsBlocked: false));
            await Unlink<DeclinedWish>(work, who, other);
            if (await Has<Block>(work, other, who)) return false;
            // The request stays among the declined ones, where the other player can still accept it.
            if (await IsQuiet<DeclinedWish>(work, other, who)) return false;
            if (await IsQuiet<WithdrawnWish>(work, other, who))
            {
                await Unlink<WithdrawnWish>(work, other, who);
                await Renew(work, other, new DeclinedWish(who));
                return false;
            }
            await Unlink<DeclinedWish>(work, other, who);
            if (!await Link(work, other, new FriendWish(who))) return false;                   // he has asked before
            if (await RowStore.Count<FriendWish>(work, other) > MostWishes) await Forget(work, other);
            await Tell(work, other, FriendEvent.RequestCame, who);
            return true;
        });
        desk.Changes<AnswerFriendRequest, bool>(async (who, answer, work) =>
        {
            string from = answer.Request[(answer.Request.IndexOf(':') + 1)..];
            if (answer.Request != Id(who, from)) return false;
            bool waits = await Unlink<FriendWish>(work, who, from);
            if (answer.Answer == FriendAnswer.Accept && (waits || await Unlink<DeclinedWish>(work, who, from)))
            {
                await Link(work, who, new Friendship(from));
                await Link(work, from, new Friendship(who));
                await Unlink<FriendWish>(work, from, who);                           // they asked each other
                await Unlink<DeclinedWish>(work, from, who);
                await Tell(work, from, FriendEvent.RequestAccepted, who);
                await Tell(work, who, FriendEvent.Added, from);
                return true;
            }
            if (!waits) return false;
            await Tell(work, who, FriendEvent.Ended, from);                          // it also goes on the player's other devices
            if (answer.Answer == FriendAnswer.Delete) return true;
            await Renew(work, who, new DeclinedWish(from));
            await Tell(work, from, FriendEvent.RequestDeclined, who);
            return true;
        });
        desk.Changes<EndFriendship, bool>((who, end, work) => End(work, who, end.Friend));
        desk.Changes<BlockPlayer, bool>(async (who, block, work) =>
        {
            await players.News.Say(work, new Blocking(who, block.Player, block.IsBlocked));
            if (!block.IsBlocked) return await Unlink<Block>(work, who, block.Player);
            // Remove open requests, or a late answer would make the two friends.
            bool hasAsked = await Unlink<FriendWish>(work, who, block.Player);
            await Unlink<DeclinedWish>(work, who, block.Player);
            bool withdraws = await Unlink<FriendWish>(work, block.Player, who);
            if (withdraws | await Unlink<DeclinedWish>(work, block.Player, who))
                await Renew(work, block.Player, new WithdrawnWish(who));             // else each block would allow another notice
            hasAsked |= withdraws;
            await End(work, who, block.Player, hasAsked);
            return await Link(work, who, new Block(block.Player));
        });

        desk.Answers<SetPresence, bool>(async (who, change) =>
        {
            if (change.Keys is { } keys && (keys.Count > Limits.PresenceKeys || keys.Any(k => k.Key.Length + (k.Value?.Length ?? 0) > Limits.PresenceText)))
                throw new CloudException(Refused.TooLarge, "the presence is too long");
            // A player who signs out on one device may still be online on another.
            await presences.Set(who, change.Online == false && players.DevicesOf(who) > 1 ? change with { Online = null } : change);
            if (!players.IsHere(who)) await presences.Set(who, new(Online: false));            // disconnected meanwhile
            return true;
        });
    }

    /// <summary>
    /// Lists a player's relations of one kind, oldest first. Friend requests come in another order: first players whom the owner may know, then those
    /// who have played a match. So accounts that do nothing but ask can't push them out.
    /// </summary>
    Task<FriendRecord[]> Linked<T>(string who, int from, int limit) where T : ILink => Read(who, $"""
        {Seen.Him}
        from record link join record other on other.class = '{Person.Class}' and other.id = link.data->>'{nameof(ILink.other)}' {Seen.Said}
        where link.class = '{T.Class}' and link.owner = @who
        order by {(typeof(T) == typeof(FriendWish) ? $"{IsNear} desc, {HasPlayed} desc, " : typeof(T) == typeof(DeclinedWish) ? "link.created desc, " : "")}
            link.created, link.id
        limit @limit offset @from
        """, new { who, from = Math.Max(from, 0), limit = Math.Clamp(limit, 0, Most) });

    /// <summary>SQL condition: the other player is a friend of a friend, or has played with the player lately.</summary>
    static readonly string IsNear = $"""
        (other.id in (
            select his.data->>'{nameof(ILink.other)}' from record friend
            join record his on his.class = '{Friendship.Class}' and his.owner = friend.data->>'{nameof(ILink.other)}'
            where friend.class = '{Friendship.Class}' and friend.owner = @who
            union all
            select his.owner from (
                select substr(id, 1, length(id) - length(@who) - 1) as match from record
                where class = '{MatchGains.Class}' and owner = @who order by updated desc limit {Lately}) played
            join record his on his.class = '{MatchGains.Class}' and his.id > played.match || ':' and his.id < played.match || ';'))
        """;

    static readonly string HasPlayed = $"exists (select 1 from record seat where seat.class = '{TakenSeat.Class}' and seat.owner = other.id)";

    /// <summary>Finds players. Those who have blocked the caller are only found by ID, and seem to be offline.</summary>
    async Task<FriendRecord[]> Find(string who, string which, object values, bool isKnown = false)
    {
        var found = await Read(who, $"{Seen.Anybody} and {which} limit @Most", values);
        var hidden = await blocks.Against(who, found.Select(static other => other.User.Id));
        return [.. found.Where(other => isKnown || !hidden.Contains(other.User.Id))
            .Select(other => hidden.Contains(other.User.Id) ? other with { Online = false } : other)];
    }

    /// <summary>Reads players. Only friends see what they are doing.</summary>
    async Task<FriendRecord[]> Read(string who, string query, object values)
    {
        var rows = (await database.Read(c => c.QueryAsync<Seen>(query, values))).ToArray();
        var links = new DynamicParameters();
        string these = Query.List(links, "link", rows.Select(row => Id(who, row.Id)));
        var friends = (await database.Read(c => c.QueryAsync<Stored>($"{Stored.Any<Friendship>()} and id in {these}", links)))
            .Select(static link => link.Read<Friendship>().other).ToHashSet();
        return [.. rows.Select(row => row.At(presences.Now)).Select(other =>
            other.User.Id == who || friends.Contains(other.User.Id) ? other : other with { RichPresence = [] })];
    }

    public static string Id(string who, string other) => FriendRequest.IdOf(who, other);

    /// <summary>Ends a friendship for both players, on all their devices.</summary>
    async Task<bool> End(Work work, string who, string friend, bool hasAsked = false)
    {
        if (!(await Unlink<Friendship>(work, who, friend) | await Unlink<Friendship>(work, friend, who) | hasAsked)) return false;
        await Tell(work, friend, FriendEvent.Ended, who);
        await Tell(work, who, FriendEvent.Ended, friend);
        return true;
    }

    /// <summary>Notifies a player about another one. Only friends learn whether that player is online and what they are doing.</summary>
    async Task Tell(Work work, string player, FriendEvent what, string about)
    {
        var who = await presences.See(work, about);
        await players.Tell(work, player, new FriendNotice(what, what is FriendEvent.Added or FriendEvent.RequestAccepted ? who : new(who.User, false, [])));
    }

    /// <summary>Adds the link, or renews it if it is there: its time counts from now.</summary>
    async Task Renew<T>(Work work, string who, T link) where T : class, ILink
    {
        await Unlink<T>(work, who, link.other);
        await Link(work, who, link);
    }

    /// <summary>Such a link is there, and newer than <see cref="quiet"/>.</summary>
    async Task<bool> IsQuiet<T>(Work work, string who, string other) where T : class, ILink =>
        await RowStore.Find<T>(work, Id(who, other)) is { } row && row.Updated > presences.Now - quiet.TotalMilliseconds;

    /// <summary>
    /// Deletes a request, because anybody may ask and the list must stay readable. It is the oldest one of the players whom <see cref="Linked"/>
    /// lists last.
    /// </summary>
    static Task<int> Forget(Work work, string who) => work.Execute($"""
        delete from record where class = '{FriendWish.Class}' and id = (
            select link.id from record link join record other on other.class = '{Person.Class}' and other.id = link.data->>'{nameof(ILink.other)}'
            where link.class = '{FriendWish.Class}' and link.owner = @who order by {IsNear}, {HasPlayed}, link.created, link.id limit 1)
        """, new { who });

    async Task<bool> Link<T>(Work work, string who, T link) where T : class, ILink => await store.Add(work, who, link, Id(who, link.other)) != null;

    static Task<bool> Unlink<T>(Work work, string who, string other) where T : ILink => RowStore.Remove<T>(work, Id(who, other));

    static Task<bool> Has<T>(Work work, string who, string other) where T : ILink => RowStore.Has<T>(work, Id(who, other));
}
