namespace Velmora.Client.Core;

/// <summary>
/// Rewards and losses from matches. The server decides on them. Until it responds, the client shows a prediction.
/// </summary>
public partial class TapDataStorage
{
    const int ResultAttempts = 30;

    static readonly TimeSpan resultRetryDelay = TimeSpan.FromSeconds(2);

    Task pendingResults = Task.CompletedTask;

    /// <summary>Predicts the result of a match from what this device knows.</summary>
    public MatchOutcome PredictRewards(MatchResult result) =>
        Settlement.Apply(Copy(Settlement.Classes), result, Player.ObjectId);

    /// <summary>Seconds for which the player can't search for a match after declining this one.</summary>
    public int DeclineSuspensionSeconds => Suspension.Suspend(Copy([Suspension.Class]));

    /// <summary>
    /// Suspends a player who hasn't confirmed a match. The server does the same, but its response arrives later.
    /// </summary>
    public void PredictSuspension()
    {
        var context = Copy([Suspension.Class]);
        Suspension.Suspend(context);
        GetCache<Suspension>().Replace(context[Suspension.Class]);
    }

    ActionContext Copy(string[] classes) =>
        new(DateTimeUtil.GetWorldTime(), new Random(0), classes.Append(Account.Class).SelectMany(Copy));

    /// <summary>
    /// Returns a copy of the player's row of this class. If all players share the rows of this class, returns those.
    /// </summary>
    Row[] Copy(string name)
    {
        var sharedRows = GetGlobalRows(name).ToArray();
        return sharedRows.Length > 0 ? sharedRows : [GetOwn(name)?.Copy() ?? Row.Empty(name)];
    }

    /// <summary>Adds tickets to the pot of a ladder match.</summary>
    public async Task<Outcome> Raise(string match, int amount) =>
        (await Execute(new Raise(match, amount), Account.Class)).Outcome;

    /// <summary>Requests the result of a match until the server has decided on it.</summary>
    /// <returns>what the player has received, and which rows have changed; null if there was no response</returns>
    public Task<ActionResult<MatchOutcome>?> EndMatch(string match)
    {
        var result = RequestOutcome(match);
        pendingResults = Task.WhenAll(pendingResults, result);
        return result;
    }

    async Task<ActionResult<MatchOutcome>?> RequestOutcome(string match)
    {
        string accountId = Player.ObjectId;
        try
        {
            var response = await Retry.Run(() => Cloud.Connection.Request(new GetMatchOutcome(match)), ResultAttempts,
                resultRetryDelay,
                exception => exception is CloudException { IsTransient: true } && accountId == Player.ObjectId);
            if (accountId != Player.ObjectId) return null;
            ApplyVersions(response.Rows);
            return response;
        }
        catch (CloudException exception)
        {
            Cloud.Log(exception);
            // If the server has refused, this match pays nothing.
            return exception.IsTransient ? null : new(new(), []);
        }
    }
}
