using System.Text.Json;

namespace Velmora.Client.Core;

/// <summary>
/// Settings in one of the player's rows that the server hasn't received yet. They apply at once, and this device stores
/// them until they have been sent. If another device changes a field first, the other device's value wins.
/// </summary>
sealed class UnsyncedFields(RowCache row)
{
    /// <param name="Had">the server's value when the player changed the field</param>
    /// <param name="Wanted">the player's value</param>
    /// <param name="IsBlind">whether the server's value wasn't known at that time</param>
    internal sealed record UnsyncedField(JsonElement? Had, JsonElement Wanted, bool IsBlind = false);

    /// <summary>The fields that are stored on this device, by name.</summary>
    readonly DeviceStorage<Dictionary<string, UnsyncedField>> storage = new("unheard-" + row.Class);

    /// <summary>The fields that <see cref="RetryUntilSent"/> is sending; null if it isn't running.</summary>
    Dictionary<string, UnsyncedField>? retriedFields;

    /// <summary>Settings that the player has changed before the sign-in was complete.</summary>
    readonly Dictionary<string, UnsyncedField> fieldsBeforeSignIn = [];

    static bool IsSignedIn => UserManager.Instance.ObjectId.Length > 0;

    /// <summary>
    /// The unsynced fields of the signed-in player, by name. For another player, this returns another object.
    /// </summary>
    Dictionary<string, UnsyncedField> Unsynced
    {
        get
        {
            if (!IsSignedIn) return fieldsBeforeSignIn;
            foreach (var (name, choice) in fieldsBeforeSignIn) storage.Value[name] = choice;
            fieldsBeforeSignIn.Clear();
            return storage.Value;
        }
    }

    public bool HasFields => Unsynced.Count > 0;

    /// <param name="fields">new values by name; "map/entry" changes one entry of a map</param>
    public Task Set(Fields fields)
    {
        foreach (var (field, wanted) in fields)
            Unsynced[field] = new(row.Latest?.GetValue(field), wanted, IsBlind: !row.IsKnown);
        row.Renew();
        if (!IsSignedIn) return Task.CompletedTask;
        storage.Save();
        return Send(fields);
    }

    /// <summary>Sends the fields that the server hasn't received. Call this when the row has been loaded.</summary>
    public Task Sync()
    {
        foreach (var (field, choice) in Unsynced)
            if (choice.IsBlind) Unsynced[field] = new(row.Latest?.GetValue(field), choice.Wanted);
            else if (!IsSame(row.Latest?.GetValue(field), choice.Had)) Unsynced.Remove(field);
        storage.Save();
        return Send(new(Unsynced.Select(static choice => KeyValuePair.Create(choice.Key, choice.Value.Wanted))));
    }

    /// <summary>Applies the unsynced fields to a copy of the row.</summary>
    public void ApplyTo(Row copy)
    {
        foreach (var (field, choice) in Unsynced) copy.SetValue(field, choice.Wanted);
    }

    public void Clear()
    {
        storage.DropCache();
        fieldsBeforeSignIn.Clear();
    }

    async Task Send(Fields fields)
    {
        if (fields.Count == 0) return;
        // Another player may sign in during the request, so remember whose fields are sent.
        var accountFields = Unsynced;
        try { await (row.SendSettings?.Invoke(fields) ?? row.RunInOrder(() => row.Write(fields))); }
        catch (CloudException exception)
        {
            if (!exception.IsTransient) Forget();
            else if (accountFields == Unsynced && accountFields != retriedFields)
            {
                retriedFields = accountFields;
                _ = RetryUntilSent(accountFields);
            }
            throw;
        }
        Forget();

        void Forget()
        {
            if (accountFields != Unsynced) return;
            foreach (var (field, sent) in fields)
            {
                if (!accountFields.TryGetValue(field, out var choice)) continue;
                // If the values differ, the player has changed the setting again since it was sent.
                if (IsSame(choice.Wanted, sent)) accountFields.Remove(field);
                else accountFields[field] = choice with { Had = sent };
            }
            row.Renew();
            storage.Save();
        }
    }

    async Task RetryUntilSent(Dictionary<string, UnsyncedField> accountFields)
    {
        await Retry.RunUntilSuccess(async () =>
        {
            // Another device may have changed the same field.
            await row.Request();
            if (accountFields == Unsynced) await Sync();
            return accountFields.Count == 0;
        }, () => accountFields == Unsynced && accountFields.Count > 0);
        if (retriedFields == accountFields) retriedFields = null;
    }

    static bool IsSame(JsonElement? first, JsonElement? second) =>
        first is { } a && second is { } b ? JsonElement.DeepEquals(a, b) : first is null && second is null;
}
