using System.Diagnostics;
using System.Runtime.InteropServices;
using System.Text.Json;

namespace Velmora.Server;

/// <summary>The requests that clients can send, and their handlers. Handlers act for the account that is signed in.</summary>
sealed class Desk(Database database, Ledger ledger, TimeProvider clock, Gauges gauges, ILogger log)
{
    delegate Task<Answer> Replier(Visitor visitor, Envelope envelope);

    /// <summary>Rejects missing or null required fields: the real client always sends them.</summary>
    static readonly JsonSerializerOptions strict = new(CloudJson.Options) { RespectNullableAnnotations = true, RespectRequiredConstructorParameters = true };

    readonly Dictionary<string, Replier> replies = [];
    readonly Turnstile turnstile = new();

    /// <summary>No request is handled before this completes.</summary>
    public Task Ready { get; set; } = Task.CompletedTask;

    /// <summary>Adds a request that needs no sign-in. A repeat on the same connection gets the same response.</summary>
    public void Opens<TRequest, TReply>(Func<Visitor, TRequest, Task<TReply>> answer) where TRequest : IRequest<TReply> =>
        Add<TRequest>((visitor, envelope) => visitor.Once(envelope.Number, async () => Result(await answer(visitor, Read<TRequest>(envelope)))));

    public void Answers<TRequest, TReply>(Func<string, TRequest, Task<TReply>> answer) where TRequest : IRequest<TReply> =>
        Answers<TRequest, TReply>((who, _, request) => answer(who, request));

    /// <param name="answer">Also gets the request's number, which repeats share.</param>
    public void Answers<TRequest, TReply>(Func<string, Guid, TRequest, Task<TReply>> answer) where TRequest : IRequest<TReply> =>
        Add<TRequest>(async (visitor, envelope) => Result(await answer(SignedIn(visitor, envelope), envelope.Number, Read<TRequest>(envelope))));

    /// <summary>
    /// Adds a request that changes something. The change is stored together with its response, even if that is a refusal. A repeat with the same
    /// number gets the same response and changes nothing. Temporary refusals aren't stored, because posted changes are repeated until they succeed.
    /// </summary>
    public void Changes<TRequest, TReply>(Func<string, TRequest, Work, Task<TReply>> change) where TRequest : IChange<TReply> =>
        Add<TRequest>(async (visitor, envelope) =>
        {
            double size = Kilobytes(Limits.SizeOf(envelope.Body)), written = 0;
            await Task.Delay(ledger.Wait(Limits.Stored, SignedIn(visitor, envelope), visitor.From, size));
            var request = Read<TRequest>(envelope);
            var kept = Limits.Paid.Contains(envelope.Name)
                ? Limits.PaidAnswersKept : typeof(TRequest).IsAssignableTo(typeof(IPosted<TReply>)) ? PostedChange.Longest * 2 : Limits.AnswersKept;
            var key = new { account = SignedIn(visitor, envelope), request = envelope.Number.ToString("N"),
                until = (clock.GetUtcNow() + kept).ToUnixTimeMilliseconds() };
            var given = await database.Change(async work =>
            {
                if (await work.Execute("insert into answer (account, request, at) values (@account, @request, @until) on conflict do nothing", key) == 0)
                    return JsonSerializer.Deserialize<Answer>(
                        (await work.First<string>("select reply from answer where account = @account and request = @request", key))!, CloudJson.Options)!;
                await work.Execute("savepoint change");
                Answer answer;
                try { answer = Result(await change(key.account, request, work)); }
                catch (CloudException refusal) when (!refusal.MayPass)
                {
                    await work.Execute("rollback to savepoint change");
                    work.Forget();
                    answer = Refusal(refusal);
                }
                string reply = JsonSerializer.Serialize(answer, CloudJson.Options);
                await work.Execute("update answer set reply = @reply where account = @account and request = @request", new { key.account, key.request, reply });
                written = Kilobytes(work.Written + reply.Length);
                return answer;
            });
            ledger.Add(Limits.Stored, key.account, visitor.From, written);             // a row may contain more than the request
            return given;
        });

    /// <summary>Adds a handler. Throws if a field of the request has no maximum size, before anybody can send it.</summary>
    void Add<TRequest>(Replier reply)
    {
        Sizes.Learn(typeof(TRequest));
        replies[typeof(TRequest).Name] = reply;
    }

