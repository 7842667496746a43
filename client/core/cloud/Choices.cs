using System.Text.Json;

namespace Velmora.Client.Core;

/// <summary>
/// Matters of taste in a row of the player's. They count at once, and the server hears of them as soon as the line is back. Until
/// then this device keeps them, also when the game ends. What another device has chosen meanwhile stays.
/// </summary>
sealed class Choices(HeldRows rows)
{
    /// <param name="Had">what stood there</param>
    /// <param name="IsBlind">nobody knew yet what that was</param>
    sealed record Choice(JsonElement? Had, JsonElement Wanted, bool IsBlind = false);

    /// <summary>By field.</summary>
    readonly Kept<Dictionary<string, Choice>> kept = new("unheard-" + rows.Class);
    Dictionary<string, Choice>? repeated;

    /// <summary>What somebody chooses while he is still being signed in.</summary>
    readonly Dictionary<string, Choice> early = [];

    static bool IsSignedIn => UserManager.Instance.ObjectId.Length > 0;

    Dictionary<string, Choice> Unheard
    {
        get
        {
            if (!IsSignedIn) return early;
            foreach (var (name, choice) in early) kept.Value[name] = choice;
            early.Clear();
            return kept.Value;
        }
    }

    public bool AreWaiting => Unheard.Count > 0;

    /// <param name="fields">as in <see cref="Change.Set"/></param>
    public Task Make(Fields fields)
    {
        foreach (var (field, wanted) in fields) Unheard[field] = new(rows.Mine?.Find(field), wanted, IsBlind: !rows.IsKnown);
        rows.Renew();
        if (!IsSignedIn) return Task.CompletedTask;
        kept.Save();
        return Tell(fields);
    }

    /// <summary>Tells what the server hasn't heard.</summary>
    /// <param name="now">the row as it has just given it</param>
    public Task CatchUp(Row? now)
    {
        foreach (var (field, choice) in Unheard)
            if (choice.IsBlind) Unheard[field] = new(now?.Find(field), choice.Wanted);
            else if (!IsSame(now?.Find(field), choice.Had)) Unheard.Remove(field);
        kept.Save();
        return Tell(new(Unheard.Select(static choice => KeyValuePair.Create(choice.Key, choice.Value.Wanted))));
    }

    /// <summary>Writes over a row what the server hasn't heard.</summary>
    public void Lay(Row row)
    {
        foreach (var (field, choice) in Unheard) row.Lay(field, choice.Wanted);
    }

    public void Clear()
    {
        kept.Clear();
        early.Clear();
    }

    async Task Tell(Fields fields)
    {
        if (fields.Count == 0) return;
        var mine = Unheard;
        try { await (rows.Choose?.Invoke(fields) ?? rows.InLine(() => rows.Write(fields))); }
        catch (CloudException refusal)
        {
            if (!refusal.MayPass) Forget();
            else if (mine == Unheard && mine != repeated) _ = Repeat(repeated = mine);
            throw;
        }
        Forget();

        void Forget()
        {
            if (mine != Unheard) return;
            foreach (var (field, told) in fields)
                if (mine.TryGetValue(field, out var choice))
                    if (IsSame(choice.Wanted, told)) mine.Remove(field);
                    else mine[field] = choice with { Had = told };          // he has changed his mind meanwhile
            rows.Renew();
            kept.Save();
        }
    }

    async Task Repeat(Dictionary<string, Choice> mine)
    {
        await Retry.Later(async () =>
        {
            if (await rows.Read(isFresh: true) is var now && mine == Unheard) await CatchUp(now);
            return mine.Count == 0;
        }, () => mine == Unheard && mine.Count > 0);
        if (repeated == mine) repeated = null;
    }

    static bool IsSame(JsonElement? one, JsonElement? other) => one is { } a && other is { } b ? JsonElement.DeepEquals(a, b) : one is null && other is null;
}
