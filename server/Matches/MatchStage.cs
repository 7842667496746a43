using System.Data.Common;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Server;

/// <summary>The matches on this server. Lets players in, determines the results and records them.</summary>
sealed class MatchStage(Database database, RowStore store, Relays relays, SavedMatches saved, RuleBooks rules, Entrants entrants, Settlements settlements,
    Ledger ledger, ServerOptions options, ILogger log)
{
    readonly Judges judges = new(options.Judges);
    readonly Lazy<BadWords> words = new(() => BadWords.Read(options.Data ?? DataFolder.Find()));

    /// <summary>Seconds that the first tick waits for missing players. After a move to another server they first have to find it.</summary>
    const double Wait = .5, WaitAfterMove = 2;

    public void Host(Work work, Stored row, RunningMatch match, bool isMoved, bool isAwaited = true)
    {
        NetworkMatch here = null!;
        var ticks = saved.Of(row.Id);
        var referee = new Referee(judges, () => rules.Of(match.Rules).NewMatch(match.Config), (frame, winner) => Decide(row, match, here, frame, winner),
            frame => CallOff(row.Id, match, here, frame), fault =>
        {
            log.LogError(fault, "Match {Match} can't be simulated, so it has no result", row.Id);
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

    /// <summary>Counts the database work for what a player sends to a match, as for any request.</summary>
    Task<T> For<T>(Guest guest, Func<Task<T>> look)
    {
        new Asker(ledger, guest.Player, Lines.HouseOf(guest.Peer.Address)).Begin();
        return look();
    }

    void Decide(Stored row, RunningMatch match, NetworkMatch here, Frame frame, int winner)
    {
        options.Judged?.Invoke(row.Owner[(row.Owner.IndexOf('\n') + 1)..], frame.Checksum());
        _ = Change(row.Id, match => match with { IsDecided = true });
        // Players who have never come aren't part of the result.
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

    /// <summary>
    /// Suspends players who refused the match, weren't ready or never came, so that they keep nobody waiting for a while. If a server failed in
    /// between, nobody is to blame.
    /// </summary>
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

    /// <param name="also">Runs in the same transaction, if there was something to change.</param>
    public async Task Change(string id, Func<RunningMatch, RunningMatch> change, Func<Work, Task>? also = null)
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
        catch (Exception fault) when (fault is DbException or CloudException)
        {
            log.LogWarning(fault, "The state of match {Match} can't be stored, so it may seem to be running", id);
        }
    }
}
