using System.Text.Json;

namespace Velmora.Client.Core;

/// <summary>
/// The player's choices in matters of taste, in one row. They count at once, and reach the server as soon as there is a connection. Until then this
/// device keeps them, also when the client ends. What another device has chosen meanwhile stays.
/// </summary>
sealed class UnsyncedFields(HeldRow row)
{
    /// <param name="Had">the value before</param>
    /// <param name="IsBlind">that value wasn't known yet</param>
    sealed record UnsyncedField(JsonElement? Had, JsonElement Wanted, bool IsBlind = false);

    /// <summary>By field.</summary>
    readonly DeviceStorage<Dictionary<string, UnsyncedField>> kept = new("unheard-" + row.Class);
    Dictionary<string, UnsyncedField>? repeated;

    /// <summary>Choices that were made while the player was still being signed in.</summary>
    readonly Dictionary<string, UnsyncedField> early = [];

    static bool IsSignedIn => UserManager.Instance.ObjectId.Length > 0;

    Dictionary<string, UnsyncedField> Unheard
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

    /// <param name="fields">as in <see cref="RowChange.Set"/></param>
    public Task Set(Fields fields)
    {
        foreach (var (field, wanted) in fields) Unheard[field] = new(row.Mine?.GetValue(field), wanted, IsBlind: !row.IsKnown);
        row.Renew();
        if (!IsSignedIn) return Task.CompletedTask;
        kept.Save();
        return Tell(fields);
    }

    /// <summary>Sends what the server hasn't received. The row has just come from the server.</summary>
    public Task Sync()
    {
        foreach (var (field, choice) in Unheard)
            if (choice.IsBlind) Unheard[field] = new(row.Mine?.GetValue(field), choice.Wanted);
            else if (!IsSame(row.Mine?.GetValue(field), choice.Had)) Unheard.Remove(field);
        kept.Save();
        return Tell(new(Unheard.Select(static choice => KeyValuePair.Create(choice.Key, choice.Value.Wanted))));
    }

    /// <summary>Writes over a copy of the row what the server hasn't received.</summary>
    public void ApplyTo(Row copy)
    {
        foreach (var (field, choice) in Unheard) copy.SetValue(field, choice.Wanted);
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
        try { await (row.Choose?.Invoke(fields) ?? row.InLine(() => row.Write(fields))); }
        catch (CloudException refusal)
        {
            if (!refusal.IsTransient) Forget();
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
                    else mine[field] = choice with { Had = told };          // the player has chosen again meanwhile
            row.Renew();
            kept.Save();
        }
    }

    async Task Repeat(Dictionary<string, UnsyncedField> mine)
    {
        await Retry.RunUntilSuccess(async () =>
        {
            await row.Ask();                                            // another device may have chosen something else meanwhile
            if (mine == Unheard) await Sync();
            return mine.Count == 0;
        }, () => mine == Unheard && mine.Count > 0);
        if (repeated == mine) repeated = null;
    }

    static bool IsSame(JsonElement? one, JsonElement? other) => one is { } a && other is { } b ? JsonElement.DeepEquals(a, b) : one is null && other is null;
}
