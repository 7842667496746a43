using Dapper;

namespace Velmora.Server;

/// <summary>
/// A player's relation to another one. The row's ID contains both, see <see cref="Friendships.GetRowId"/>.
/// </summary>
interface IPlayerRelation : IRow
{
    /// <summary>The other player's account ID.</summary>
    string other { get; init; }
}

/// <summary>A friendship, from the owner's side.</summary>
sealed record Friendship(string other) : IPlayerRelation { public static string Class => "_Friend"; }

/// <summary>A friend request from the other player to the owner.</summary>
sealed record StoredFriendRequest(string other) : IPlayerRelation { public static string Class => "_FriendRequest"; }

/// <summary>A friend request from the other player that the owner has declined.</summary>
sealed record DeclinedFriendRequest(string other) : IPlayerRelation { public static string Class => "_Declined"; }

/// <summary>The other player has withdrawn a request to the owner by blocking the owner.</summary>
sealed record WithdrawnFriendRequest(string other) : IPlayerRelation { public static string Class => "_Withdrawn"; }

/// <summary>
/// Friends, friend requests and blocked players. Each player has a row of their own, so a friendship is two rows.
/// </summary>
sealed class Friendships(Database database, RowStore store, ConnectedPlayers players, Presences presences,
    Blocks blocks, Func<string, IPlatform?> platforms)
{
    const int MaxResults = ListFriends.MaxEntries, MaxFriendRequests = 1000, RecentMatches = 100;

    /// <summary>
    /// The time in which a friend request that was declined or withdrawn can't cause another notification.
    /// </summary>
    static readonly TimeSpan notificationPause = TimeSpan.FromDays(7);

    /// <returns>
    /// Whether one of the others has blocked the player, and whether all of them have the player as a friend.
    /// </returns>
    public static async Task<(bool IsBlocked, bool IsFriend)> GetRelations(UnitOfWork work, string accountId,
        string[] others)
    {
        if (others.Length == 0) return (false, true);
        var values = new DynamicParameters();
        string ids = SqlQuery.AddInClause(values, "link", others.Select(other => GetRowId(other, accountId)));
        string[] links = await work.QueryAll<string>(
            $"select class from record where class in ('{Block.Class}', '{Friendship.Class}') and id in {ids}",
            values);
        return (links.Contains(Block.Class),
            links.Count(static link => link == Friendship.Class) == others.Length);
    }

    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        dispatcher.Handle<ListFriends, FriendRecord[]>((accountId, list) =>
            ListRelated<Friendship>(accountId, list.From, list.Limit));
        dispatcher.Handle<ListBlocked, FriendRecord[]>((accountId, list) =>
            ListRelated<Block>(accountId, list.From, list.Limit));
        dispatcher.Handle<ListFriendRequests, FriendRequest[]>(async (accountId, list) =>
        {
            var senders = await ListRelated<StoredFriendRequest>(accountId, list.From, list.Limit);
            return [.. senders.Select(sender => FriendRequest.Create(accountId, sender.User))];
        });
        dispatcher.Handle<ListDeclinedRequests, FriendRequest[]>(async (accountId, list) =>
        {
            var senders = await ListRelated<DeclinedFriendRequest>(accountId, list.From, list.Limit);
            return [.. senders.Select(sender => FriendRequest.Create(accountId, sender.User))];
        });
        dispatcher.Handle<FindPlayers, FriendRecord[]>((accountId, find) =>
            (find.Id, find.ShortId, find.Name) switch
        {
            ({ } id, _, _) => Find(accountId, "other.id = @id", new { id, MaxResults }, isFoundById: true),
            (_, { } shortId, _) => Find(accountId, Accounts.HasShortIdSql, new { shortId, MaxResults }),
            (_, _, { } name) => Find(accountId, Accounts.HasNicknameSql, new { name, MaxResults }),
            _ => Task.FromResult(Array.Empty<FriendRecord>())
        });
        dispatcher.Handle<ListPlatformFriends, PlatformFriend[]>((_, list) =>
            platforms(Platforms.Store)?.FindFriends(list.AccessToken, list.MacKey, list.Cursor,
                Math.Clamp(list.Size, 0, MaxResults))
                ?? throw new CloudException(CloudError.NotAvailable, "the platform's friends are not available here"));

        dispatcher.HandleChange<AskFriendship, bool>(async (accountId, ask, work) =>
        {
            string? other = ask.Id;
            if (other == null)
            {
                var profile = await work.QueryFirst<StoredRow>(
                    $"{StoredRow.SelectFrom<PlayerProfile>()} and {Accounts.HasShortIdSql}",
                    new { shortId = ask.ShortId });
                other = profile?.Id ?? throw new CloudException(CloudError.NotFound, "there is no such player");
            }
            if (other == accountId || await Has<Friendship>(work, accountId, other))
                return false;
            if (!await RowStore.Has<PlayerProfile>(work, other))
                throw new CloudException(CloudError.NotFound, "there is no such player");
            // Asking for friendship ends the player's own block of the other one.
            bool wasBlocked = await Unlink<Block>(work, accountId, other);
            if (wasBlocked)
                await players.Events.Publish(work, new BlockChanged(accountId, other, IsBlocked: false));
            await Unlink<DeclinedFriendRequest>(work, accountId, other);
            if (await Has<Block>(work, other, accountId)) return false;
            // The other player has lately declined a request. It stays in their list of declined requests, where they
            // can accept it.
            if (await HasRecent<DeclinedFriendRequest>(work, other, accountId)) return false;
            if (await HasRecent<WithdrawnFriendRequest>(work, other, accountId))
            {
                await Unlink<WithdrawnFriendRequest>(work, other, accountId);
                await Renew(work, other, new DeclinedFriendRequest(accountId));
                return false;
            }
            await Unlink<DeclinedFriendRequest>(work, other, accountId);
            bool isNew = await Link(work, other, new StoredFriendRequest(accountId));
            if (!isNew) return false;
            if (await RowStore.Count<StoredFriendRequest>(work, other) > MaxFriendRequests)
                await DeleteLeastRelevant(work, other);
            await NotifyAbout(work, other, FriendEvent.RequestReceived, accountId);
            return true;
        });
        dispatcher.HandleChange<AnswerFriendRequest, bool>(async (accountId, answer, work) =>
        {
            string sender = answer.Request[(answer.Request.IndexOf(':') + 1)..];
            if (answer.Request != GetRowId(accountId, sender)) return false;
            bool isPending = await Unlink<StoredFriendRequest>(work, accountId, sender);
            bool isAccepted = answer.Answer == FriendAnswer.Accept;
            if (isAccepted && !isPending)
            {
                bool wasDeclined = await Unlink<DeclinedFriendRequest>(work, accountId, sender);
                isAccepted = wasDeclined && !await Has<Block>(work, sender, accountId);
            }
            if (isAccepted)
            {
                await Link(work, accountId, new Friendship(sender));
                await Link(work, sender, new Friendship(accountId));
                // Both players may have sent a request.
                await Unlink<StoredFriendRequest>(work, sender, accountId);
                await Unlink<DeclinedFriendRequest>(work, sender, accountId);
                await NotifyAbout(work, sender, FriendEvent.RequestAccepted, accountId);
                await NotifyAbout(work, accountId, FriendEvent.Added, sender);
                return true;
            }
            if (!isPending) return false;
            // Removes the request on the player's other devices.
            await NotifyAbout(work, accountId, FriendEvent.FriendshipEnded, sender);
            if (answer.Answer == FriendAnswer.Delete) return true;
            await Renew(work, accountId, new DeclinedFriendRequest(sender));
            await NotifyAbout(work, sender, FriendEvent.RequestDeclined, accountId);
            return true;
        });
        dispatcher.HandleChange<EndFriendship, bool>((accountId, end, work) =>
            RemoveFriendship(work, accountId, end.Friend));
        dispatcher.HandleChange<BlockPlayer, bool>(async (accountId, block, work) =>
        {
            await players.Events.Publish(work, new BlockChanged(accountId, block.Player, block.IsBlocked));
            if (!block.IsBlocked) return await Unlink<Block>(work, accountId, block.Player);
            // Open requests are removed, because a late response would make the two players friends.
            bool hadReceivedRequest = await Unlink<StoredFriendRequest>(work, accountId, block.Player);
            await Unlink<DeclinedFriendRequest>(work, accountId, block.Player);
            bool hadSentRequest = await Unlink<StoredFriendRequest>(work, block.Player, accountId);
            bool wasDeclined = await Unlink<DeclinedFriendRequest>(work, block.Player, accountId);
            // Remember the withdrawn request. Otherwise the player could block, unblock and ask again to send many
            // notifications.
            if (hadSentRequest || wasDeclined)
                await Renew(work, block.Player, new WithdrawnFriendRequest(accountId));
            await RemoveFriendship(work, accountId, block.Player, hadReceivedRequest || hadSentRequest);
            return await Link(work, accountId, new Block(block.Player));
        });

        dispatcher.Handle<SetPresence, bool>(async (accountId, change) =>
        {
            if (change.Keys is { } keys
                && (keys.Count > Limits.MaxPresenceEntries
                    || keys.Any(entry => entry.Key.Length + (entry.Value?.Length ?? 0) > Limits.MaxPresenceLength)))
                throw new CloudException(CloudError.TooLarge, "the presence is too long");
            // A player who signs out on one device may still be online on another.
            bool staysOnline = change.Online == false && players.CountDevicesOf(accountId) > 1;
            await presences.Set(accountId, staysOnline ? change with { Online = null } : change);
            // The player may have disconnected while the presence was stored.
            if (!players.IsConnected(accountId)) await presences.Set(accountId, new(Online: false));
            return true;
        });
    }

    /// <summary>
    /// Lists a player's relations of one kind, oldest first. Declined requests are listed newest first. Friend requests
    /// begin with players whom the owner may know, followed by players who have played a match. So accounts that were
    /// only created to send requests can't push out real ones.
    /// </summary>
    Task<FriendRecord[]> ListRelated<T>(string accountId, int from, int limit) where T : IPlayerRelation
    {
        string order = "link.created, link.id";
        if (typeof(T) == typeof(StoredFriendRequest)) order = $"{IsAcquaintedSql} desc, {HasPlayedSql} desc, {order}";
        if (typeof(T) == typeof(DeclinedFriendRequest)) order = $"link.created desc, {order}";
        return Read(accountId, $"""
            {PresenceRow.SelectPlayerSql}
            from record link join record other on other.class = '{PlayerProfile.Class}'
                and other.id = link.data->>'{nameof(IPlayerRelation.other)}'
            {PresenceRow.JoinPresenceSql}
            where link.class = '{T.Class}' and link.owner = @accountId
            order by {order}
            limit @limit offset @from
            """, new { accountId, from = Math.Max(from, 0), limit = Math.Clamp(limit, 0, MaxResults) });
    }

    /// <summary>
    /// SQL condition: the other player is a friend of a friend, or has played with the player lately.
    /// </summary>
    static readonly string IsAcquaintedSql = $"""
        (other.id in (
            select friend_of_friend.data->>'{nameof(IPlayerRelation.other)}' from record friend
            join record friend_of_friend on friend_of_friend.class = '{Friendship.Class}'
                and friend_of_friend.owner = friend.data->>'{nameof(IPlayerRelation.other)}'
            where friend.class = '{Friendship.Class}' and friend.owner = @accountId
            union all
            select participant.owner from (
                select substr(id, 1, length(id) - length(@accountId) - 1) as match from record
                where class = '{MatchOutcome.Class}' and owner = @accountId
                order by updated desc limit {RecentMatches}) played
            join record participant on participant.class = '{MatchOutcome.Class}'
                and participant.id > played.match || ':' and participant.id < played.match || ';'))
        """;

    static readonly string HasPlayedSql =
        $"exists (select 1 from record seat where seat.class = '{StoredSeat.Class}' and seat.owner = other.id)";

    /// <summary>
    /// Finds players. Those who have blocked the caller are only found by ID, and seem to be offline.
    /// </summary>
    async Task<FriendRecord[]> Find(string accountId, string condition, object values, bool isFoundById = false)
    {
        string query = $"{PresenceRow.SelectAllPlayersSql} and {condition} limit @MaxResults";
        var records = await Read(accountId, query, values);
        var blockers = await blocks.FindBlockersOf(accountId, records.Select(static other => other.User.Id));
        return [.. records.Where(other => isFoundById || !blockers.Contains(other.User.Id))
            .Select(other => blockers.Contains(other.User.Id) ? other with { Online = false } : other)];
    }

    /// <summary>Reads players. What they are doing is only included if they are friends of this player.</summary>
    async Task<FriendRecord[]> Read(string accountId, string query, object values)
    {
        var rows = (await database.Read(c => c.QueryAsync<PresenceRow>(query, values))).ToArray();
        var linkParameters = new DynamicParameters();
        string ids = SqlQuery.AddInClause(linkParameters, "link", rows.Select(row => GetRowId(accountId, row.Id)));
        var friendships = await database.Read(c =>
            c.QueryAsync<StoredRow>($"{StoredRow.SelectFrom<Friendship>()} and id in {ids}", linkParameters));
        var friends = friendships.Select(static link => link.Read<Friendship>().other).ToHashSet();
        return [.. rows.Select(row => row.ToFriendRecord(presences.Now)).Select(other =>
            other.User.Id == accountId || friends.Contains(other.User.Id) ? other : other with { RichPresence = [] })];
    }

    public static string GetRowId(string accountId, string other) => FriendRequest.GetId(accountId, other);

    /// <summary>Ends a friendship for both players, on all their devices.</summary>
    async Task<bool> RemoveFriendship(UnitOfWork work, string accountId, string friend,
        bool hadFriendRequest = false)
    {
        bool hadPlayerRow = await Unlink<Friendship>(work, accountId, friend);
        bool hadFriendRow = await Unlink<Friendship>(work, friend, accountId);
        if (!hadPlayerRow && !hadFriendRow && !hadFriendRequest) return false;
        await NotifyAbout(work, friend, FriendEvent.FriendshipEnded, accountId);
        await NotifyAbout(work, accountId, FriendEvent.FriendshipEnded, friend);
        return true;
    }

    /// <summary>
    /// Notifies a player about another one. Only friends learn whether that player is online and what they are doing.
    /// </summary>
    async Task NotifyAbout(UnitOfWork work, string player, FriendEvent friendEvent, string other)
    {
        var otherPlayer = await presences.GetFriendRecord(work, other);
        bool isFriend = friendEvent is FriendEvent.Added or FriendEvent.RequestAccepted;
        if (!isFriend) otherPlayer = new(otherPlayer.User, false, []);
        await players.Notify(work, player, new FriendNotification(friendEvent, otherPlayer));
    }

    /// <summary>Adds a relation to another player. If it exists, it is replaced by one with the current time.</summary>
    async Task Renew<T>(UnitOfWork work, string accountId, T link) where T : class, IPlayerRelation
    {
        await Unlink<T>(work, accountId, link.other);
        await Link(work, accountId, link);
    }

    /// <summary>
    /// Returns whether the player has a relation of this kind to the other player that is newer than
    /// <see cref="notificationPause"/>.
    /// </summary>
    async Task<bool> HasRecent<T>(UnitOfWork work, string accountId, string other)
        where T : class, IPlayerRelation =>
        await RowStore.Find<T>(work, GetRowId(accountId, other)) is { } row
            && row.Updated > presences.Now - notificationPause.TotalMilliseconds;

    /// <summary>
    /// Deletes the oldest friend request of the players whom <see cref="ListRelated"/> lists last. Anybody may send
    /// requests, so the list would grow without end.
    /// </summary>
    static Task<int> DeleteLeastRelevant(UnitOfWork work, string accountId) => work.Execute($"""
        delete from record where class = '{StoredFriendRequest.Class}' and id = (
            select link.id from record link
            join record other on other.class = '{PlayerProfile.Class}'
                and other.id = link.data->>'{nameof(IPlayerRelation.other)}'
            where link.class = '{StoredFriendRequest.Class}' and link.owner = @accountId
            order by {IsAcquaintedSql}, {HasPlayedSql}, link.created, link.id limit 1)
        """, new { accountId });

    async Task<bool> Link<T>(UnitOfWork work, string accountId, T link)
        where T : class, IPlayerRelation =>
        await store.Add(work, accountId, link, GetRowId(accountId, link.other)) != null;

    static Task<bool> Unlink<T>(UnitOfWork work, string accountId, string other)
        where T : IPlayerRelation =>
        RowStore.Remove<T>(work, GetRowId(accountId, other));

    static Task<bool> Has<T>(UnitOfWork work, string accountId, string other)
        where T : IPlayerRelation =>
        RowStore.Has<T>(work, GetRowId(accountId, other));
}
