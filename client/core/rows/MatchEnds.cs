namespace Velmora.Client.Core;

/// <summary>What matches bring: the server books them, and the device shows at once what it will say.</summary>
public partial class TapDataStorage
{
    const int MostQuestions = 30, MostAfterLeaving = 200;

    static readonly TimeSpan pause = TimeSpan.FromSeconds(2), pauseAfterLeaving = TimeSpan.FromSeconds(15);

    Task earning = Task.CompletedTask;

    /// <summary>What a match will have brought, reckoned from what this device knows.</summary>
    public MatchGains Foresee(MatchResult result) => Settlement.Book(Copy(Settlement.Classes), result, Player.ObjectId);

    /// <summary>Seconds for which he may not search if he lets the others wait now.</summary>
    public int PriceOfNotComing => Suspension.Begin(Copy([Suspension.Class]));

    /// <summary>He wasn't ready for a match. The server sees that by itself, a moment later.</summary>
    public void ForeseeSuspension()
    {
        var books = Copy([Suspension.Class]);
        Suspension.Begin(books);
        Of<Suspension>().Hold(Player.ObjectId, books[Suspension.Class]);
    }

    Books Copy(string[] classes) => new(DateTimeUtil.GetWorldTime(), new Random(0), classes.Append(Account.Class).SelectMany(Copy));

    /// <summary>What belongs to everybody, as the ranks, no player has a row of his own of.</summary>
    Row[] Copy(string name) => Everybodys(name).ToArray() is { Length: > 0 } shared ? shared : [Own(name)?.Copy() ?? Row.Empty(name)];

    /// <summary>Pays into the pot of a ladder match.</summary>
    public async Task<Outcome> Raise(string match, int amount) => (await Do(new Raise(match, amount), Account.Class)).Outcome;

    /// <summary>Asks until the server has judged the match, and knows then what it has brought.</summary>
    /// <returns>what he has got, and what has changed of his. Null: there was no answer</returns>
    public Task<Done<MatchGains>?> EndMatch(string match)
    {
        var told = Ask(match, MostQuestions, pause);
        earning = Task.WhenAll(earning, told);
        return told;
    }

    /// <summary>He has left a match that goes on: what becomes of it moves his rank, too.</summary>
    public Task LeaveMatch(string match) => Ask(match, MostAfterLeaving, pauseAfterLeaving);

    async Task<Done<MatchGains>?> Ask(string match, int attempts, TimeSpan pause)
    {
        string who = Player.ObjectId;
        try
        {
            var done = await Retry.Run(() => Cloud.Connection.Ask(new EndMatch(match)), attempts, pause,
                refusal => refusal is CloudException { MayPass: true } && who == Player.ObjectId);
            if (who != Player.ObjectId) return null;
            foreach (var row in done.Rows) all.FirstOrDefault(rows => rows.Class == row.Class)?.Take(new(row));
            return done;
        }
        catch (CloudException refusal)
        {
            Cloud.Log(refusal);
            return refusal.MayPass ? null : new(new(), []);
        }
    }
}
