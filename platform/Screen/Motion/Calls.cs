namespace Velmora.Screen.Motion;

/// <summary>Delayed and repeated calls. Each belongs to an owner, and is cancelled with it.</summary>
public sealed class Calls
{
    sealed record Call(object Owner, Action Action, float Every) { public float Left; public bool Gone; }

    readonly List<Call> waiting = [];

    public void After(object owner, float seconds, Action action) => waiting.Add(new(owner, action, 0) { Left = seconds });

    public void Every(object owner, float seconds, Action action) => waiting.Add(new(owner, action, Math.Max(seconds, .001f)) { Left = seconds });

    /// <summary>Cancels all calls of an owner, or only those of one action.</summary>
    public void Cancel(object owner, Action? action = null)
    {
        foreach (var c in waiting) if (c.Owner == owner && (action == null || c.Action == action)) c.Gone = true;
    }

    public bool IsWaiting(object owner, Action action) => waiting.Exists(c => c.Owner == owner && c.Action == action && !c.Gone);

    public void Update(float time)
    {
        int now = waiting.Count;                       // calls that are added meanwhile wait for the next rendered frame
        for (int i = 0; i < now; i++)
        {
            var c = waiting[i];
            if (c.Gone || (c.Left -= time) > 0) continue;
            if (c.Every > 0) c.Left += c.Every;
            else c.Gone = true;
            try { c.Action(); }
            catch (Exception fault) when (Faults.Bear($"a call of {c.Owner}", fault)) { c.Gone = true; }
        }
        waiting.RemoveAll(static c => c.Gone);
    }
}
