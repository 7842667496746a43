using System.Data.Common;
using Dapper;

namespace Velmora.Server;

/// <summary>Somebody has sat in a match. The server has seen it itself and remembers it for a while after the match: only they judge each other.</summary>
/// <param name="left">he has stood up: for another match, or, where it says no, when this one was over</param>
/// <param name="paid">into the pot, and it isn't settled yet</param>
sealed record TakenSeat(string match, bool? left = null, int? paid = null) : IRow
{
    public static string Class => "_Seat";

    /// <summary>Its id: he has one in each match.</summary>
    public static string Id(string match, string player) => match + ":" + player;
}

/// <summary>Who had a seat in which match, and what he has paid into its pot.</summary>
static class Seats
{
    public static Task Take(Work work, RowStore store, string match, string player) =>
        store.Add(work, player, new TakenSeat(match), TakenSeat.Id(match, player));

    /// <returns>whether he has gone on to another match while it was played; null: he hasn't sat there yet</returns>
    public static async Task<bool?> HasLeft(Work work, string match, string player) =>
        await RowStore.Find<TakenSeat>(work, TakenSeat.Id(match, player)) is { } row ? row.Read<TakenSeat>().left == true : null;

    /// <summary>He stands up from wherever he sits.</summary>
    /// <param name="leaves">is asked of each match whether it is still played</param>
    public static async Task Leave(Work work, RowStore store, string player, Func<string, Task<bool>> leaves)
    {
        foreach (var row in await work.All<Stored>(
            $"{Stored.Any<TakenSeat>()} and owner = @player and data->>'{nameof(TakenSeat.left)}' is null", new { player }))
        {
            var seat = row.Read<TakenSeat>();
            await store.Replace(work, row, seat with { left = await leaves(seat.match) });
        }
    }

    /// <summary>The matches from which he hasn't stood up.</summary>
    public static Task<IEnumerable<Stored>> Of(DbConnection connection, string player) => connection.QueryAsync<Stored>($"""
        {Stored.Any<RunningMatch>()} and id in (select data->>'{nameof(TakenSeat.match)}' from record
        where class = '{TakenSeat.Class}' and owner = @player and data->>'{nameof(TakenSeat.left)}' is null)
        """, new { player });

    /// <summary>He has paid into the pot.</summary>
    public static async Task Raise(Work work, RowStore store, string match, string player, int amount)
    {
        var row = await store.Lock<TakenSeat>(work, TakenSeat.Id(match, player))
            ?? throw new CloudException(Refused.NotFound, "this player is in no such match");
        var seat = row.Read<TakenSeat>();
        await store.Replace(work, row, seat with { paid = (seat.paid ?? 0) + amount });
    }

    /// <summary>Matches that nobody will ever judge, and of which he doesn't know it yet or has still something in the pot.</summary>
    public static Task<string[]> Lost(Work work, string player) => work.All<string>($"""
        select seat.data->>'{nameof(TakenSeat.match)}' from record seat
        left join record match on match.class = '{RunningMatch.Class}' and match.id = seat.data->>'{nameof(TakenSeat.match)}'
        where seat.class = '{TakenSeat.Class}' and seat.owner = @player
        and (match.id is null and seat.data->>'{nameof(TakenSeat.paid)}' is not null
            or cast(match.data->>'{nameof(RunningMatch.IsLost)}' as text) in ('1', 'true')
            and not exists (select 1 from record line where line.class = '{PlayedMatch.Class}' and line.id = seat.id))
        and not exists (select 1 from record result where result.class = '{MatchResult.Class}' and result.id = seat.data->>'{nameof(TakenSeat.match)}')
        """, new { player });

    /// <summary>The pot is settled for him.</summary>
    /// <returns>what he had paid</returns>
    public static async Task<int> Unpay(Work work, RowStore store, string match, string player)
    {
        if (await store.Lock<TakenSeat>(work, TakenSeat.Id(match, player)) is not { } row || row.Read<TakenSeat>() is not { paid: { } paid } seat) return 0;
        await store.Replace(work, row, seat with { paid = null });
        return paid;
    }

    /// <summary>What he has paid so far.</summary>
    public static async Task<int> PaidBy(DbConnection connection, string match, string player) =>
        await connection.ExecuteScalarAsync<int?>(
            $"select cast(data->>'{nameof(TakenSeat.paid)}' as integer) from record where class = '{TakenSeat.Class}' and id = @id",
            new { id = TakenSeat.Id(match, player) }) ?? 0;

    /// <summary>What each player has paid into the pot.</summary>
    public static async Task<Dictionary<string, int>> Raised(Work work, string match) =>
        (await RowStore.Under<TakenSeat>(work, match)).ToDictionary(static row => row.Owner, static row => row.Read<TakenSeat>().paid ?? 0);
}
