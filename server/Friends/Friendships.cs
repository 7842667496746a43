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
/// <param name="hasMutualFriend">
/// True if the players had a mutual friend when the request was sent, otherwise null. Finding out for a long list would
/// take too long.
/// </param>
sealed record StoredFriendRequest(string other, bool? hasMutualFriend = null) : IPlayerRelation
{
    public static string Class => "_FriendRequest";
}

/// <summary>A friend request from the other player that the owner has declined.</summary>
sealed record DeclinedFriendRequest(string other) : IPlayerRelation { public static string Class => "_Declined"; }

/// <summary>The other player has withdrawn a request to the owner by blocking the owner.</summary>
sealed record WithdrawnFriendRequest(string other) : IPlayerRelation { public static string Class => "_Withdrawn"; }

/// <summary>
/// Friends, friend requests and blocked players. Each player has a row of their own, so a friendship is two rows.
/// </summary>
sealed class Friendships(Database database, RowStore store, ConnectedPlayers players, Presences presences,
    Blocks blocks, Func<string, IPlatform?> findPlatform)
{
    const int MaxResults = ListFriends.MaxEntries, MaxFriendRequests = 1000, RecentMatches = 20;

    /// <summary>
    /// The time in which a friend request that was declined or withdrawn can't cause another notification.
    /// </summary>
    static readonly TimeSpan notificationPause = TimeSpan.FromDays(7);

    /// <returns>
    /// Whether one of the others has blocked the player, and whether all of them have the player as a friend.
    /// </returns>
    public static async Task<(bool IsBlocked, bool IsFriend)> GetRelations(Transaction transaction, string accountId,
        string[] others)
    {
        if (others.Length == 0) return (false, true);       // a public room: nobody is blocked or a stranger
        var values = new DynamicParameters();
        string ids = SqlQuery.AddInClause(values, "link", others.Select(other => GetRowId(other, accountId)));
        string[] relations = await transaction.QueryAll<string>(
            $"select class from record where class in ('{Block.Class}', '{Friendship.Class}') and id in {ids}", values);
        return (relations.Contains(Block.Class),
            relations.Count(static link => link == Friendship.Class) == others.Length);
    }

    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        dispatcher.Handle<ListFriends, FriendRecord[]>((accountId, request) =>
            ListRelated<Friendship>(accountId, request.From, request.Limit));
        dispatcher.Handle<ListBlocked, FriendRecord[]>((accountId, request) =>
            ListRelated<Block>(accountId, request.From, request.Limit));
        dispatcher.Handle<ListFriendRequests, FriendRequest[]>(async (accountId, request) =>
        {
            var senders = await ListRelated<StoredFriendRequest>(accountId, request.From, request.Limit);
            return [.. senders.Select(sender => FriendRequest.Create(accountId, sender.User))];
        });
        dispatcher.Handle<ListDeclinedRequests, FriendRequest[]>(async (accountId, request) =>
        {
            var senders = await ListRelated<DeclinedFriendRequest>(accountId, request.From, request.Limit);
            return [.. senders.Select(sender => FriendRequest.Create(accountId, sender.User))];
        });
        dispatcher.Handle<FindPlayers, FriendRecord[]>((accountId, request) =>
            (request.Id, request.ShortId, request.Name) switch
        {
            ({ } id, _, _) => Find(accountId, "other.id = @id", new { id, MaxResults }, isFoundById: true),
            (_, { } shortId, _) => Find(accountId, Accounts.HasShortIdSql, new { shortId, MaxResults }),
            (_, _, { } name) => Find(accountId, Accounts.HasNicknameSql, new { name, MaxResults }),
            _ => Task.FromResult(Array.Empty<FriendRecord>())
        });
        dispatcher.Handle<ListPlatformFriends, PlatformFriend[]>((_, request) =>
            findPlatform(Platforms.Store)?.FindFriends(request.AccessToken, request.MacKey, request.Cursor,
                Math.Clamp(request.Size, 0, MaxResults))
                ?? throw new CloudException(CloudError.NotAvailable, "the platform's friends are not available here"));

        dispatcher.HandleChange<AskFriendship, bool>(async (accountId, request, transaction) =>
        {
            string? otherPlayer = request.Id;
            if (otherPlayer == null)
            {
                var profile = await transaction.QueryFirst<StoredRow>(
                    $"{StoredRow.SelectFrom<PlayerProfile>()} and {Accounts.HasShortIdSql}",
                    new { shortId = request.ShortId });
                otherPlayer = profile?.Id ?? throw new CloudException(CloudError.NotFound, "there is no such player");
            }
            if (otherPlayer == accountId || await HasRelation<Friendship>(transaction, accountId, otherPlayer))
                return false;
            if (!await RowStore.Has<PlayerProfile>(transaction, otherPlayer))
                throw new CloudException(CloudError.NotFound, "there is no such player");
            // Asking for friendship ends the player's own block of the other one.
            bool wasBlocked = await RemoveRelation<Block>(transaction, accountId, otherPlayer);
            if (wasBlocked)
                players.Events.Publish(transaction, new BlockChanged(accountId, otherPlayer, IsBlocked: false));
            await RemoveRelation<DeclinedFriendRequest>(transaction, accountId, otherPlayer);
            if (await HasRelation<Block>(transaction, otherPlayer, accountId)) return false;
            // The other player has lately declined a request. It stays in their list of declined requests, where they
            // can accept it.
            if (await HasRecentRelation<DeclinedFriendRequest>(transaction, otherPlayer, accountId)) return false;
            if (await HasRecentRelation<WithdrawnFriendRequest>(transaction, otherPlayer, accountId))
            {
                await RemoveRelation<WithdrawnFriendRequest>(transaction, otherPlayer, accountId);
                await RenewRelation(transaction, otherPlayer, new DeclinedFriendRequest(accountId));
                return false;
            }
            await RemoveRelation<DeclinedFriendRequest>(transaction, otherPlayer, accountId);
            bool hasMutualFriend = await HasMutualFriend(transaction, accountId, otherPlayer);
            bool isNew = await AddRelation(transaction, otherPlayer,
                new StoredFriendRequest(accountId, hasMutualFriend ? true : null));
            if (!isNew) return false;
            if (await RowStore.Count<StoredFriendRequest>(transaction, otherPlayer) > MaxFriendRequests)
                await DeleteLeastRelevant(transaction, otherPlayer);
            await NotifyAbout(transaction, otherPlayer, FriendEvent.RequestReceived, accountId);
            return true;
        });
        dispatcher.HandleChange<AnswerFriendRequest, bool>(async (accountId, request, transaction) =>
        {
            string sender = request.Request[(request.Request.IndexOf(':') + 1)..];
            if (request.Request != GetRowId(accountId, sender)) return false;
            bool isPending = await RemoveRelation<StoredFriendRequest>(transaction, accountId, sender);
            bool isAccepted = request.Answer == FriendAnswer.Accept;
            if (isAccepted && !isPending)
            {
                bool wasDeclined = await RemoveRelation<DeclinedFriendRequest>(transaction, accountId, sender);
                isAccepted = wasDeclined && !await HasRelation<Block>(transaction, sender, accountId);
            }
            if (isAccepted)
            {
                await AddRelation(transaction, accountId, new Friendship(sender));
                await AddRelation(transaction, sender, new Friendship(accountId));
                // Both players may have sent a request.
                await RemoveRelation<StoredFriendRequest>(transaction, sender, accountId);
                await RemoveRelation<DeclinedFriendRequest>(transaction, sender, accountId);
                await NotifyAbout(transaction, sender, FriendEvent.RequestAccepted, accountId);
                await NotifyAbout(transaction, accountId, FriendEvent.Added, sender);
                return true;
            }
            if (!isPending) return false;
            // Removes the request on the player's other devices.
            await NotifyAbout(transaction, accountId, FriendEvent.FriendshipEnded, sender);
            if (request.Answer == FriendAnswer.Delete) return true;
            await RenewRelation(transaction, accountId, new DeclinedFriendRequest(sender));
            await NotifyAbout(transaction, sender, FriendEvent.RequestDeclined, accountId);
            return true;
        });
        dispatcher.HandleChange<EndFriendship, bool>((accountId, request, transaction) =>
            RemoveFriendship(transaction, accountId, request.Friend));
        dispatcher.HandleChange<BlockPlayer, bool>(async (accountId, request, transaction) =>
        {
            players.Events.Publish(transaction, new BlockChanged(accountId, request.Player, request.IsBlocked));
            if (!request.IsBlocked) return await RemoveRelation<Block>(transaction, accountId, request.Player);
            // Open requests are removed, because a late response would make the two players friends.
            bool hadReceivedRequest = await RemoveRelation<StoredFriendRequest>(transaction, accountId, request.Player);
            await RemoveRelation<DeclinedFriendRequest>(transaction, accountId, request.Player);
            bool hadSentRequest = await RemoveRelation<StoredFriendRequest>(transaction, request.Player, accountId);
            bool wasDeclined = await RemoveRelation<DeclinedFriendRequest>(transaction, request.Player, accountId);
            // Remember the withdrawn request. Otherwise the player could block, unblock and ask again to send many
            // notifications.
            if (hadSentRequest || wasDeclined)
                await RenewRelation(transaction, request.Player, new WithdrawnFriendRequest(accountId));
            await RemoveFriendship(transaction, accountId, request.Player, hadReceivedRequest || hadSentRequest);
            return await AddRelation(transaction, accountId, new Block(request.Player));
        });

        dispatcher.Handle<SetPresence, bool>(async (accountId, request) =>
        {
            if (request.Keys is { } entries
                && (entries.Count > Limits.MaxPresenceEntries
                    || entries.Any(entry => entry.Key.Length + (entry.Value?.Length ?? 0) > Limits.MaxPresenceLength)))
                throw new CloudException(CloudError.TooLarge, "the presence is too long");
            // A player who signs out on one device may still be online on another.
            bool staysOnline = request.Online == false && players.CountDevicesOf(accountId) > 1;
            await presences.Set(accountId, staysOnline ? request with { Online = null } : request);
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
    async Task<FriendRecord[]> ListRelated<T>(string accountId, int from, int limit) where T : IPlayerRelation
    {
        var values = new DynamicParameters(new
        {
            accountId, from = Math.Max(from, 0), limit = Math.Clamp(limit, 0, MaxResults)
        });
        string priority = "0";
        if (typeof(T) == typeof(StoredFriendRequest))
            priority = await GetRequestPrioritySql(accountId, values,
                (sql, parameters) => database.Read(c => c.QueryAsync<string>(sql, parameters)));
        if (typeof(T) == typeof(DeclinedFriendRequest)) priority = "link.created";
        // Selects the page before it reads the players, because a player may have thousands of relations.
        return await ReadPlayers(accountId, $"""
            {PresenceRow.SelectPlayerSql}
            from (
                select {OtherPlayerSql} as player, {priority} as priority, link.created, link.id
                from record link where link.class = '{T.Class}' and link.owner = @accountId
                order by priority desc, created, id limit @limit offset @from) page
            join record other on other.class = '{PlayerProfile.Class}' and other.id = page.player
            {PresenceRow.JoinPresenceSql}
            order by page.priority desc, page.created, page.id
            """, values);
    }

    const string OtherPlayerSql = $"link.data->>'{nameof(IPlayerRelation.other)}'";

    /// <summary>
    /// Returns the SQL for the priority of a friend request: 2 if the players had a mutual friend or have played
    /// together lately, 1 if the sender has played a match, otherwise 0.
    /// </summary>
    /// <param name="values">receives parameters of the SQL</param>
    /// <param name="query">
    /// Runs a query for texts. With these queries as parts of a larger one, PostgreSQL would read all players' matches.
    /// </param>
    static async Task<string> GetRequestPrioritySql(string accountId, DynamicParameters values,
        Func<string, object, Task<IEnumerable<string>>> query)
    {
        var seats = await query($"""
            select id from record where class = '{MatchOutcome.Class}' and owner = @accountId
            order by updated desc limit {RecentMatches}
            """, new { accountId });
        var matches = seats.Select(static id => id[..id.IndexOf(':')]).ToArray();
        var ranges = new DynamicParameters();
        var participants = matches.Select((match, i) =>
        {
            ranges.Add($"from{i}", match + ":");
            ranges.Add($"to{i}", match + ";");
            return $"select owner from record where class = '{MatchOutcome.Class}' and id > @from{i} and id < @to{i}";
        });
        var acquaintances = matches.Length == 0 ? [] : await query(string.Join(" union ", participants), ranges);
        return $"""
            case when link.data->>'{nameof(StoredFriendRequest.hasMutualFriend)}' is not null
                or {OtherPlayerSql} in {SqlQuery.AddInClause(values, "acquaintance", acquaintances)} then 2
            when exists (
                select 1 from record seat where seat.class = '{StoredSeat.Class}' and seat.owner = {OtherPlayerSql})
                then 1
            else 0 end
            """;
    }

    /// <summary>
    /// Returns whether two players have a mutual friend. Looks up each friend of the player who has fewer. PostgreSQL
    /// may execute a join by reading all friendships.
    /// </summary>
    static async Task<bool> HasMutualFriend(Transaction transaction, string accountId, string otherPlayer)
    {
        bool hasMore = await RowStore.Count<Friendship>(transaction, accountId)
            > await RowStore.Count<Friendship>(transaction, otherPlayer);
        var (player, other) = hasMore ? (otherPlayer, accountId) : (accountId, otherPlayer);
        return await transaction.QueryFirst<int>($"""
            select count(*) from (
                select 1 from record link where link.class = '{Friendship.Class}' and link.owner = @player
                    and (select count(*) from record mutual where mutual.class = '{Friendship.Class}'
                        and mutual.id = @other || ':' || ({OtherPlayerSql})) > 0
                limit 1) friend
            """, new { player, other }) > 0;
    }

    /// <summary>
    /// Finds players. Those who have blocked the caller are only found by ID, and seem to be offline.
    /// </summary>
    async Task<FriendRecord[]> Find(string accountId, string condition, object values, bool isFoundById = false)
    {
        string query = $"{PresenceRow.SelectAllPlayersSql} and {condition} limit @MaxResults";
        var records = await ReadPlayers(accountId, query, values);
        var blockers = await blocks.FindBlockersOf(accountId, records.Select(static other => other.User.Id));
        return [.. records.Where(other => isFoundById || !blockers.Contains(other.User.Id))
            .Select(other => blockers.Contains(other.User.Id) ? other with { Online = false } : other)];
    }

    /// <summary>Reads players. What they are doing is only included if they are friends of this player.</summary>
    async Task<FriendRecord[]> ReadPlayers(string accountId, string query, object values)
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
    async Task<bool> RemoveFriendship(Transaction transaction, string accountId, string friend,
        bool hadFriendRequest = false)
    {
        bool hadPlayerRow = await RemoveRelation<Friendship>(transaction, accountId, friend);
        bool hadFriendRow = await RemoveRelation<Friendship>(transaction, friend, accountId);
        if (!hadPlayerRow && !hadFriendRow && !hadFriendRequest) return false;
        await NotifyAbout(transaction, friend, FriendEvent.FriendshipEnded, accountId);
        await NotifyAbout(transaction, accountId, FriendEvent.FriendshipEnded, friend);
        return true;
    }

    /// <summary>
    /// Notifies a player about another one. Only friends learn whether that player is online and what they are doing.
    /// </summary>
    async Task NotifyAbout(Transaction transaction, string player, FriendEvent friendEvent, string other)
    {
        var otherPlayer = await presences.GetFriendRecord(transaction, other);
        bool isFriend = friendEvent is FriendEvent.Added or FriendEvent.RequestAccepted;
        if (!isFriend) otherPlayer = new(otherPlayer.User, false, []);
        players.Notify(transaction, player, new FriendNotification(friendEvent, otherPlayer));
    }

    /// <summary>Adds a relation to another player. If it exists, it is replaced by one with the current time.</summary>
    async Task RenewRelation<T>(Transaction transaction, string accountId, T relation) where T : class, IPlayerRelation
    {
        await RemoveRelation<T>(transaction, accountId, relation.other);
        await AddRelation(transaction, accountId, relation);
    }

    /// <summary>
    /// Returns whether the player has a relation of this kind to the other player that is newer than
    /// <see cref="notificationPause"/>. If a relation is dated much later than now, it was stored with a wrong clock.
    /// </summary>
    async Task<bool> HasRecentRelation<T>(Transaction transaction, string accountId, string other)
        where T : class, IPlayerRelation =>
        await RowStore.Find<T>(transaction, GetRowId(accountId, other)) is { } row
            && Math.Abs(presences.Now - row.Updated) < notificationPause.TotalMilliseconds;

    /// <summary>
    /// Deletes the oldest friend request of the players whom <see cref="ListRelated"/> lists last. Anybody may send
    /// requests, so the list would grow without end.
    /// </summary>
    static async Task<int> DeleteLeastRelevant(Transaction transaction, string accountId)
    {
        var values = new DynamicParameters(new { accountId });
        string priority = await GetRequestPrioritySql(accountId, values,
            async (sql, parameters) => await transaction.QueryAll<string>(sql, parameters));
        return await transaction.Execute($"""
            delete from record where class = '{StoredFriendRequest.Class}' and id = (
                select link.id from record link
                where link.class = '{StoredFriendRequest.Class}' and link.owner = @accountId
                order by {priority}, link.created, link.id limit 1)
            """, values);
    }

    async Task<bool> AddRelation<T>(Transaction transaction, string accountId, T relation)
        where T : class, IPlayerRelation =>
        await store.Add(transaction, accountId, relation, GetRowId(accountId, relation.other)) != null;

    static Task<bool> RemoveRelation<T>(Transaction transaction, string accountId, string other)
        where T : IPlayerRelation =>
        RowStore.Remove<T>(transaction, GetRowId(accountId, other));

    static Task<bool> HasRelation<T>(Transaction transaction, string accountId, string other)
        where T : IPlayerRelation =>
        RowStore.Has<T>(transaction, GetRowId(accountId, other));
}
