using System.Collections.Concurrent;
using Velmora.Running;

namespace Velmora.Online;

/// <summary>
/// Brings every answer back to the thread that asked. What comes meanwhile waits in line until the thread calls
/// <see cref="Update"/>, so an answer never arrives inside the call that asked for it.
/// </summary>
public sealed class MainLoop : SynchronizationContext
{
    static readonly PerGame<Action<Exception>?> own = new();

    readonly ConcurrentQueue<(SendOrPostCallback Call, object? State, ExecutionContext? Flow)> waiting = new();
    readonly AutoResetEvent arrived = new(false);

    /// <summary>Writes down what an answer does wrong, and the others still arrive. Where nobody does, as in tests, it is thrown on.</summary>
    public static Action<Exception>? Faulted { get => own.Value; set => own.Value = value; }

    /// <summary>Makes this the way back for everything that the current thread asks.</summary>
    public static MainLoop Install()
    {
        if (Current is MainLoop loop) return loop;
        SetSynchronizationContext(loop = new());
        return loop;
    }

    /// <summary>It runs in the game of whoever brings it, not of whoever turns the loop.</summary>
    public override void Post(SendOrPostCallback call, object? state)
    {
        waiting.Enqueue((call, state, ExecutionContext.Capture()));
        arrived.Set();
    }

    public override SynchronizationContext CreateCopy() => this;

    /// <summary>Runs what has arrived; what that brings about waits for the next time.</summary>
    public void Update()
    {
        for (int n = waiting.Count; n > 0 && waiting.TryDequeue(out var next); n--)
            try
            {
                if (next.Flow == null) next.Call(next.State);
                else ExecutionContext.Run(next.Flow, new(next.Call), next.State);
            }
            catch (Exception fault) when (Faulted != null) { Faulted(fault); }
    }

    /// <summary>Keeps the loop turning until the work is done: for programs without pictures, their ends, and tests.</summary>
    public static void Run(Func<Task> work) => Run(async () => { await work(); return true; });

    public static T Run<T>(Func<Task<T>> work)
    {
        var before = Current;
        var loop = before as MainLoop ?? new MainLoop();
        SetSynchronizationContext(loop);
        try
        {
            var task = work();
            _ = task.ContinueWith(_ => loop.arrived.Set(), TaskContinuationOptions.ExecuteSynchronously);       // it may end on another thread
            while (!task.IsCompleted)
            {
                loop.Update();
                if (loop.waiting.IsEmpty && !task.IsCompleted) loop.arrived.WaitOne();
            }
            return task.GetAwaiter().GetResult();
        }
        finally { SetSynchronizationContext(before); }
    }
}
