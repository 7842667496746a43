using System.Diagnostics;
using System.Diagnostics.CodeAnalysis;

namespace Velmora.Server;

/// <summary>
/// Whoever has had more of the database's time than his share comes after the others. Nobody is refused: when the database is slow, all have
/// had more than their share. Who has had least of it since they wait is next: so nobody waits for long for those who ask all the time, or for
/// much, and they for each other as long as each of them takes.
/// </summary>
sealed class Rounds<T>
{
    /// <summary>
    /// Milliseconds that each question counts for at once, as how long it takes is known later; and at most: what takes longer has waited for
    /// others, or for a database that hangs.
    /// </summary>
    const double Least = .1, Most = 100;

    sealed class Caller(string who)
    {
        public string Who => who;
        public readonly Queue<T> Questions = [];

        /// <summary>When the others have had as much as he.</summary>
        public double Until;
    }

    readonly Dictionary<string, Caller> callers = [];

    /// <summary>Those who wait, each once.</summary>
    readonly PriorityQueue<Caller, (double After, long Order)> waiting = new();

    /// <summary>What those who wait have had, each.</summary>
    double had;
    long order;

    /// <param name="hasHadMuch">he himself, and not only his neighbours: it is as if he had just asked</param>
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

    /// <returns>false: nobody waits</returns>
    public bool TryNext([MaybeNullWhen(false)] out string who, [MaybeNullWhen(false)] out T question)
    {
        lock (callers)
        {
            while (waiting.TryDequeue(out var next, out var place))
            {
                if (place.After < next.Until)               // meanwhile it is known how long his last one took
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

    /// <summary>So long his question has taken.</summary>
    public void Pay(string who, TimeSpan time)
    {
        lock (callers)
            if (callers.TryGetValue(who, out var caller)) caller.Until += Math.Clamp(time.TotalMilliseconds, Least, Most) - Least;
    }
}

/// <summary>Of those questions only few are looked for at once.</summary>
sealed class Turns(int atOnce)
{
    readonly Rounds<TaskCompletionSource<Turn?>> waiting = new();
    int free = atOnce;

    /// <returns>null: he has had less than his share, and goes past the others</returns>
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

    /// <param name="longest">What takes longer may wait for something itself, and the next one begins meanwhile.</param>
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

/// <summary>For whom the database looks, wherever in the server that is.</summary>
sealed class Asker(Ledger ledger, string? account, string house)
{
    /// <summary>What takes longer has waited for others, or for a database that hangs.</summary>
    static readonly TimeSpan longest = TimeSpan.FromMilliseconds(100);

    static readonly AsyncLocal<Asker?> current = new();

    /// <summary>Null: the server itself asks.</summary>
    public static Asker? Current => current.Value;

    /// <summary>Who takes turns with the others.</summary>
    public string Who { get; init; } = account ?? house;

    /// <summary>His share, or that of his address.</summary>
    public bool HasHad(Allowance share) => ledger.Debt(share, account, house) > TimeSpan.Zero;

    public bool HasHadMuch(Allowance share) => ledger.OwnDebt(share, account) > TimeSpan.Zero;

    /// <summary>All is for him that the caller does from now on, and what that does.</summary>
    public void Begin() => current.Value = this;

    /// <summary>Characters that others were told, or that had to be stored, for what he has asked: they count as if they were his answer.</summary>
    public int Moved;

    public static void Move(int characters)
    {
        if (Current is { } asker) Interlocked.Add(ref asker.Moved, characters);
    }

    /// <summary>From now on it is the server's own business.</summary>
    public static void Leave() => current.Value = null;

    public void Pay(Allowance share, TimeSpan time) =>
        ledger.Add(share, account, house, (share == Limits.Changed && time > longest ? longest : time).TotalMilliseconds);
}
