namespace Velmora.Client.Core;

/// <summary>
/// Other players' rows of a class with one row per player. Lists ask for their players one by one;
/// all that are asked for at the same moment share a request.
/// </summary>
sealed class PlayersRows(string className)
{
    const int MaxPerRequest = 50;

    sealed class Batch
    {
        public readonly HashSet<string> Players = [];
        public Task<Dictionary<string, Row>> Rows = null!;
    }

    /// <summary>The batch that hasn't been sent yet; null if there is none.</summary>
    Batch? next;

    /// <summary>Returns the player's row, or null if they have none.</summary>
    public async Task<Row?> Find(string player)
    {
        if (next is not { } batch)
        {
            batch = new();
            next = batch;
            batch.Rows = Request(batch);
        }
        batch.Players.Add(player);
        return (await batch.Rows).GetValueOrDefault(player);
    }

    /// <summary>Makes later calls of <see cref="Find"/> send a new request.</summary>
    public void Clear() => next = null;

    async Task<Dictionary<string, Row>> Request(Batch batch)
    {
        await Task.Yield();
        if (next == batch) next = null;
        var responses = await Task.WhenAll(batch.Players.Chunk(MaxPerRequest).Select(players =>
            Cloud.Connection.Request(new FindRows(new RowQuery(className).OneOf("userId", players)))));
        return responses.SelectMany(rows => rows).Select(data => new Row(data))
            .DistinctBy(static row => row.Owner).ToDictionary(static row => row.Owner);
    }
}
