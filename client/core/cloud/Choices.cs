using System.Text.Json;
using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>
/// Matters of taste in a row of the player's. They count at once, and the server hears of them as soon as the line is back. Until
/// then this device keeps them, also when the game ends. What another device has chosen meanwhile stays.
/// </summary>
sealed class Choices(HeldRows rows)
{
    /// <param name="Had">what stood there</param>
    sealed record Choice(JsonElement? Had, JsonElement Wanted);

    static readonly TimeSpan pause = TimeSpan.FromSeconds(1);
    static readonly Own<Preferences?> device = new();

    /// <summary>By field. Null: nobody has looked yet what this device has kept.</summary>
    Dictionary<string, Choice>? unheard;
    Dictionary<string, Choice>? repeated;
    string key = "";

    public static void Begin(Preferences preferences) => device.Value = preferences;

    /// <summary>Those of who is signed in now.</summary>
    Dictionary<string, Choice> Unheard
    {
        get
        {
            string own = $"unheard-{rows.Class}-{UserManager.Instance.ObjectId}";
            if (unheard == null || key != own) (key, unheard) = (own, JsonSerializer.Deserialize<Dictionary<string, Choice>>(device.Value?.GetText(own, "{}") ?? "{}")!);
            return unheard;
        }
    }

    /// <param name="fields">as in <see cref="Change.Set"/></param>
    public Task Make(Fields fields)
    {
        foreach (var (field, wanted) in fields) Unheard[field] = new(rows.Mine?.Find(field), wanted);
        Keep();
        return Tell(fields);
    }

    /// <summary>Tells what the server hasn't heard.</summary>
    /// <param name="now">the row as it has just given it</param>
    public Task CatchUp(Row? now)
    {
        foreach (var (field, choice) in Unheard)
            if (!IsSame(now?.Find(field), choice.Had)) Unheard.Remove(field);
        Keep();
        return Tell(new(Unheard.Select(static choice => KeyValuePair.Create(choice.Key, choice.Value.Wanted))));
    }

    public void Clear() => unheard = null;

    async Task Tell(Fields fields)
    {
        if (fields.Count == 0) return;
        var mine = Unheard;
        try { await (rows.Choose?.Invoke(fields) ?? rows.InLine(() => rows.Write(fields))); }
        catch (CloudException refusal)
        {
            if (refusal.Code is not (Refused.NoAnswer or Refused.NotSignedIn or Refused.TooOften or Refused.Later)) Forget();
            else if (mine == unheard && mine != repeated) _ = Repeat(repeated = mine);
            throw;
        }
        Forget();

        void Forget()
        {
            if (mine != unheard) return;
            foreach (var (field, told) in fields)
                if (mine.TryGetValue(field, out var choice))
                    if (IsSame(choice.Wanted, told)) mine.Remove(field);
                    else mine[field] = choice with { Had = told };          // he has changed his mind meanwhile
            Keep();
        }
    }

    async Task Repeat(Dictionary<string, Choice> mine)
    {
        while (mine == unheard && mine.Count > 0)
            try
            {
                await Task.Delay(pause);
                if (await rows.Read(isFresh: true) is var now && mine == unheard) await CatchUp(now);
            }
            catch (CloudException) { }
        if (repeated == mine) repeated = null;
    }

    void Keep()
    {
        if (device.Value is not { } kept) return;
        if (Unheard.Count == 0) kept.Delete(key);
        else kept.SetText(key, JsonSerializer.Serialize(unheard));
        kept.Save();                                                        // the game may end in a second
    }

    static bool IsSame(JsonElement? one, JsonElement? other) => one is { } a && other is { } b ? JsonElement.DeepEquals(a, b) : one is null && other is null;
}
