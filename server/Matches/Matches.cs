using System.Security.Cryptography;
using System.Text.Json;
using Dapper;

namespace Velmora.Server;

/// <summary>
/// Who plays which match, and where it runs: on the machine that was asked for it first. When that one is gone, the next
/// machine that a player asks goes on with it.
/// </summary>
sealed class Matches(Database database, Records records, News news, Ids ids, TimeProvider clock, Relays relays, Lazy<Task<Sim.Content>> content, ServerOptions options)
{
    const string Match = "_Match";
    const int MostSeats = 10, KeyBytes = 32, LongestName = 200;

    static readonly TimeSpan passServes = TimeSpan.FromSeconds(30), longest = TimeSpan.FromHours(3);

    /// <param name="Seats">The accounts by their slots.</param>
    /// <param name="Moves">How often it has gone on elsewhere: who hears of it late knows what is newer.</param>
    sealed record Running(string Machine, string Host, int Port, byte[] Key, byte[] Config, int Players, double Wait, string[] Seats, int Moves = 0);

    /// <summary>A match goes on elsewhere.</summary>
    sealed record Moved(string Match, int Moves);

    public void Open(Desk desk)
    {
        news.Hear<Moved>(moved => relays.Leave(moved.Match, moved.Moves));
        database.Missed += () => _ = LeaveLost();
        relays.Ended += id => _ = database.Change(work => work.Execute("delete from record where class = '_Match' and id = @id and data->>'Machine' = @machine", new { id, machine = database.Machine }));
        desk.Answers<EnterMatch, MatchTicket>(async (who, enter) =>
        {
            if (enter.New != null) await content.Value;     // the first time takes a moment, and the database doesn't wait for it
            return await database.Change(work => Enter(work, who, enter));
        });
    }

    async Task<MatchTicket> Enter(Work work, string who, EnterMatch enter)
    {
        if (enter.Name.Length is 0 or > LongestName) throw new CloudException(Refused.BadRequest, "this is no name for a match");
        var row = await records.Lock(work, Match, null, enter.Name);
        if (row != null && clock.GetUtcNow().ToUnixTimeMilliseconds() - row.Created > longest.TotalMilliseconds)
        {
            await work.Execute("delete from record where class = '_Match' and id = @Id", row);
            row = null;
        }
        bool isNew = row == null;
        row ??= await Begin(work, enter) ?? (await records.Lock(work, Match, null, enter.Name))!;
        var match = JsonSerializer.Deserialize<Running>(row.Data, CloudJson.Options)!;
        int slot = enter.Watches ? -1 : Array.IndexOf(match.Seats, who);
        if (slot < 0 && !enter.Watches)
        {
            if (match.Seats.Length == match.Players) throw new CloudException(Refused.Forbidden, "this match is full");
            slot = match.Seats.Length;
            match = match with { Seats = [.. match.Seats, who] };
            await Seats.Take(work, records, row.Id, who);
        }
        if (!await database.IsRunning(work, match.Machine))
        {
            match = match with { Machine = database.Machine, Host = options.Host, Port = relays.Port, Moves = match.Moves + 1 };
            await news.Say(work, new Moved(row.Id, match.Moves));
        }
        if (match.Machine == database.Machine) Host(work, row, match, isMoved: !isNew);
        await records.Replace(work, Match, row, Fields(match));
        return new(match.Machine == database.Machine ? "" : match.Host, match.Port, new Pass(row.Id, slot, (clock.GetUtcNow() + passServes).ToUnixTimeMilliseconds()).Write(match.Key), slot, match.Players, match.Config);
    }

    async Task<Stored?> Begin(Work work, EnterMatch enter)
    {
        if (enter.New is not { } begun) throw new CloudException(Refused.NotFound, "there is no such match");
        if (begun.Players is < 1 or > MostSeats) throw new CloudException(Refused.BadRequest, $"a match has 1 to {MostSeats} players");
        var rules = await content.Value;
        try { rules.NewMatch(begun.Config); }
        catch (InvalidDataException fault) { throw new CloudException(Refused.BadRequest, fault.Message); }     // the next to come brings better ones
        var match = new Running(database.Machine, options.Host, relays.Port, RandomNumberGenerator.GetBytes(KeyBytes), begun.Config, begun.Players, begun.Wait, []);
        return await records.Insert(work, Match, ids.Next(), enter.Name, Fields(match), isOnly: true);
    }

    void Host(Work work, Stored row, Running match, bool isMoved)
    {
        double wait = isMoved ? 2 : Math.Clamp(match.Wait, 0, 120);
        var referee = new Referee(() => content.Value.Result.NewMatch(match.Config), (frame, _) => options.Judged?.Invoke(row.Owner, frame.Checksum()), options.Log);
        work.AfterCommit(() => relays.Host(new(row.Id, match.Key, match.Players, (int)(wait * RelayPackets.TicksPerSecond), isMoved, relays.Do) { Moves = match.Moves, Referee = referee }));
    }

    /// <summary>While the database was away, others may have taken matches for lost that run here.</summary>
    async Task LeaveLost()
    {
        var here = await relays.Running();
        try
        {
            var all = (await database.Read(c => c.QueryAsync<(string Id, int Moves)>("select id, cast(coalesce(data->>'Moves', '0') as integer) from record where class = '_Match'"))).ToDictionary(m => m.Id, m => m.Moves);
            foreach (string match in here) relays.Leave(match, all.GetValueOrDefault(match, int.MaxValue));
        }
        catch (System.Data.Common.DbException) { }              // it is away again, and so comes back
    }

    static Dictionary<string, JsonElement> Fields(Running match) => CloudJson.Write(match).EnumerateObject().ToDictionary(p => p.Name, p => p.Value);
}
