namespace Velmora.Screen.Motion;

/// <summary>Delayed and repeated calls. Each call has an owner, and is cancelled when the owner is destroyed.</summary>
public sealed class Scheduler
{
    sealed record ScheduledCall(object Owner, Action Action, float Interval)
    {
        public float SecondsLeft;
        public bool IsCancelled;
    }

    readonly List<ScheduledCall> calls = [];

    public void After(object owner, float seconds, Action action) =>
        calls.Add(new(owner, action, 0) { SecondsLeft = seconds });

    public void Every(object owner, float seconds, Action action) =>
        calls.Add(new(owner, action, Math.Max(seconds, .001f)) { SecondsLeft = seconds });

    /// <summary>Cancels all calls of an owner, or only those of one action.</summary>
    public void Cancel(object owner, Action? action = null)
    {
        foreach (var c in calls) if (c.Owner == owner && (action == null || c.Action == action)) c.IsCancelled = true;
    }

    public bool IsScheduled(object owner, Action action) =>
        calls.Exists(c => c.Owner == owner && c.Action == action && !c.IsCancelled);

    public void Update(float time)
    {
        int count = calls.Count;              // calls that an action adds wait for the next rendered frame
        for (int i = 0; i < count; i++)
        {
            var c = calls[i];
            if (c.IsCancelled) continue;
            c.SecondsLeft -= time;
            if (c.SecondsLeft > 0) continue;
            if (c.Interval > 0) c.SecondsLeft += c.Interval;
            else c.IsCancelled = true;
            try { c.Action(); }
            catch (Exception exception) when (ErrorReporter.TryReport($"a call of {c.Owner}", exception))
            {
                c.IsCancelled = true;
            }
        }
        calls.RemoveAll(static c => c.IsCancelled);
    }
}
