using System.Buffers;
using System.IO.Pipelines;
using Microsoft.AspNetCore.Connections;
using Microsoft.AspNetCore.Http.Connections;

namespace Velmora.Server;

/// <summary>
/// What comes over a player's line. As long as he hasn't ended a call, its beginning lies here, and is counted. Whoever says more than
/// anybody has to say, be it nonsense, is read more slowly. Before he has signed in his line has a part of its own: he doesn't wait for neighbours.
/// </summary>
sealed class Incoming(IDuplexPipe line, Visitor from, Backlog calls, Ledger ledger, Turnstile turnstile, Turnstile slow, CancellationToken gone)
    : PipeReader, IDuplexPipe
{
    ReadOnlySequence<byte> read;
    Backlog.Load? begun;

    public PipeReader Input => this;
    public PipeWriter Output => line.Output;

    /// <summary>Every line begins here, before anything is said.</summary>
    public static ConnectionDelegate Count(Backlog calls, Ledger ledger, ConnectionDelegate next)
    {
        var (turnstile, slow) = (new Turnstile(), new Turnstile(new(Limits.LongOfStrangers, TimeProvider.System)));
        return async line =>
        {
            var visitor = Visitor.Meet(line, line.GetHttpContext()!);
            var incoming = new Incoming(line.Transport, visitor, calls, ledger, turnstile, slow, line.ConnectionClosed);
            line.Transport = incoming;
            try { await next(line); }
            finally { incoming.Keep(0); }
        };
    }

    void Keep(long size)
    {
        if (size == 0 && begun == null) return;
        calls.Set(begun ??= new(from), size);
        if (size == 0) begun = null;
    }

    public override async ValueTask<ReadResult> ReadAsync(CancellationToken end = default)
    {
        if (ledger.Debt(Limits.Said, from.Who, from.From) is { Ticks: > 0 } debt) await Task.Delay(debt, end);
        var result = await line.Input.ReadAsync(end);
        if (from.Account == null) await (begun is { Size: > Limits.SizeOfCall } ? slow : turnstile).Enter(from.From, gone);
        read = result.Buffer;
        return result;
    }

    public override bool TryRead(out ReadResult result)
    {
        bool isRead = line.Input.TryRead(out result);
        read = result.Buffer;
        return isRead;
    }

    public override void AdvanceTo(SequencePosition consumed) => AdvanceTo(consumed, consumed);

    public override void AdvanceTo(SequencePosition consumed, SequencePosition examined)
    {
        long left = read.Slice(consumed).Length;
        ledger.Add(Limits.Said, from.Who, from.From, (read.Length - left) / 1024.0);
        Keep(left);
        if (from.Account == null && left > Limits.LargestOfStrangers) from.Close();
        read = default;
        line.Input.AdvanceTo(consumed, examined);
    }

    public override void CancelPendingRead() => line.Input.CancelPendingRead();
    public override void Complete(Exception? why = null) => line.Input.Complete(why);
}
