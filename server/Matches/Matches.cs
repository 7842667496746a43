using System.Security.Cryptography;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>The service that starts the matches of rooms, and gives players a ticket for the match in which they have a seat.</summary>
sealed class Matches(Database database, RowStore store, Rooms rooms, Lazy<Task<Sim.Content>> content, RuleBooks rules, Entrants entrants,
    Whereabouts where, Ledger ledger, ServerOptions options)
{
    const int KeyBytes = 32;

    static readonly TimeSpan passServes = TimeSpan.FromSeconds(30);

    public void Open(Desk desk)
    {
        desk.Answers<AskSeat, string>(async (who, _) =>
            (await database.Read(c => Seats.Of(c, who))).FirstOrDefault(row => where.IsPlayed(row.Read<RunningMatch>()))?.Id ?? "");
        desk.Changes<LeaveMatch, bool>((who, leave, work) => Seats.Go(work, store, leave.Match, who));
        desk.Answers<EnterMatch, MatchTicket>(async (who, enter) =>
        {
            while (true)
                try { return await Enter(who, enter); }
                catch (Whereabouts.OtherProgram begun)
                {
                    if (!await where.HandOver(begun.Match)) throw new CloudException(Refused.NotFound, EnterMatch.Outlived);
                }
        });
    }

    async Task<MatchTicket> Enter(string who, EnterMatch enter)
    {
        string key = await rooms.KeyOf(enter.Guest, enter.Room);
        Guid? of = InRoom.IsNamedByKey(enter.Room) ? (await rooms.Find(enter.Guest, enter.Room))?.Id : null;
        bool isThere = await where.Look("owner = @which and slot = ''", key) is { } known && (of == null || known.Room == of);
        var begun = enter.Watches || !isThere ? null : await database.Change(async work =>
            await Find(work, key, of) is { } row ? await Enter(work, row, who, enter, mayWatch: false) : null);
        if (begun != null) return begun;
        var room = await rooms.Find(enter.Guest, enter.Room)
            ?? throw (await rooms.Admits(enter.Guest) ? new CloudException(Refused.NotFound, "there is no such match")
                : new(Refused.Outdated, "this server uses other match rules"));
        if (!room.Knows(who)) throw new CloudException(Refused.Forbidden, "this player isn't in the room");
        // The commands of this practice mode give players whatever they like.
        if (room.Mode.Seats == 1) throw new CloudException(Refused.Forbidden, "this mode is only played on the device itself");
        // Otherwise players could choose their opponents.
        if (room.Mode.Foes != Foes.Guests && !room.IsSearched && !options.HasStandIns)
            throw new CloudException(Refused.Forbidden, "only matchmaking can start this kind of match");
        // Only new matches count, because spectators return as often as their connection breaks.
        if (!isThere) ledger.Wait(Limits.NewMatches, who, rooms.AddressOf(who));
        await content.Value;                            // load it first: the change below shouldn't wait for it
        var seats = room.Seats();
        var people = await entrants.Expect(seats, room.Has.Get(InRoom.Mode));
        return await database.Change(
            async work => await Enter(work, await Find(work, key, of) ?? await Begin(work, room, seats, people, enter.Language),
                who, enter, mayWatch: enter.Watches || room.Mode.Foes == Foes.Guests))
            ?? throw new CloudException(Refused.Forbidden, "this player has no seat in the match");
    }

    /// <summary>Returns the match of a room. An earlier match in a room of the same name gives up its place.</summary>
    /// <param name="of">The room's ID; null: no other room has had its name.</param>
    async Task<Stored?> Find(Work work, string key, Guid? of)
    {
        var row = await store.Lock<RunningMatch>(work, of: key);
        if (row == null || of == null || row.Read<RunningMatch>().Room == of) return row;
        await work.Execute($"update record set slot = id where class = '{RunningMatch.Class}' and id = @Id", new { row.Id });
        return null;
    }

    /// <returns>Null if the player has no seat in the match.</returns>
    async Task<MatchTicket?> Enter(Work work, Stored row, string who, EnterMatch enter, bool mayWatch)
    {
        var match = row.Read<RunningMatch>();
        if (match.IsOver || match.IsDecided && enter.Has == 0)
            throw new CloudException(Refused.NotFound, match.IsLost ? EnterMatch.Outlived
                : await Seats.HasLeft(work, row.Id, who) == true ? EnterMatch.WentOn : "this match is over");
        if (enter.Guest.Rules.Length > 0 && enter.Guest.Rules != match.Rules) throw new CloudException(Refused.Outdated, "this match uses other rules");
        int slot = enter.Watches ? -1 : match.SlotOf(who);
        if (slot < 0 && !mayWatch) return null;
        if (slot >= 0) await Sit(work, row.Id, who, enter.Leaves);
        match = await where.Run(work, row, match);
        byte[] pass = new Pass(row.Id, who, slot, (options.Clock.GetUtcNow() + passServes).ToUnixTimeMilliseconds()).Write(match.Key);
        return new(row.Id, match.Machine == database.Machine ? "" : match.Host, match.Port, pass, slot, match.Config);
    }

    /// <summary>Gives the player a seat. An account plays one match: bots take over in the one before, and there is no way back.</summary>
    /// <param name="leaves">See <see cref="EnterMatch"/>.</param>
    async Task Sit(Work work, string match, string who, string? leaves)
    {
        if (await Seats.HasLeft(work, match, who) is { } hasLeft)
        {
            if (hasLeft) throw new CloudException(Refused.Forbidden, EnterMatch.WentOn);
            await Seats.Go(work, store, match, who, isBack: true);
            return;
        }
        await Seats.Leave(work, store, who, async seat =>
        {
            string before = seat.match;
            if (await RowStore.Find<RunningMatch>(work, before) is not { } row || row.Read<RunningMatch>() is not { IsOver: false } left) return false;
            if (where.IsPlayed(left) && seat.gone != true && leaves != null && leaves != before) throw new CloudException(Refused.Already, before);
            await where.Dismiss(work, before, left.SlotOf(who));
            return !left.IsDecided;
        });
        await Seats.Take(work, store, match, who);
    }

    async Task<Stored> Begin(Work work, Gathering room, MatchSeat[] seats, RuntimePlayer[] people, string language)
    {
        var config = await MatchTerms.Of(work, content.Value.Result.NewConfig(), room, seats.Length, language);
        await rules.Keep(work);
        var match = new RunningMatch("", "", 0, RandomNumberGenerator.GetBytes(KeyBytes), config.ToByteArray(), seats, content.Value.Result.Fingerprint,
            People: [.. people.Select(static player => player.ToByteArray())], Room: room.Id);
        return await store.Add(work, room.Key, match) ?? (await store.Lock<RunningMatch>(work, of: room.Key))!;
    }
}
