using Dapper;

namespace Velmora.Server;

/// <summary>Handles clients' requests for rows. <see cref="RowPolicy"/> says what players may read and write.</summary>
sealed class RowRequests(Database database, RowStore store)
{
    /// <summary>
    /// SQL for a page of a player's rows, newest first. If players have many rows of a class, the slot of each row is
    /// its ID, and IDs ascend with time. '~' comes after all IDs.
    /// </summary>
    const string Page = "slot < coalesce(@Before, '~') order by slot desc limit @Length";

    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        dispatcher.HandleChange<SaveSettings, RowData>(async (accountId, request, transaction) =>
            (await store.SaveSettings(transaction, request.Class, accountId, request.Set)).AsRowData);
        dispatcher.Handle<GetRow, RowData?>(async (reader, request) =>
            (await Find(reader, request.Class, "id = @Id", new(request))).FirstOrDefault());
        dispatcher.Handle<GetPlayersRows, RowData[]>((reader, request) =>
        {
            // An empty account ID selects rows without an owner, such as prices. The details of matches have no owner
            // either, but nobody may list them, because players can hide their matches.
            if (RowPolicy.Require(request.Class).Cardinality == RowCardinality.Many)
                throw new CloudException(CloudError.BadRequest, $"players have many rows of {request.Class}");
            var values = new DynamicParameters();
            return Find(reader, request.Class, "owner in " + SqlQuery.AddInClause(values, "player", request.Players),
                values);
        });
        dispatcher.Handle<ListMail, RowData[]>((reader, request) =>
        {
            string type = database.NumberSql(nameof(PlayerMail.type));
            return Find(reader, PlayerMail.Class,
                $"owner = @reader and {type} {(request.IsNew ? "=" : ">=")} {PlayerMail.New} and {Page}",
                new(new { request.Before, RowPage.Length }));
        });
        dispatcher.Handle<ListMatches, RowData[]>((reader, request) =>
            Find(reader, MatchHistoryEntry.Class, $"owner = @Player and {Page}",
                new(new { request.Player, request.Before, RowPage.Length })));
        dispatcher.Handle<CountMatches, int>((_, request) => database.Read(connection =>
            connection.ExecuteScalarAsync<int>(
                $"select count(*) from record where owner = @Player and {database.FinishedMatchSql}", request)));
        dispatcher.Handle<ListTopRanks, RowData[]>((reader, request) =>
            Find(reader, PlayerRank.Class, $"""
                true order by cast(data->>'{nameof(PlayerRank.level)}' as numeric) desc nulls last,
                    cast(data->>'{nameof(PlayerRank.stars)}' as numeric) desc nulls last, id limit @Limit
                """, new(new { Limit = Math.Max(0, request.Limit) })));
    }

    /// <summary>Returns those of the rows that the reader may see, without fields that are hidden from them.</summary>
    /// <param name="query">the condition, and optionally the order</param>
    Task<RowData[]> Find(string reader, string className, string query, DynamicParameters values) =>
        database.Read(async connection =>
        {
            var policy = RowPolicy.Require(className);
            values.Add("reader", reader);
            var rows = await connection.QueryAsync<StoredRow>(
                $"{StoredRow.SelectWhere} class = '{className}' and {GetVisibilitySql(policy)} and {query}", values);
            return rows.Select(row => row.Owner == reader ? row.AsRowData : policy.ForOthers(row.AsRowData)).ToArray();
        });

    /// <summary>Returns the SQL condition under which the reader can see a row.</summary>
    string GetVisibilitySql(RowPolicy policy)
    {
        string others = policy.Readers switch
        {
            Readers.Nobody => "false",
            Readers.Friends => $"""
                exists (select 1 from record friendship where friendship.class = '{Friendship.Class}'
                    and friendship.id = record.owner || ':' || @reader)
                """,
            _ => "true"
        };
        if (policy.HiddenBy is { } setting)
            others += $"""
                 and not exists (select 1 from record privacy where privacy.class = '{PrivacySettings.Class}'
                    and privacy.owner = record.owner and privacy.slot = ''
                    and privacy.data->'{setting}' = {database.JsonParameter("'true'")})
                """;
        return $"(owner = @reader or {others})";
    }
}
