namespace Velmora.Client.Core;

/// <summary>Rewards and losses from matches. The server decides on them; until it answers, the client shows its own prediction.</summary>
public partial class TapDataStorage
{
    const int MaxAttempts = 30, MaxAttemptsAfterLeaving = 200;

    static readonly TimeSpan pause = TimeSpan.FromSeconds(2), pauseAfterLeaving = TimeSpan.FromSeconds(15);

    Task pendingResults = Task.CompletedTask;

    /// <summary>Predicts the result of a match from what this device knows.</summary>
    public MatchGains Foresee(MatchResult result) => Settlement.Book(Copy(Settlement.Classes), result, Player.ObjectId);

    /// <summary>Seconds for which the player can't search for a match after declining this one.</summary>
    public int PriceOfNotComing => Suspension.Begin(Copy([Suspension.Class]));

    /// <summary>Shows the suspension of a player who wasn't ready for a match. The server applies it itself, a moment later.</summary>
    public void ForeseeSuspension()
    {
        var books = Copy([Suspension.Class]);
        Suspension.Begin(books);
        Of<Suspension>().Hold(Player.ObjectId, books[Suspension.Class]);
    }

    Books Copy(string[] classes) => new(DateTimeUtil.GetWorldTime(), new Random(0), classes.Append(Account.Class).SelectMany(Copy));

    /// <summary>Rows that are shared by all players, such as the ranks, have no copy in the player's own rows.</summary>
    Row[] Copy(string name) => Everybodys(name).ToArray() is { Length: > 0 } shared ? shared : [Own(name)?.Copy() ?? Row.Empty(name)];

    /// <summary>Adds tickets to the pot of a ladder match.</summary>
    public async Task<Outcome> Raise(string match, int amount) => (await Do(new Raise(match, amount), Account.Class)).Outcome;

    /// <summary>Requests the result of a match until the server has decided on it.</summary>
    /// <returns>what the player has received and which rows have changed; null if there was no answer</returns>
    public Task<Done<MatchGains>?> EndMatch(string match)
    {
        var result = Ask(match, MaxAttempts, pause);
        pendingResults = Task.WhenAll(pendingResults, result);
        return result;
    }

    /// <summary>Requests the result of a match that goes on after the player has left it, because it affects the player's rank, too.</summary>
    public Task LeaveMatch(string match) => Ask(match, MaxAttemptsAfterLeaving, pauseAfterLeaving);

    async Task<Done<MatchGains>?> Ask(string match, int attempts, TimeSpan pause)
    {
        string accountId = Player.ObjectId;
        try
        {
            var done = await Retry.Run(() => Cloud.Connection.Ask(new EndMatch(match)), attempts, pause,
                refusal => refusal is CloudException { MayPass: true } && accountId == Player.ObjectId);
            if (accountId != Player.ObjectId) return null;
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
