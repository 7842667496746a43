using System.Diagnostics;
using System.Diagnostics.CodeAnalysis;

namespace Velmora.Server;

/// <summary>
/// The queue for callers who are over their quota of database time. They aren't refused, because everybody is over it while the database is slow.
/// Next is the caller who has used the least time while waiting. So nobody waits long for callers with many or slow requests.
/// </summary>
sealed class Rounds<T>
{
    /// <summary>
    /// Milliseconds that a request counts for. It counts for the minimum at once, because its time is only known later. It counts for the maximum at
    /// most, because slower ones were waiting for others or for a database that hangs.
    /// </summary>
    const double Least = .1, Most = 100;

    sealed class Caller(string who)
    {
        public string Who => who;
        public readonly Queue<T> Questions = [];

        /// <summary>Milliseconds that each of the others must have used before it is this caller's turn.</summary>
        public double Until;
    }

    readonly Dictionary<string, Caller> callers = [];

    /// <summary>The callers who wait, each once.</summary>
    readonly PriorityQueue<Caller, (double After, long Order)> waiting = new();

    /// <summary>Milliseconds that each waiting caller has used so far.</summary>
    double had;
    long order;

    /// <param name="hasHadMuch">The account itself is over its quota, not only its IP address. It then waits as if it had just had a turn.</param>
    public void Add(string who, bool hasHadMuch, T question)
    {
        lock (callers)
        {
            if (!callers.TryGetValue(who, out var caller)) callers[who] = caller = new(who);
            caller.Questions.Enqueue(question);
            if (caller.Questions.Count > 1) return;
            caller.Until = Math.Max(caller.Until, hasHadMuch ? had + Least : had);
            waiting.Enqueue(caller, (caller.Until, order++));
        }
    }

    /// <returns>False if nobody is waiting.</returns>
    public bool TryNext([MaybeNullWhen(false)] out string who, [MaybeNullWhen(false)] out T question)
    {
        lock (callers)
        {
            while (waiting.TryDequeue(out var next, out var place))
            {
                if (place.After < next.Until)               // the time of its last request has become known meanwhile
                {
                    waiting.Enqueue(next, (next.Until, place.Order));
                    continue;
                }
                had = next.Until;
                next.Until += Least;
                (who, question) = (next.Who, next.Questions.Dequeue());
                if (next.Questions.Count > 0) waiting.Enqueue(next, (next.Until, order++));
                return true;
            }
            callers.Clear();
            (who, question, had) = (null, default, 0);
            return false;
        }
    }

    /// <summary>Counts the time that the caller's request took.</summary>
    public void Pay(string who, TimeSpan time)
    {
        lock (callers)
            if (callers.TryGetValue(who, out var caller)) caller.Until += Math.Clamp(time.TotalMilliseconds, Least, Most) - Least;
    }
}

/// <summary>A limit on how many requests of callers over their quota run at the same time.</summary>
sealed class Turns(int atOnce)
{
    readonly Rounds<TaskCompletionSource<Turn?>> waiting = new();
    int free = atOnce;

    /// <returns>Null if the caller is within its quota and needn't wait.</returns>
    public Task<Turn?> Take(Asker? asker, Allowance share) =>
        asker?.HasHad(share) == true ? Take(asker.Who, asker.HasHadMuch(share)) : Task.FromResult<Turn?>(null);

    public Task<Turn?> Take(string who, bool hasHadMuch)
    {
        var turn = new TaskCompletionSource<Turn?>(TaskCreationOptions.RunContinuationsAsynchronously);
        lock (waiting)
        {
            waiting.Add(who, hasHadMuch, turn);
            if (free > 0)
            {
                free--;
                Pass();
            }
        }
        return turn.Task;
    }

    /// <param name="longest">The next caller starts after this time at the latest, because the work may itself be waiting for something.</param>
    public async Task<T> Run<T>(string who, TimeSpan longest, Func<Task<T>> work)
    {
        Task<T> doing;
        using (await Take(who, hasHadMuch: false))
        {
            doing = work();
            await ((Task)doing).WaitAsync(longest).ConfigureAwait(ConfigureAwaitOptions.SuppressThrowing);
        }
        return await doing;
    }

    void Pass()
    {
        lock (waiting)
            if (waiting.TryNext(out string? who, out var next)) next.SetResult(new(this, who));
            else free++;
    }

    public sealed class Turn(Turns turns, string who) : IDisposable
    {
        readonly long start = Stopwatch.GetTimestamp();

        public void Dispose()
        {
            turns.waiting.Pay(who, Stopwatch.GetElapsedTime(start));
            turns.Pass();
        }
    }
}

/// <summary>The caller for whom the server uses the database. It flows with async calls.</summary>
sealed class Asker(Ledger ledger, string? account, string house)
{
    /// <summary>Maximum time that a change counts for. Longer ones were waiting for others or for a database that hangs.</summary>
    static readonly TimeSpan longest = TimeSpan.FromMilliseconds(100);

    static readonly AsyncLocal<Asker?> current = new();

    /// <summary>The current caller; null: the server itself.</summary>
    public static Asker? Current => current.Value;

    /// <summary>The name under which the caller takes turns.</summary>
    public string Who { get; init; } = account ?? house;

    /// <summary>Whether the account or its IP address is over the quota.</summary>
    public bool HasHad(Allowance share) => ledger.Debt(share, account, house) > TimeSpan.Zero;

    /// <summary>Whether the account itself is over the quota.</summary>
    public bool HasHadMuch(Allowance share) => ledger.OwnDebt(share, account) > TimeSpan.Zero;

    /// <summary>Makes this the caller for everything that the current method does from now on.</summary>
    public void Begin() => current.Value = this;

    /// <summary>Characters that were sent to others or stored because of this request. They count towards the caller's quota.</summary>
    public int Moved;

    public static void Move(int characters)
    {
        if (Current is { } asker) Interlocked.Add(ref asker.Moved, characters);
    }

    /// <summary>Makes the server itself the caller from now on.</summary>
    public static void Leave() => current.Value = null;

    public void Pay(Allowance share, TimeSpan time) =>
        ledger.Add(share, account, house, (share == Limits.Changed && time > longest ? longest : time).TotalMilliseconds);
}
