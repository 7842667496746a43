namespace Velmora.Client.Core;

/// <summary>
/// Other players' rows of one class, each has one. A list asks for its players one by one; whoever is asked for in the same
/// moment goes to the server in one question.
/// </summary>
sealed class PlayersRows(string className)
{
    const int Most = 50;

    HashSet<string> players = [];
    Task<Dictionary<string, Row>>? answer;

    /// <summary>Null: he has none.</summary>
    public async Task<Row?> Find(string player)
    {
        players.Add(player);
        return (await (answer ??= Ask())).GetValueOrDefault(player);
    }

    async Task<Dictionary<string, Row>> Ask()
    {
        await Task.Yield();
        (var asked, players, answer) = (players, [], null);
        var found = await Task.WhenAll(asked.Chunk(Most).Select(some => Cloud.Connection.Ask(new FindRows(new Search(className).OneOf("userId", some)))));
        return found.SelectMany(rows => rows).Select(data => new Row(data)).DistinctBy(row => row.Text("userId")).ToDictionary(row => row.Text("userId"));
    }
}
