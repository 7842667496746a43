using System.Collections.Concurrent;
using Velmora.Running;

namespace Velmora.Online;

/// <summary>
/// A synchronization context that runs continuations on the thread that awaits them. They queue up until that thread
/// calls <see cref="Update"/>, so a response never arrives inside the call that requested it.
/// </summary>
public sealed class MainLoop : SynchronizationContext
{
    static readonly PerGame<Action<Exception>?> current = new();

    readonly ConcurrentQueue<(SendOrPostCallback Call, object? State, ExecutionContext? Context)> queue = new();
    readonly AutoResetEvent callQueued = new(false);

    /// <summary>
    /// Receives the exceptions of continuations, so that one exception doesn't stop the other continuations. If the
    /// handler is null, as in tests, <see cref="Update"/> throws the exceptions.
    /// </summary>
    public static Action<Exception>? ExceptionHandler { get => current.Value; set => current.Value = value; }

    /// <summary>Returns the loop of the current thread. Installs one if the thread has none.</summary>
    public static MainLoop Install()
    {
        if (Current is MainLoop loop) return loop;
        loop = new();
        SetSynchronizationContext(loop);
        return loop;
    }

    /// <summary>
    /// Queues a call. It runs in the <see cref="GameInstance"/> of the caller, not of the thread that runs the loop.
    /// </summary>
    public override void Post(SendOrPostCallback call, object? state)
    {
        queue.Enqueue((call, state, ExecutionContext.Capture()));
        callQueued.Set();
    }

    public override SynchronizationContext CreateCopy() => this;

    /// <summary>Runs the queued calls. Calls that are queued during the update wait for the next one.</summary>
    public void Update()
    {
        for (int n = queue.Count; n > 0 && queue.TryDequeue(out var queuedCall); n--)
            try
            {
                if (queuedCall.Context == null) queuedCall.Call(queuedCall.State);
                else ExecutionContext.Run(queuedCall.Context, new(queuedCall.Call), queuedCall.State);
            }
            catch (Exception exception) when (ExceptionHandler != null) { ExceptionHandler(exception); }
    }

    /// <summary>Runs the loop until the work is done, for tests and programs without a window.</summary>
    public static void Run(Func<Task> work) => Run(async () => { await work(); return true; });

    public static T Run<T>(Func<Task<T>> work)
    {
        var previousContext = Current;
        var loop = previousContext as MainLoop ?? new MainLoop();
        SetSynchronizationContext(loop);
        try
        {
            var task = work();
            // The work may complete on another thread while this one waits, so completion must end the wait.
            _ = task.ContinueWith(_ => loop.callQueued.Set(), TaskContinuationOptions.ExecuteSynchronously);
            while (!task.IsCompleted)
            {
                loop.Update();
                if (loop.queue.IsEmpty && !task.IsCompleted) loop.callQueued.WaitOne();
            }
            return task.GetAwaiter().GetResult();
        }
        finally { SetSynchronizationContext(previousContext); }
    }
}
