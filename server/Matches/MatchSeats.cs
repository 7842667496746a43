using System.Data.Common;
using Dapper;

namespace Velmora.Server;

/// <summary>
/// A player's seat in a match. It is kept for a while after the match, because only players who met may report each
/// other.
/// </summary>
/// <param name="left">
/// null while the player has the seat; true if they joined another match, false if this one ended
/// </param>
/// <param name="paid">what the player has paid into the pot, until that is settled</param>
/// <param name="gone">
/// true if the player has left the match; while it runs, they may come back until another match begins
/// </param>
sealed record StoredSeat(string match, bool? left = null, int? paid = null, bool? gone = null) : IRow
{
    public static string Class => "_Seat";

    /// <summary>Returns the row's ID. A player has one seat in each match.</summary>
    public static string GetRowId(string match, string player) => match + ":" + player;
}

/// <summary>The players' seats in matches, and what they have paid into the pots.</summary>
static class MatchSeats
{
    /// <summary>
    /// SQL condition for a player's seats in matches that have no outcome for them yet. The query must call the rows
    /// "seat" and the player <c>@player</c>. Check this first, because it leaves few of a player's thousands of seats.
    /// </summary>
    public static readonly string IsUnsettledSql = $"""
        seat.class = '{StoredSeat.Class}' and seat.owner = @player and seat.id not in (
            select id from record where class = '{MatchOutcome.Class}' and owner = @player)
        """;

    public static Task Assign(Transaction transaction, RowStore store, string match, string player) =>
        store.Add(transaction, player, new StoredSeat(match), StoredSeat.GetRowId(match, player));

    /// <returns>
    /// Whether the player left for another match while this one was played, or null if they have never had a seat in
    /// it.
    /// </returns>
    public static async Task<bool?> HasLeft(Transaction transaction, string match, string player)
    {
        var row = await RowStore.Find<StoredSeat>(transaction, StoredSeat.GetRowId(match, player));
        return row == null ? null : row.Read<StoredSeat>().left == true;
    }

    /// <summary>Stores that the player has left the match before its end, or is back.</summary>
    /// <returns>False if the player has no seat in the match.</returns>
    public static async Task<bool> RecordPresence(Transaction transaction, RowStore store, string match, string player,
        bool isBack = false)
    {
        var row = await store.Lock<StoredSeat>(transaction, StoredSeat.GetRowId(match, player));
        if (row?.Read<StoredSeat>() is not { left: null } seat) return false;
        bool isGone = seat.gone == true;
        if (isGone == isBack)
            await store.Replace(transaction, row, seat with { gone = isBack ? null : true });
        return true;
    }

    /// <summary>Takes all of the player's seats away.</summary>
    /// <param name="leaveMatch">
    /// removes the player from the match of a seat, and returns whether that match goes on without them
    /// </param>
    public static async Task LeaveAll(Transaction transaction, RowStore store, string player,
        Func<StoredSeat, Task<bool>> leaveMatch)
    {
        var rows = await transaction.QueryAll<StoredRow>(
            $"{StoredRow.SelectFrom<StoredSeat>()} and owner = @player and data->>'{nameof(StoredSeat.left)}' is null",
            new { player });
        foreach (var row in rows)
        {
            var seat = row.Read<StoredSeat>();
            bool goesOn = await leaveMatch(seat);
            await store.Replace(transaction, row, seat with { left = goesOn });
        }
    }

    /// <summary>Returns the matches in which the player has a seat that they haven't left.</summary>
    public static Task<IEnumerable<StoredRow>> GetCurrent(DbConnection connection, string player) =>
        connection.QueryAsync<StoredRow>($"""
            {StoredRow.SelectFrom<RunningMatch>()} and id in (select data->>'{nameof(StoredSeat.match)}' from record
            where class = '{StoredSeat.Class}' and owner = @player
            and data->>'{nameof(StoredSeat.left)}' is null and data->>'{nameof(StoredSeat.gone)}' is null)
            """, new { player });

    /// <summary>Records a payment into the pot.</summary>
    public static async Task AddStake(Transaction transaction, RowStore store, string match, string player, int amount)
    {
        var row = await store.Lock<StoredSeat>(transaction, StoredSeat.GetRowId(match, player))
            ?? throw new CloudException(CloudError.NotFound, "the player isn't in this match");
        var seat = row.Read<StoredSeat>();
        await store.Replace(transaction, row, seat with { paid = (seat.paid ?? 0) + amount });
    }

    /// <summary>
    /// Returns the matches that will never have a result, if the player hasn't been told yet or still has something in
    /// the pot.
    /// </summary>
    public static Task<string[]> FindLostMatches(Transaction transaction, string player) =>
        transaction.QueryAll<string>($"""
        select seat.data->>'{nameof(StoredSeat.match)}' from record seat
        left join record match on match.class = '{RunningMatch.Class}'
            and match.id = seat.data->>'{nameof(StoredSeat.match)}'
        where {IsUnsettledSql}
        and (match.id is null and seat.data->>'{nameof(StoredSeat.paid)}' is not null
            or {SqlQuery.IsTrue(nameof(RunningMatch.IsLost), row: "match")}
            and not exists (select 1 from record entry
                where entry.class = '{MatchHistoryEntry.Class}' and entry.id = seat.id))
        and not exists (select 1 from record result
            where result.class = '{MatchResult.Class}' and result.id = seat.data->>'{nameof(StoredSeat.match)}')
        """, new { player });

    /// <summary>Settles the pot for a player.</summary>
    /// <returns>The amount that the player had paid.</returns>
    public static async Task<int> RemoveStake(Transaction transaction, RowStore store, string match, string player)
    {
        var row = await store.Lock<StoredSeat>(transaction, StoredSeat.GetRowId(match, player));
        if (row?.Read<StoredSeat>() is not { paid: { } paid } seat) return 0;
        await store.Replace(transaction, row, seat with { paid = null });
        return paid;
    }

    /// <summary>Returns what a player has paid into the pot so far.</summary>
    public static async Task<int> GetStake(DbConnection connection, string match, string player) =>
        await connection.ExecuteScalarAsync<int?>($"""
            select cast(data->>'{nameof(StoredSeat.paid)}' as integer) from record
            where class = '{StoredSeat.Class}' and id = @id
            """, new { id = StoredSeat.GetRowId(match, player) }) ?? 0;

    /// <summary>Returns what each player has paid into the pot.</summary>
    public static async Task<Dictionary<string, int>> GetStakes(Transaction transaction, string match)
    {
        var rows = await RowStore.GetByIdPrefix<StoredSeat>(transaction, match);
        return rows.ToDictionary(static row => row.Owner, static row => row.Read<StoredSeat>().paid ?? 0);
    }
}
