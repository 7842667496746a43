namespace Velmora.Client.Core;

/// <summary>
/// Other players' rows of one kind, such as their accounts. Each player has at most one such row. A screen with a list
/// of players can call <see cref="Find"/> for each of them: all calls at the same moment are sent as one request.
/// </summary>
sealed class OtherPlayersRows(string className)
{
    sealed class Batch
    {
        public readonly HashSet<string> Players = [];
        public Task<Dictionary<string, Row>> Rows = null!;
    }

    /// <summary>The players of the next request; null if no request is planned.</summary>
    Batch? nextBatch;

    /// <summary>Returns the player's row, or null if they have none.</summary>
    public async Task<Row?> Find(string player)
    {
        if (nextBatch is not { } batch)
        {
            batch = new();
            nextBatch = batch;
            batch.Rows = Request(batch);
        }
        batch.Players.Add(player);
        return (await batch.Rows).GetValueOrDefault(player);
    }

    /// <summary>Returns the rows of those players who have one.</summary>
    public async Task<List<Row>> FindAll(IEnumerable<string> players)
    {
        var rows = await Task.WhenAll(players.Distinct().Select(Find));
        return [.. rows.OfType<Row>()];
    }

    /// <summary>Makes later calls of <see cref="Find"/> send a new request.</summary>
    public void Clear() => nextBatch = null;

    async Task<Dictionary<string, Row>> Request(Batch batch)
    {
        await Task.Yield();                         // lets other calls at this moment join the batch
        if (nextBatch == batch) nextBatch = null;
        var responses = await Task.WhenAll(batch.Players.Chunk(GetPlayersRows.MaxPlayers)
            .Select(players => Cloud.Connection.Request(new GetPlayersRows(className, players))));
        return responses.SelectMany(rows => rows).Select(data => new Row(data))
            .DistinctBy(static row => row.Owner).ToDictionary(static row => row.Owner);
    }
}
