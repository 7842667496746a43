using System.Diagnostics;
using System.Diagnostics.CodeAnalysis;

namespace Velmora.Server;

/// <summary>
/// The queue for callers who are over their quota of database time. They aren't rejected, because a slow database puts
/// everybody over the quota. The caller who has used the least time since they joined the queue is next. So nobody
/// waits long for callers with many or slow requests.
/// </summary>
sealed class FairQueue<T>
{
    /// <summary>
    /// Limits for the cost of a request, in milliseconds. The minimum is counted when the request starts, because its
    /// duration isn't known yet. The maximum is for slow requests: they were waiting for other requests, or for a
    /// database that hangs.
    /// </summary>
    const double MinCost = .1, MaxCost = 100;

    sealed class Caller(string accountId)
    {
        public string QuotaKey => accountId;
        public readonly Queue<T> Requests = [];

        /// <summary>Milliseconds that every other caller must have used before it is this caller's turn.</summary>
        public double ServedBefore;
    }

    readonly Dictionary<string, Caller> callers = [];

    /// <summary>The callers with waiting requests, each once.</summary>
    readonly PriorityQueue<Caller, (double After, long Order)> waiting = new();

    /// <summary>Milliseconds that each waiting caller has used so far.</summary>
    double served;
    long order;

    /// <param name="hasHadMuch">
    /// Whether the account itself is over its quota, not only its IP address. Such an account waits as if it had just
    /// been served.
    /// </param>
    public void Add(string key, bool hasHadMuch, T question)
    {
        lock (callers)
        {
            if (!callers.TryGetValue(key, out var caller))
            {
                caller = new(key);
                callers[key] = caller;
            }
            caller.Requests.Enqueue(question);
            if (caller.Requests.Count > 1) return;
            caller.ServedBefore = Math.Max(caller.ServedBefore, hasHadMuch ? served + MinCost : served);
            waiting.Enqueue(caller, (caller.ServedBefore, order++));
        }
    }

    /// <summary>Returns how many requests of a caller are waiting.</summary>
    public int CountWaiting(string key)
    {
        lock (callers) return callers.GetValueOrDefault(key)?.Requests.Count ?? 0;
    }

    /// <returns>False if nobody is waiting.</returns>
    public bool TryNext([MaybeNullWhen(false)] out string key, [MaybeNullWhen(false)] out T question)
    {
        lock (callers)
        {
            while (waiting.TryDequeue(out var next, out var place))
            {
                // The caller has used more time since it was queued, so it goes back to a later place.
                if (place.After < next.ServedBefore)
                {
                    waiting.Enqueue(next, (next.ServedBefore, place.Order));
                    continue;
                }
                served = next.ServedBefore;
                next.ServedBefore += MinCost;
                (key, question) = (next.QuotaKey, next.Requests.Dequeue());
                if (next.Requests.Count > 0) waiting.Enqueue(next, (next.ServedBefore, order++));
                return true;
            }
            callers.Clear();
            served = 0;
            key = null;
            question = default;
            return false;
        }
    }

    /// <summary>Counts the time that the caller's request took.</summary>
    public void Pay(string key, TimeSpan time)
    {
        double cost = Math.Clamp(time.TotalMilliseconds, MinCost, MaxCost);
        lock (callers)
            if (callers.TryGetValue(key, out var caller)) caller.ServedBefore += cost - MinCost;
    }
}

/// <summary>A limit on how many requests of callers over their quota run at the same time.</summary>
sealed class FairSemaphore(int atOnce)
{
    readonly FairQueue<TaskCompletionSource<Permit?>> waiting = new();
    int free = atOnce;

    /// <returns>Null if the caller is within its quota and needn't wait.</returns>
    public Task<Permit?> Acquire(CallerContext? caller, RateQuota quota) =>
        caller?.IsOverQuota(quota) == true ? Acquire(caller.QuotaKey, caller.IsAccountOverQuota(quota))
            : Task.FromResult<Permit?>(null);

    public Task<Permit?> Acquire(string key, bool hasHadMuch)
    {
        var turn = new TaskCompletionSource<Permit?>(TaskCreationOptions.RunContinuationsAsynchronously);
        lock (waiting)
        {
            waiting.Add(key, hasHadMuch, turn);
            if (free > 0)
            {
                free--;
                StartNext();
            }
        }
        return turn.Task;
    }

    /// <param name="timeout">
    /// The next caller starts after this time at the latest, because the work may itself be waiting for something.
    /// </param>
    public async Task<T> Run<T>(string key, TimeSpan timeout, Func<Task<T>> work)
    {
        Task<T> doing;
        using (await Acquire(key, hasHadMuch: false))
        {
            doing = work();
            await ((Task)doing).WaitAsync(timeout).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
        }
        return await doing;
    }

    void StartNext()
    {
        lock (waiting)
            if (waiting.TryNext(out string? accountId, out var next)) next.SetResult(new(this, accountId));
            else free++;
    }

    public sealed class Permit(FairSemaphore turns, string accountId) : IDisposable
    {
        readonly long start = Stopwatch.GetTimestamp();

        public void Dispose()
        {
            turns.waiting.Pay(accountId, Stopwatch.GetElapsedTime(start));
            turns.StartNext();
        }
    }
}

/// <summary>The caller for whom the server uses the database. It flows with async calls.</summary>
sealed class CallerContext(QuotaTracker quotas, string? account, string ipAddress)
{
    /// <summary>
    /// Maximum time that a change counts for. Longer changes were waiting for other changes, or for a database that
    /// hangs.
    /// </summary>
    static readonly TimeSpan maxCountedTime = TimeSpan.FromMilliseconds(100);

    static readonly AsyncLocal<CallerContext?> current = new();

    /// <summary>The current caller; null means the server itself.</summary>
    public static CallerContext? Current => current.Value;

    /// <summary>The key of the caller in queues: the account ID, or the IP address before sign-in.</summary>
    public string QuotaKey { get; init; } = account ?? ipAddress;

    /// <summary>Whether the account or its IP address is over the quota.</summary>
    public bool IsOverQuota(RateQuota quota) => quotas.GetDelay(quota, account, ipAddress) > TimeSpan.Zero;

    /// <summary>Whether the account itself is over the quota.</summary>
    public bool IsAccountOverQuota(RateQuota quota) => quotas.GetAccountDelay(quota, account) > TimeSpan.Zero;

    /// <summary>Makes this the caller for everything that the current method does from now on.</summary>
    public void MakeCurrent() => current.Value = this;

    /// <summary>
    /// Characters that were stored or sent to other players because of this request. They count towards the caller's
    /// quota.
    /// </summary>
    public int CharactersMoved;

    public static void AddMoved(int characters)
    {
        if (Current is { } caller) Interlocked.Add(ref caller.CharactersMoved, characters);
    }

    /// <summary>Makes the server itself the caller from now on.</summary>
    public static void ClearCurrent() => current.Value = null;

    public void Charge(RateQuota quota, TimeSpan time)
    {
        if (quota == Limits.WriteMilliseconds && time > maxCountedTime) time = maxCountedTime;
        quotas.AddUsage(quota, account, ipAddress, time.TotalMilliseconds);
    }
}
