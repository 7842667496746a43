using System.Text.Json;

namespace Velmora.Client.Core;

/// <summary>
/// What a player has pressed and nobody waits for. It lies on this device until the server has it, whatever ends before: the line,
/// the scene or the game; and it arrives once.
/// <code>
/// Outbox.Instance.Post(new Accuse(match, player, reasons, words), "举报没有送达");
/// </code>
/// </summary>
public sealed class Outbox
{
    static readonly TimeSpan pause = TimeSpan.FromSeconds(1);
    static readonly PerGame<Outbox> own = new(static () => new());

    readonly Kept<List<PostedChange>> kept = new("outbox");

    /// <summary>By their names: changes of one kind arrive in their order, and hold up no others.</summary>
    readonly Dictionary<string, Task> carriers = [];
    readonly Dictionary<Guid, Action> arrivals = [];

    public static Outbox Instance => own.Value;

    /// <summary>The oldest first.</summary>
    public IReadOnlyList<PostedChange> Waiting => kept.Value;

    /// <summary>A change has arrived, or can't any more.</summary>
    public event Action<PostedChange, Answer>? Ended;

    /// <summary>The server has had too much of this player at once: what he has posted follows a little later.</summary>
    public event Action? Delayed;

    /// <summary>What the player reads. Who is muted or blocked isn't to know it, and what is there already has arrived.</summary>
    public static string Failure(PostedChange posted, Answer answer) => answer.Code switch
    {
        0 or Refused.Forbidden or Refused.Already => "",
        Refused.TooLarge => Reason.IsFull,
        _ => posted.Failure
    };

    /// <param name="failure">what the player reads if it can't arrive</param>
    /// <param name="lasts">null: a day</param>
    /// <param name="arrived">runs when the server has it, be it much later</param>
    public PostedChange Post<T>(IPosted<T> change, string failure, TimeSpan? lasts = null, Action? arrived = null)
    {
        long now = DateTimeUtil.GetTimestamp();
        var posted = new PostedChange(UserManager.Instance.ObjectId, change.GetType().Name, Guid.NewGuid(),
            JsonSerializer.SerializeToElement(change, change.GetType(), CloudJson.Options), now,
            now + (long)(lasts ?? PostedChange.Longest).TotalMilliseconds, failure);
        if (arrived != null) arrivals[posted.Number] = arrived;
        kept.Value.Add(posted);
        kept.Save();
        _ = Deliver();
        return posted;
    }

    /// <summary>Goes on with what an earlier game has left. Comes back when nothing waits any more.</summary>
    public Task Deliver()
    {
        foreach (string name in Waiting.Select(static posted => posted.Name).Distinct())
            if (carriers.GetValueOrDefault(name) is not { IsCompleted: false }) carriers[name] = Carry(name);
        return Task.WhenAll(carriers.Values);
    }

    async Task Carry(string name)
    {
        await Task.Yield();             // whoever posts one doesn't hear within that of the end of another
        try
        {
            Guid delayed = default;
            while (kept.Value.Find(posted => posted.Name == name) is { } next)
            {
                var answer = await Send(next);
                if (!CloudException.Passes(answer.Code))
                {
                    End(next, answer);
                    continue;
                }
                if (answer.Code == Refused.TooOften && delayed != next.Number)
                {
                    delayed = next.Number;
                    Delayed?.Invoke();
                }
                await Task.Delay(pause);
            }
        }
        catch (OperationCanceledException) { }          // the game ends, and the device keeps them
    }

    static async Task<Answer> Send(PostedChange posted)
    {
        if (DateTimeUtil.GetTimestamp() > posted.Until) return new(default, Refused.Gone, "it is out of date");
        try { return new(await Cloud.Connection.Send(posted)); }
        catch (CloudException refusal) { return new(default, refusal.Code, refusal.Message); }
    }

    void End(PostedChange posted, Answer answer)
    {
        if (kept.Value.RemoveAll(waiting => waiting.Number == posted.Number) == 0) return;          // it waits for him who has written it
        kept.Save();
        Ended?.Invoke(posted, answer);
        if (arrivals.Remove(posted.Number, out var arrived) && answer.Code == 0) arrived();
    }
}
