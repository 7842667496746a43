using System.Diagnostics;
using System.Diagnostics.CodeAnalysis;

namespace Velmora.Server;

/// <summary>
/// A queue for requests that use the database. The next request is always from the caller who has used the least time
/// since they joined the queue. This way, nobody waits long for callers with many or slow requests. Callers who are
/// over their quota wait in such a queue. They aren't rejected, because a slow database puts everybody over the quota.
/// </summary>
sealed class FairQueue<T>
{
    /// <summary>
    /// Limits for the cost of a request, in milliseconds. The minimum is counted when the request starts, because its
    /// duration isn't known yet. The maximum is for slow requests: they were waiting for other requests, or for a
    /// database that hangs.
    /// </summary>
    const double MinCost = .1, MaxCost = 100;

    sealed class Caller(string quotaKey)
    {
        public string QuotaKey => quotaKey;
        public readonly Queue<T> Requests = [];

        /// <summary>Milliseconds that every other caller must have used before it is this caller's turn.</summary>
        public double VirtualStart;
    }

    readonly Dictionary<string, Caller> callers = [];

    /// <summary>The callers with waiting requests, each once.</summary>
    readonly PriorityQueue<Caller, (double VirtualStart, long Order)> queue = new();

    /// <summary>Milliseconds that each waiting caller has used so far.</summary>
    double virtualTime;
    long nextOrder;

    /// <param name="isAccountOverQuota">
    /// Whether the account itself is over its quota, not only its IP address. Such an account waits as if it had just
    /// been served.
    /// </param>
    public void Add(string key, bool isAccountOverQuota, T request)
    {
        lock (callers)
        {
            if (!callers.TryGetValue(key, out var caller))
            {
                caller = new(key);
                callers[key] = caller;
            }
            caller.Requests.Enqueue(request);
            if (caller.Requests.Count > 1) return;
            double earliestStart = isAccountOverQuota ? virtualTime + MinCost : virtualTime;
            caller.VirtualStart = Math.Max(caller.VirtualStart, earliestStart);
            Enqueue(caller);
        }
    }

    /// <summary>Queues a caller behind all others whose turn comes at the same time.</summary>
    void Enqueue(Caller caller)
    {
        queue.Enqueue(caller, (caller.VirtualStart, nextOrder));
        nextOrder++;
    }

    /// <summary>Returns how many requests of a caller are waiting.</summary>
    public int CountWaiting(string key)
    {
        lock (callers) return callers.GetValueOrDefault(key)?.Requests.Count ?? 0;
    }

    /// <returns>False if nobody is waiting.</returns>
    public bool TryNext([MaybeNullWhen(false)] out string key, [MaybeNullWhen(false)] out T request)
    {
        lock (callers)
        {
            while (queue.TryDequeue(out var caller, out var priority))
            {
                // The caller has used more time since it was queued, so it goes back to a later place.
                if (priority.VirtualStart < caller.VirtualStart)
                {
                    queue.Enqueue(caller, (caller.VirtualStart, priority.Order));
                    continue;
                }
                virtualTime = caller.VirtualStart;
                caller.VirtualStart += MinCost;
                key = caller.QuotaKey;
                request = caller.Requests.Dequeue();
                if (caller.Requests.Count > 0) Enqueue(caller);
                return true;
            }
            callers.Clear();
            virtualTime = 0;
            key = null;
            request = default;
            return false;
        }
    }

    /// <summary>Counts the time that the caller's request took.</summary>
    public void AddCost(string key, TimeSpan time)
    {
        double cost = Math.Clamp(time.TotalMilliseconds, MinCost, MaxCost);
        lock (callers)
            if (callers.TryGetValue(key, out var caller)) caller.VirtualStart += cost - MinCost;
    }
}

/// <summary>A limit on how many requests of callers over their quota run at the same time.</summary>
sealed class FairSemaphore(int maxConcurrent)
{
    readonly FairQueue<TaskCompletionSource<Permit?>> queue = new();
    int freePermits = maxConcurrent;

    /// <returns>Null if the caller is within its quota and needn't wait.</returns>
    public Task<Permit?> Acquire(CallerContext? caller, RateQuota quota) =>
        caller?.IsOverQuota(quota) == true ? Acquire(caller.QuotaKey, caller.IsAccountOverQuota(quota))
            : Task.FromResult<Permit?>(null);

    public Task<Permit?> Acquire(string key, bool isAccountOverQuota)
    {
        var permit = new TaskCompletionSource<Permit?>(TaskCreationOptions.RunContinuationsAsynchronously);
        lock (queue)
        {
            queue.Add(key, isAccountOverQuota, permit);
            if (freePermits > 0)
            {
                freePermits--;
                StartNext();
            }
        }
        return permit.Task;
    }

    /// <param name="timeout">
    /// The next caller starts after this time at the latest, because the action may itself be waiting for something.
    /// </param>
    public async Task<T> Run<T>(string key, TimeSpan timeout, Func<Task<T>> action)
    {
        Task<T> task;
        using (await Acquire(key, isAccountOverQuota: false))
        {
            task = action();
            await ((Task)task).WaitAsync(timeout).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
        }
        return await task;
    }

    void StartNext()
    {
        lock (queue)
            if (queue.TryNext(out string? key, out var next)) next.SetResult(new(this, key));
            else freePermits++;
    }

    public sealed class Permit(FairSemaphore semaphore, string key) : IDisposable
    {
        readonly long start = Stopwatch.GetTimestamp();

        public void Dispose()
        {
            semaphore.queue.AddCost(key, Stopwatch.GetElapsedTime(start));
            semaphore.StartNext();
        }
    }
}
