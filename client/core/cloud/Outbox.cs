using System.Text.Json;

namespace Velmora.Client.Core;

/// <summary>
/// What a player has pressed and needn't wait for. It lies on this device until the server has it, whatever ends before: the line,
/// the scene or the game; and it arrives once.
/// <code>
/// Outbox.Instance.Post(new Accuse(match, player, reasons, words), "举报没有送达");
/// </code>
/// </summary>
public sealed class Outbox
{
    static readonly TimeSpan pause = TimeSpan.FromSeconds(1);
    static readonly Own<Outbox> own = new(static () => new());

    readonly Kept<List<Letter>> kept = new("outbox");

    /// <summary>By the names of letters: those of one kind arrive in their order, and hold up no others.</summary>
    readonly Dictionary<string, Task> carriers = [];

    public static Outbox Instance => own.Value;

    /// <summary>The oldest first.</summary>
    public IReadOnlyList<Letter> Waiting => kept.Value;

    /// <summary>A letter has arrived, or can't any more.</summary>
    public event Action<Letter, Answer>? Ended;

    /// <summary>What the player reads. Who is muted or blocked isn't to know it, and what is there already has arrived.</summary>
    public static string Failure(Letter letter, Answer answer) => answer.Code is 0 or Refused.Forbidden or Refused.Already ? "" : letter.Failure;

    /// <param name="failure">what the player reads if it can't arrive</param>
    /// <param name="lasts">null: a day</param>
    public Letter Post<T>(IPosted<T> change, string failure, TimeSpan? lasts = null)
    {
        long now = DateTimeUtil.GetTimestamp();
        var letter = new Letter(UserManager.Instance.ObjectId, change.GetType().Name, Guid.NewGuid(),
            JsonSerializer.SerializeToElement(change, change.GetType(), CloudJson.Options), now,
            now + (long)(lasts ?? Letter.Longest).TotalMilliseconds, failure);
        kept.Value.Add(letter);
        kept.Save();
        _ = Deliver();
        return letter;
    }

    /// <returns>whether the server has it, be it much later</returns>
    public async Task<bool> Send<T>(IPosted<T> change, string failure)
    {
        var (end, letter) = (new TaskCompletionSource<bool>(), default(Letter));
        Ended += Hear;
        letter = Post(change, failure);
        return await end.Task;

        void Hear(Letter ended, Answer answer)
        {
            if (ended.Number != letter?.Number) return;
            Ended -= Hear;
            end.SetResult(answer.Code == 0);
        }
    }

    /// <summary>Goes on with what an earlier game has left. Comes back when nothing waits any more.</summary>
    public Task Deliver()
    {
        foreach (string name in Waiting.Select(static letter => letter.Name).Distinct())
            if (carriers.GetValueOrDefault(name) is not { IsCompleted: false }) carriers[name] = Carry(name);
        return Task.WhenAll(carriers.Values);
    }

    async Task Carry(string name)
    {
        await Task.Yield();             // whoever posts one doesn't hear within that of the end of another
        try
        {
            while (kept.Value.Find(letter => letter.Name == name) is { } next)
                if (await Send(next) is { } answer) End(next, answer);
                else await Task.Delay(pause);
        }
        catch (OperationCanceledException) { }          // the game ends, and the device keeps them
    }

    /// <returns>null: nobody knows yet</returns>
    static async Task<Answer?> Send(Letter letter)
    {
        if (DateTimeUtil.GetTimestamp() > letter.Until) return new(default, Refused.NoAnswer, "it is out of date");
        try { return new(await Cloud.Connection.Send(letter)); }
        catch (CloudException refusal) { return refusal.MayPass ? null : new(default, refusal.Code, refusal.Message); }
    }

    void End(Letter letter, Answer answer)
    {
        if (kept.Value.RemoveAll(waiting => waiting.Number == letter.Number) == 0) return;          // it waits for him who has written it
        kept.Save();
        Ended?.Invoke(letter, answer);
    }
}
