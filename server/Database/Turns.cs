using System.Diagnostics;

namespace Velmora.Server;

/// <summary>
/// Whoever has had more of the database's time than his share comes after the others, and few such questions are looked for at once. Nobody
/// is refused: when the database is slow, all have had more than their share.
/// </summary>
sealed class Turns
{
    public const int AtOnce = 4;

    readonly PriorityQueue<TaskCompletionSource<Turn>, TimeSpan> waiting = new();
    int free = AtOnce;

    /// <param name="debt">until his share has grown to what he has had</param>
    public Task<Turn> Take(TimeSpan debt)
    {
        lock (waiting)
        {
            if (free > 0)
            {
                free--;
                return Task.FromResult(new Turn(this));
            }
            var turn = new TaskCompletionSource<Turn>(TaskCreationOptions.RunContinuationsAsynchronously);
            waiting.Enqueue(turn, Stopwatch.GetElapsedTime(0) + debt);         // with the time, so that nobody waits for ever
            return turn.Task;
        }
    }

    void Pass()
    {
        lock (waiting)
            if (waiting.TryDequeue(out var next, out _)) next.SetResult(new(this));
            else free++;
    }

    public sealed class Turn(Turns turns) : IDisposable
    {
        public void Dispose() => turns.Pass();
    }
}

/// <summary>For whom the database looks, wherever in the server that is.</summary>
sealed class Asker(Ledger ledger, string? account, string house)
{
    static readonly AsyncLocal<Asker?> current = new();

    /// <summary>Null: the server itself asks.</summary>
    public static Asker? Current => current.Value;

    public TimeSpan Debt => ledger.Debt(Limits.Looked, account, house);

    /// <summary>All is for him that the caller does from now on, and what that does.</summary>
    public void Begin() => current.Value = this;

    public void Pay(TimeSpan time) => ledger.Add(Limits.Looked, account, house, time.TotalMilliseconds);
}
