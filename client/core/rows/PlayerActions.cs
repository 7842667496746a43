namespace Velmora.Client.Core;

/// <summary>
/// Sends actions that change what the player owns. The response contains the changed rows, so the values in <see
/// cref="UserManager"/> change, too.
/// </summary>
public partial class TapDataStorage
{
    /// <summary>
    /// Sends an action and waits for the response.
    /// <code>
    /// var (outcome, gift) = await TapDataStorage.Instance.Execute(new ClaimSignInReward(3));
    /// if (outcome == Outcome.Done) Show(RewardInfo.Of(gift!));
    /// </code>
    /// </summary>
    /// <returns>the outcome; if it is <see cref="Outcome.Done"/>, also what the player has received</returns>
    public Task<(Outcome Outcome, T? Result)> Execute<T>(PlayerAction<T> action) => Execute(action, action.Classes);

    /// <param name="classes">classes of the player's rows that may change in addition to the account</param>
    public async Task<(Outcome Outcome, T? Result)> Execute<T>(IChange<ActionResult<T>> action, params string[] classes)
    {
        if (!IsSignedIn) return (Outcome.Failed, default);
        classes = [Account.Class, .. classes];
        try
        {
            var response = await RunInOrder(classes, () => Cloud.Connection.Request(action),
                static response => response.Rows);
            return (Outcome.Done, response.Result);
        }
        catch (CloudException exception)
        {
            Engine.Log.Warning($"{action} was refused: {exception.Message}");
            // The player may have done this on another device, or the price may have changed, so reload the rows.
            if (exception.Code != CloudError.NoResponse)
            {
                var affectedCaches = rowCaches.Where(row => row.Class == Prices.Class || classes.Contains(row.Class));
                await Cloud.TryRequest(() =>
                    Task.WhenAll(affectedCaches.Select(static row => row.RunInOrder(row.Request))));
            }
            return (GetOutcome(exception), default);
        }
        // The connection has been closed because the client exits.
        catch (OperationCanceledException) { return (Outcome.Failed, default); }
    }

    /// <summary>
    /// Calculates the result that an action would have now, without sending it, so that buttons can show prices. Random
    /// results differ from those of the real action.
    /// </summary>
    public (Outcome Outcome, T? Result) Preview<T>(PlayerAction<T> action)
    {
        var rows = new List<Row>();
        foreach (string name in (string[])[Account.Class, Prices.Class, .. action.Classes])
        {
            var cache = rowCaches.First(row => row.Class == name);
            if (cache.Latest == null && (cache.IsGlobal || !cache.IsKnown || name == Account.Class))
                return (Outcome.Failed, default);
            rows.Add(cache.Latest?.Copy() ?? Row.Empty(name));
        }
        try { return (Outcome.Done, action.Apply(new(DateTimeUtil.GetWorldTime(), new Random(0), rows))); }
        catch (CloudException exception) { return (GetOutcome(exception), default); }
    }

    static Outcome GetOutcome(CloudException exception) => exception.Code switch
    {
        CloudError.NoResponse => Outcome.Failed,
        CloudError.Outdated => Outcome.Outdated,
        CloudError.InsufficientBalance => Outcome.InsufficientBalance,
        CloudError.AlreadyDone => Outcome.AlreadyDone,
        CloudError.Changed => Outcome.Changed,
        _ => Outcome.Refused
    };

    /// <summary>
    /// Runs a request while no other request changes these classes, and stores the rows from its response.
    /// </summary>
    async Task<T> RunInOrder<T>(string[] classes, Func<Task<T>> save, Func<T, RowData?[]?> getRows)
    {
        string player = Player.ObjectId;
        var request = save;
        // Each row waits inside the next one, always in the same order, so that two requests can't block each other.
        foreach (var row in rowCaches.Where(row => !row.IsGlobal && classes.Contains(row.Class)))
        {
            var innerRequest = request;
            request = () => row.RunInOrder(innerRequest);
        }
        var response = await request();
        if (player == Player.ObjectId) ApplyVersions(getRows(response) ?? []);
        return response;
    }
}
