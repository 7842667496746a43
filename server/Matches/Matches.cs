using System.Security.Cryptography;
using Dapper;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Server;

/// <summary>
/// Who plays which match, and where it runs: on the machine that was asked for it first. When that one is gone, the next
/// machine that a player asks goes on with it.
/// </summary>
sealed class Matches(Database database, RowStore store, Silo silo, News news, Relays relays, Rooms rooms,
    Lazy<Task<Sim.Content>> content, Settlements settlements, SavedMatches saved, Ledger ledger, ServerOptions options, ILogger log)
{
    readonly Entrants entrants = new(database, content, log);
    readonly Judges judges = new(options.Judges);
    readonly RuleBooks rules = new(store, content, options.Program);
    readonly Lazy<BadWords> words = new(() => BadWords.Read(options.Data ?? DataFolder.Find()));

    const int KeyBytes = 32;

    /// <summary>The first tick waits so long for players who aren't there yet; on another machine they have to find there first.</summary>
    const double Wait = .5, WaitAfterMove = 2;

    static readonly TimeSpan passServes = TimeSpan.FromSeconds(30), pause = TimeSpan.FromSeconds(1);

    /// <summary>A match goes on elsewhere.</summary>
    sealed record Moved(string Match, int Moves);

    /// <summary>Somebody plays in another match now.</summary>
    sealed record Gone(string Match, int Slot);

    public void Open(Desk desk)
    {
        news.Hear<Moved>(moved => relays.Leave(moved.Match, moved.Moves));
        news.Hear<Gone>(gone => relays.Dismiss(gone.Match, gone.Slot));
        news.Missed += () => _ = LeaveLost();
        relays.Ended += ended => _ = Change(ended.Id,
            match => match.Machine == database.Machine ? match with { IsOver = true, IsLost = match.IsLost || ended.IsForgotten } : match);
        silo.TakesOver = id => database.Change(work => TakeOver(work, id));
        desk.Answers<AskSeat, string>((who, _) => database.Read(c => Seats.Running(c, who)));
        desk.Answers<EnterMatch, MatchTicket>(async (who, enter) =>
        {
            while (true)
                try { return await Enter(who, enter); }
                catch (OtherProgram begun)
                {
                    if (!await HandOver(begun.Match)) throw new CloudException(Refused.NotFound, EnterMatch.Outlived);
                }
        });
    }

    async Task<MatchTicket> Enter(string who, EnterMatch enter)
    {
        string key = await rooms.KeyOf(enter.Guest, enter.Room);
        Guid? of = InRoom.IsNamedByKey(enter.Room) ? (await rooms.Find(enter.Guest, enter.Room))?.Id : null;
        bool isThere = await Look("owner = @which and slot = ''", key) is { } known && (of == null || known.Room == of);
        var begun = enter.Watches || !isThere ? null : await database.Change(async work =>
            await Find(work, key, of) is { } row ? await Enter(work, row, who, enter, mayWatch: false) : null);
        if (begun != null) return begun;
        var room = await rooms.Find(enter.Guest, enter.Room)
            ?? throw (await rooms.Admits(enter.Guest) ? new CloudException(Refused.NotFound, "there is no such match")
                : new(Refused.Outdated, "here other rules hold"));
        if (!room.Knows(who)) throw new CloudException(Refused.Forbidden, "this player isn't in the room");
        // its commands give whoever sends them what he likes
        if (room.Mode.Seats == 1) throw new CloudException(Refused.Forbidden, "this is played at home");
        // or they choose whom they win against
        if (room.Mode.Foes != Foes.Guests && !room.IsSearched && !options.HasStandIns)
            throw new CloudException(Refused.Forbidden, "for such a match players are searched");
        // Who only looks on comes back as often as his line breaks.
        if (!isThere) ledger.Wait(Limits.NewMatches, who, rooms.AddressOf(who));
        await content.Value;                            // the first time takes a moment, and the database doesn't wait for it
        var seats = room.Seats();
        var people = await entrants.Expect(seats, room.Has.Get(InRoom.Mode));
        return await database.Change(
            async work => await Enter(work, await Find(work, key, of) ?? await Begin(work, room, seats, people, enter.Language),
                who, enter, mayWatch: enter.Watches || room.Mode.Foes == Foes.Guests))
            ?? throw new CloudException(Refused.Forbidden, "this player has no seat in the match");
    }

    /// <summary>
    /// What is known of a match before anybody holds it: most who ask find none. And another machine that plays it may hang, which is heard here,
    /// while nobody else waits.
    /// </summary>
    async Task<RunningMatch?> Look(string place, string which)
    {
        var row = await database.Read(c => c.QueryFirstOrDefaultAsync<Stored>($"{Stored.Any<RunningMatch>()} and {place}", new { which }));
        var match = row?.Read<RunningMatch>();
        if (match is { IsOver: false }) await silo.IsRunning(match.Machine);
        return match;
    }

    /// <summary>The match of a room. What was played before in others of the same name isn't meant, and gives up its place.</summary>
    /// <param name="of">the room's id; null: no other has had its name</param>
    async Task<Stored?> Find(Work work, string key, Guid? of)
    {
        var row = await store.Lock<RunningMatch>(work, of: key);
        if (row == null || of == null || row.Read<RunningMatch>().Room == of) return row;
        await work.Execute($"update record set slot = id where class = '{RunningMatch.Class}' and id = @Id", new { row.Id });
        return null;
    }

    /// <returns>null: he has no seat there</returns>
    async Task<MatchTicket?> Enter(Work work, Stored row, string who, EnterMatch enter, bool mayWatch)
    {
        var match = row.Read<RunningMatch>();
        if (match.IsOver || match.IsDecided && enter.Has == 0)
            throw new CloudException(Refused.NotFound, match.IsLost ? EnterMatch.Outlived
                : await Seats.HasLeft(work, row.Id, who) == true ? EnterMatch.WentOn : "this match is over");
        if (enter.Guest.Rules.Length > 0 && enter.Guest.Rules != match.Rules) throw new CloudException(Refused.Outdated, "this match is played by other rules");
        int slot = enter.Watches ? -1 : match.SlotOf(who);
        if (slot < 0 && !mayWatch) return null;
        if (slot >= 0) await Sit(work, row.Id, who, enter.Leaves);
        bool isNew = match.Machine.Length == 0;
        if (isNew || !silo.Lists(match.Machine))
        {
            if (!isNew && !await rules.Find(work, match.Rules)) throw new OtherProgram(row.Id);
            match = await Take(work, row, match, isNew);
        }
        if (match.Machine == database.Machine) Host(work, row, match, isMoved: !isNew);
        await store.Replace(work, row, match);
        byte[] pass = new Pass(row.Id, who, slot, (options.Clock.GetUtcNow() + passServes).ToUnixTimeMilliseconds()).Write(match.Key);
        return new(row.Id, match.Machine == database.Machine ? "" : match.Host, match.Port, pass, slot, match.Config);
    }

    /// <summary>From now on it runs here.</summary>
    async Task<RunningMatch> Take(Work work, Stored row, RunningMatch match, bool isNew)
    {
        match = match with { Machine = database.Machine, Host = options.Reached, Port = relays.Port, Moves = isNew ? 0 : match.Moves + 1 };
        if (!isNew) await news.Say(work, new Moved(row.Id, match.Moves));
        return match;
    }

    /// <summary>This server can't go on with a match that has begun with another program.</summary>
    sealed class OtherProgram(string match) : Exception
    {
        public string Match => match;
    }

    /// <summary>
    /// While servers are updated one after the other, some still have the program with which a match has begun. Once there is none, nobody knows
    /// how it would have gone on: it ends, and counts for nobody.
    /// </summary>
    /// <returns>whether it goes on</returns>
    async Task<bool> HandOver(string id)
    {
        if (await silo.HandOver(id)) return true;
        await Change(id, static match => match with { IsLost = true, IsOver = true });
        return false;
    }

    /// <summary>Another server has been asked for a match, and can't go on with it.</summary>
    /// <returns>whether it goes on</returns>
    async Task<bool> TakeOver(Work work, string id)
    {
        if (await store.Lock<RunningMatch>(work, id) is not { } row || row.Read<RunningMatch>() is not { IsOver: false } match) return false;
        if (silo.Lists(match.Machine)) return true;
        if (!await rules.Find(work, match.Rules)) return false;
        await GoOn(work, row, match, isAwaited: true);
        return true;
    }

    /// <summary>What ran here when this server ended goes on, unless it does so elsewhere: its players come back, or it is judged without them.</summary>
    public Task Resume(CancellationToken end) => Task.WhenAll(saved.Find().Select(found => Resume(found.Match, found.Since, end)));

    async Task Resume(string id, TimeSpan since, CancellationToken end)
    {
        while (!end.IsCancellationRequested)
            try
            {
                if (!await saved.Of(id).IsFree())
                {
                    await saved.Of(id).Close();                             // another server on this machine has it
                    return;
                }
                await Look("id = @which", id);
                await database.Change(work => Resume(work, id, since));
                return;
            }
            catch (OtherProgram)
            {
                await HandOver(id);
                saved.Of(id).Delete();
                return;
            }
            catch (Exception fault) when (fault is System.Data.Common.DbException or CloudException)
            {
                await Task.Delay(pause, end).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
            }
            catch (Exception fault)
            {
                log.LogError(fault, "match {Match} doesn't go on", id);
                return;
            }
    }

    async Task<bool> Resume(Work work, string id, TimeSpan since)
    {
        var row = await store.Lock<RunningMatch>(work, id);
        var match = row == null ? null : row.Read<RunningMatch>();
        if (match?.Machine == database.Machine) return true;                // a player was faster
        if (match == null || await Settlements.Find(work, id) != null || silo.Lists(match.Machine))
        {
            saved.Of(id).Delete();
            return false;
        }
        if (!await rules.Find(work, match.Rules)) throw new OtherProgram(id);
        bool isOver = match.IsOver || match.IsDecided || since > RoomStore.Kept;
        await GoOn(work, row!, match with { IsOver = isOver }, isAwaited: !isOver);
        return true;
    }

    async Task GoOn(Work work, Stored row, RunningMatch match, bool isAwaited)
    {
        match = await Take(work, row, match, isNew: false);
        Host(work, row, match, isMoved: true, isAwaited);
        await store.Replace(work, row, match);
    }

    /// <summary>An account plays one match: bots go on with the one before, and there is no way back.</summary>
    /// <param name="leaves">see <see cref="EnterMatch"/></param>
    async Task Sit(Work work, string match, string who, string? leaves)
    {
        if (await Seats.HasLeft(work, match, who) is { } hasLeft)
        {
            if (hasLeft) throw new CloudException(Refused.Forbidden, EnterMatch.WentOn);
            return;
        }
        await Seats.Leave(work, store, who, async before =>
        {
            if (await RowStore.Find<RunningMatch>(work, before) is not { } row || row.Read<RunningMatch>() is not { IsOver: false } left) return false;
            if (left.IsPlayed && leaves != null && leaves != before) throw new CloudException(Refused.Already, before);
            await news.Say(work, new Gone(before, left.SlotOf(who)));
            return left.IsPlayed;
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

    void Host(Work work, Stored row, RunningMatch match, bool isMoved, bool isAwaited = true)
    {
        NetworkMatch here = null!;
        var ticks = saved.Of(row.Id);
        var referee = new Referee(judges, () => rules.Of(match.Rules).NewMatch(match.Config), (frame, winner) => Decide(row, match, here, frame, winner),
            frame => CallOff(row.Id, match, here, frame), fault =>
        {
            log.LogError(fault, "match {Match} can't be judged", row.Id);
            ticks.Delete();
            _ = Change(row.Id, static match => match with { IsLost = true });
        }) { Words = words.Value };
        var (mode, relay) = (RuntimeConfig.FromByteArray(match.Config).MatchModeType, relays.At(match.Port));
        RuntimePlayer[] people = [.. (match.People ?? []).Select(static player => RuntimePlayer.FromByteArray(player))];
        here = new(row.Id, match.Key, match.Seats.Length, (int)((isMoved ? WaitAfterMove : Wait) * RelayPackets.TicksPerSecond), isMoved, relay.Do, log)
        {
            Moves = match.Moves, Referee = referee, Saved = ticks, IsAwaited = isAwaited, People = people,
            Admit = (guest, said) => For(guest,
                () => entrants.Admit(match.Seats[guest.Slot], mode, said, referee.Of(guest.Slot) ?? people.ElementAtOrDefault(guest.Slot))),
            Paid = guest => For(guest, () => MatchMode.Of(mode).Gains.HasFlag(Gains.Stakes) ? settlements.PaidBy(guest.Player, row.Id) : Task.FromResult(0))
        };
        work.AfterCommit(() => relay.Host(here));
    }

    /// <summary>What a player's words cost in a match counts for him, as anywhere else.</summary>
    Task<T> For<T>(Guest guest, Func<Task<T>> look)
    {
        new Asker(ledger, guest.Player, Lines.HouseOf(guest.Peer.Address)).Begin();
        return look();
    }

    void Decide(Stored row, RunningMatch match, NetworkMatch here, Frame frame, int winner)
    {
        options.Judged?.Invoke(row.Owner[(row.Owner.IndexOf('\n') + 1)..], frame.Checksum());
        _ = Change(row.Id, match => match with { IsDecided = true });
        // Who has never come has no part in it.
        var seats = match.Seats.Select(
            (seat, slot) => new Rules.Seat(seat.Player, WasReady: true, here.HasSeen(slot, frame.Tick),
                seat.HasFriends, here.Referee!.Curses[slot], Raised: 0));
        var result = MatchResult.Of(frame, row.Id, winner, [.. seats.Where((_, slot) => here.HasCome(slot))]);
        if (here.IsForsaken) result = result.WithoutIdling();
        _ = Settle(options.Retell?.Invoke(result) ?? result);

        async Task Settle(MatchResult result)
        {
            await settlements.End(result);
            here.Saved!.Delete();
        }
    }

    /// <summary>Whoever said no, wasn't ready or never came keeps nobody waiting for a while. That a server ended in between is nobody's fault.</summary>
    void CallOff(string id, RunningMatch match, NetworkMatch here, Frame frame)
    {
        (string, bool)[] seats = here.IsForsaken ? [] : [.. match.Seats.Select((seat, slot) => (seat.Player, !LobbySystem.HasCalledOff(frame, slot)))
            .OrderBy(static seat => seat.Player, StringComparer.Ordinal)];
        _ = Book();

        async Task Book()
        {
            await Change(id, static match => match with { IsDecided = true }, work => settlements.CallOff(work, seats));
            here.Saved!.Delete();
        }
    }

    /// <param name="also">happens with it, when there was something to change</param>
    async Task Change(string id, Func<RunningMatch, RunningMatch> change, Func<Work, Task>? also = null)
    {
        try
        {
            await database.Insist(async work =>
            {
                if (await store.Lock<RunningMatch>(work, id) is not { } row || row.Read<RunningMatch>() is var match
                    && change(match) is var changed && changed == match) return false;
                await store.Replace(work, row, changed);
                if (also != null) await also(work);
                return true;
            });
        }
        catch (Exception fault) when (fault is System.Data.Common.DbException or CloudException) { log.LogWarning(fault, "match {Match} seems to go on", id); }
    }

    /// <summary>While this machine stood still, others may have taken matches for lost that run here.</summary>
    async Task LeaveLost()
    {
        var here = await relays.Running();
        try
        {
            var all = (await database.Read(c =>
                c.QueryAsync<(string Id, int Moves)>($"""
                    select id, cast(coalesce(data->>'{nameof(RunningMatch.Moves)}', '0') as integer) from record where class = '{RunningMatch.Class}'
                    """))).ToDictionary(m => m.Id, m => m.Moves);
            foreach (string match in here) relays.Leave(match, all.GetValueOrDefault(match, int.MaxValue));
        }
        catch (System.Data.Common.DbException) { }              // it is away again, and so comes back
    }
}
