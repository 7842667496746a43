namespace Velmora.Server;

/// <summary>
/// Whoever has had more of the database's time than his share comes after the others, and few such questions are looked for at once. Nobody
/// is refused: when the database is slow, all have had more than their share. They take turns, so that each waits for one question of each of
/// the others at most, however much he has had, and however much they ask.
/// </summary>
sealed class Turns(int atOnce)
{
    readonly PriorityQueue<TaskCompletionSource<Turn?>, (long Round, long Order)> waiting = new();

    /// <summary>In which each has his last turn of those that wait.</summary>
    readonly Dictionary<string, long> rounds = [];
    int free = atOnce;
    long round, order;

    /// <returns>null: he has had less than his share, and goes past the others</returns>
    public Task<Turn?> Take(Asker? asker, Allowance share) =>
        asker?.Debt(share) is { Ticks: > 0 } ? Take(asker.Who, asker.OwnDebt(share) > TimeSpan.Zero) : Task.FromResult<Turn?>(null);

    /// <param name="hasHadMuch">he himself, and not only his neighbours</param>
    public Task<Turn?> Take(string who, bool hasHadMuch)
    {
        lock (waiting)
        {
            if (free > 0)
            {
                free--;
                return Task.FromResult<Turn?>(new(this));
            }
            var turn = new TaskCompletionSource<Turn?>(TaskCreationOptions.RunContinuationsAsynchronously);
            waiting.Enqueue(turn, (rounds[who] = Math.Max(round, rounds.GetValueOrDefault(who)) + (hasHadMuch ? 1 : 0), order++));
            return turn.Task;
        }
    }

    void Pass()
    {
        lock (waiting)
            if (waiting.TryDequeue(out var next, out var place))
            {
                round = place.Round;
                next.SetResult(new(this));
            }
            else
            {
                free++;
                rounds.Clear();
            }
    }

    public sealed class Turn(Turns turns) : IDisposable
    {
        public void Dispose() => turns.Pass();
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

    public TimeSpan Debt(Allowance share) => ledger.Debt(share, account, house);

    public TimeSpan OwnDebt(Allowance share) => ledger.OwnDebt(share, account);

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
