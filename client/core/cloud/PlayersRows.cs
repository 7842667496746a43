namespace Velmora.Client.Core;

/// <summary>
/// Other players' rows of one class, each has one. A list asks for its players one by one; whoever is asked for in the same
/// moment goes to the server in one question.
/// </summary>
sealed class PlayersRows(string className)
{
    const int Most = 50;

    sealed class Question
    {
        public readonly HashSet<string> Players = [];
        public Task<Dictionary<string, Row>> Answer = null!;
    }

    /// <summary>Hasn't set out yet.</summary>
    Question? next;

    /// <summary>Null: he has none.</summary>
    public async Task<Row?> Find(string player)
    {
        if (next is not { } question)
        {
            next = question = new();
            question.Answer = Ask(question);
        }
        question.Players.Add(player);
        return (await question.Answer).GetValueOrDefault(player);
    }

    /// <summary>Who asks from now on gets an answer of his own.</summary>
    public void Clear() => next = null;

    async Task<Dictionary<string, Row>> Ask(Question question)
    {
        await Task.Yield();
        if (next == question) next = null;
        var found = await Task.WhenAll(
            question.Players.Chunk(Most).Select(some => Cloud.Connection.Ask(new FindRows(new Search(className).OneOf("userId", some)))));
        return found.SelectMany(rows => rows).Select(data => new Row(data)).DistinctBy(static row => row.Owner).ToDictionary(static row => row.Owner);
    }
}