    /// <summary>Handles a request. A response counts each time it is sent, also to a client that has repeated the request before it came.</summary>
    public async Task<Answer> Call(Visitor visitor, Envelope envelope)
    {
        var answer = await visitor.Join(envelope.Number, () => Reply(visitor, envelope));
        Weigh(visitor, Limits.SizeOf(answer.Result));
        return answer;
    }

    async Task<Answer> Reply(Visitor visitor, Envelope envelope)
    {
        long start = Stopwatch.GetTimestamp();
        var asker = new Asker(ledger, visitor.Account, visitor.From) { Who = visitor.Who };
        asker.Begin();
        bool isSearch = false;
        try
        {
            await Ready;
            if (!replies.TryGetValue(envelope.Name, out var reply)) throw new CloudException(Refused.NotFound, "unknown request");
            if (Wait(visitor, envelope) is { Ticks: > 0 } wait) await Task.Delay(wait);
            if (!ledger.IsModest(Limits.Calls, visitor.Account)) await turnstile.Enter(visitor.Account ?? visitor.From);
            if (isSearch = envelope.Name == nameof(FindRows)) await visitor.Search.WaitAsync();
            start = Stopwatch.GetTimestamp();
            var answer = await reply(visitor, envelope);
            gauges.Answer(Stopwatch.GetElapsedTime(start));
            return answer;
        }
        catch (CloudException refusal) { return Refusal(refusal); }
        catch (Exception fault)
        {
            log.LogError(ServerLog.ByPlayers, fault, "{Request} from {Account} failed after {Time:0} ms", envelope.Name,
                visitor.Account ?? "an unknown client", Stopwatch.GetElapsedTime(start).TotalMilliseconds);
            return Refusal(new(database.Passes(fault) ? Refused.Later : Refused.Fault, "internal server error"));
        }
        finally
        {
            if (isSearch) visitor.Search.Release();
            Weigh(visitor, asker.Moved);
        }
    }

    /// <summary>Returns how long a request must wait. A long one counts for several at once, because it uses memory until its response.</summary>
    TimeSpan Wait(Visitor visitor, Envelope envelope)
    {
        var (who, from) = (visitor.Account, visitor.From);
        var wait = ledger.Wait(who == null ? Limits.StrangersCalls : Limits.Calls, visitor.Who, from,
            Math.Max(1, (double)Limits.SizeOf(envelope.Body) / Limits.SizeOfCall));
        return who != null && Limits.Slower.TryGetValue(envelope.Name, out var slower) ? Longer(wait, ledger.Wait(slower, who, from)) : wait;
    }

    /// <summary>Counts a long response for several requests, and what was sent to others or stored as well, even if the request is refused.</summary>
    void Weigh(Visitor visitor, int size)
    {
        if (size < Limits.SizeOfCall) return;
        ledger.Add(visitor.Account == null ? Limits.StrangersCalls : Limits.Calls, visitor.Who, visitor.From, (double)size / Limits.SizeOfCall);
    }

    static double Kilobytes(int characters) => characters / 1024.0;

    static TimeSpan Longer(TimeSpan one, TimeSpan other) => one > other ? one : other;

    static string SignedIn(Visitor visitor, Envelope envelope) =>
        visitor.Account is { } account && account == envelope.Account ? account : throw new CloudException(Refused.NotSignedIn, "this player isn't signed in");

    static T Read<T>(Envelope envelope)
    {
        // Not every database can store this character.
        if (envelope.Body.ValueKind != JsonValueKind.Undefined && JsonMarshal.GetRawUtf8Value(envelope.Body).IndexOf("\\u0000"u8) >= 0)
            throw new CloudException(Refused.BadRequest, "texts can't contain the character 0");
        T request;
        try { request = envelope.Body.Deserialize<T>(strict) ?? throw new JsonException(); }
        catch (JsonException) { throw new CloudException(Refused.BadRequest, "invalid fields in " + envelope.Name); }
        Sizes.Check(request);
        return request;
    }

    static Answer Result<T>(T result) => new(CloudJson.Write(result));
    static Answer Refusal(CloudException refusal) => new(CloudJson.Write<object?>(null), refusal.Code, refusal.Message);
}
