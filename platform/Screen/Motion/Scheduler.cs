namespace Velmora.Screen.Motion;

/// <summary>Delayed and repeated calls. Each belongs to an owner, and is cancelled with it.</summary>
public sealed class Scheduler
{
    sealed record ScheduledCall(object Owner, Action Action, float Every)
    {
        public float Left;
        public bool IsCancelled;
    }

    readonly List<ScheduledCall> waiting = [];

    public void After(object owner, float seconds, Action action) =>
        waiting.Add(new(owner, action, 0) { Left = seconds });

    public void Every(object owner, float seconds, Action action) =>
        waiting.Add(new(owner, action, Math.Max(seconds, .001f)) { Left = seconds });

    /// <summary>Cancels all calls of an owner, or only those of one action.</summary>
    public void Cancel(object owner, Action? action = null)
    {
        foreach (var c in waiting) if (c.Owner == owner && (action == null || c.Action == action)) c.IsCancelled = true;
    }

    public bool IsScheduled(object owner, Action action) =>
        waiting.Exists(c => c.Owner == owner && c.Action == action && !c.IsCancelled);

    public void Update(float time)
    {
        int count = waiting.Count;              // calls that an action adds wait for the next rendered frame
        for (int i = 0; i < count; i++)
        {
            var c = waiting[i];
            if (c.IsCancelled) continue;
            c.Left -= time;
            if (c.Left > 0) continue;
            if (c.Every > 0) c.Left += c.Every;
            else c.IsCancelled = true;
            try { c.Action(); }
            catch (Exception exception) when (ErrorReporter.TryReport($"a call of {c.Owner}", exception))
            {
                c.IsCancelled = true;
            }
        }
        waiting.RemoveAll(static c => c.IsCancelled);
    }
}
