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
    Dictionary<string, UnsyncedField> FieldsOfPlayer
    {
        get
        {
            if (!IsSignedIn) return fieldsBeforeSignIn;
            foreach (var (name, choice) in fieldsBeforeSignIn) storage.Value[name] = choice;
            fieldsBeforeSignIn.Clear();
            return storage.Value;
        }
    }

    public bool HasFields => FieldsOfPlayer.Count > 0;

    /// <param name="fields">new values by name; "map/entry" changes one entry of a map</param>
    public Task Set(Fields fields)
    {
        foreach (var (field, value) in fields)
            FieldsOfPlayer[field] = new(row.Latest?.GetValue(field), value, IsBlind: !row.IsKnown);
        row.InvalidateData();
        if (!IsSignedIn) return Task.CompletedTask;
        storage.Save();
        return Send(fields);
    }

    /// <summary>Sends the fields that the server hasn't received. Call this when the row has been loaded.</summary>
    public Task Sync()
    {
        foreach (var (field, choice) in FieldsOfPlayer)
            if (choice.IsBlind) FieldsOfPlayer[field] = new(row.Latest?.GetValue(field), choice.Wanted);
            else if (!IsSame(row.Latest?.GetValue(field), choice.Had)) FieldsOfPlayer.Remove(field);
        storage.Save();
        return Send(new(FieldsOfPlayer.Select(static choice => KeyValuePair.Create(choice.Key, choice.Value.Wanted))));
    }

    /// <summary>Applies the unsynced fields to a copy of the row.</summary>
    public void ApplyTo(Row copy)
    {
        foreach (var (field, choice) in FieldsOfPlayer) copy.SetValue(field, choice.Wanted);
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
        var fieldsAtStart = FieldsOfPlayer;
        try { await (row.SendSettings?.Invoke(fields) ?? row.RunInOrder(() => row.Write(fields))); }
        catch (CloudException exception)
        {
            if (!exception.IsTransient) Forget();
            else if (fieldsAtStart == FieldsOfPlayer && fieldsAtStart != retriedFields)
            {
                retriedFields = fieldsAtStart;
                _ = RetryUntilSent(fieldsAtStart);
            }
            throw;
        }
        Forget();

        void Forget()
        {
            if (fieldsAtStart != FieldsOfPlayer) return;
            foreach (var (field, sentValue) in fields)
            {
                if (!fieldsAtStart.TryGetValue(field, out var choice)) continue;
                // If the values differ, the player has changed the setting again since it was sent.
                if (IsSame(choice.Wanted, sentValue)) fieldsAtStart.Remove(field);
                else fieldsAtStart[field] = choice with { Had = sentValue };
            }
            row.InvalidateData();
            storage.Save();
        }
    }

    async Task RetryUntilSent(Dictionary<string, UnsyncedField> fieldsAtStart)
    {
        await Retry.RunUntilSuccess(async () =>
        {
            // Another device may have changed the same field.
            await row.Request();
            if (fieldsAtStart == FieldsOfPlayer) await Sync();
            return fieldsAtStart.Count == 0;
        }, () => fieldsAtStart == FieldsOfPlayer && fieldsAtStart.Count > 0);
        if (retriedFields == fieldsAtStart) retriedFields = null;
    }

    static bool IsSame(JsonElement? first, JsonElement? second) =>
        first is { } a && second is { } b ? JsonElement.DeepEquals(a, b) : first is null && second is null;
}
