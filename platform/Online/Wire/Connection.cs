using System.Collections.Concurrent;
using System.Net;
using System.Text.Json;

namespace Velmora.Online;

/// <summary>
/// A client's connection to the server. It repeats lost requests under the same number, so that the server carries out each change only
/// once. It sends few requests of one kind at a time, so that a long series doesn't delay others. After a break it reconnects with the
/// same session, if necessary to the next server of the cluster.
/// </summary>
public sealed class Connection(Task<Uri[]> servers) : IAsyncDisposable
{
    const int MaxOfOneKind = 6;

    static readonly TimeSpan silence = TimeSpan.FromSeconds(1);

    static readonly TimeSpan retryDelay = TimeSpan.FromMilliseconds(100);

    readonly ConcurrentDictionary<string, Action<JsonElement>> listeners = [];
    readonly ConcurrentDictionary<string, SemaphoreSlim> turns = [];
    readonly SemaphoreSlim opening = new(1);
    readonly CancellationTokenSource end = new();
    Line? line;
    TimeSpan lastResponse, silentSince, lastHeartbeat, lastSwitch;
    int waiting;

    /// <summary>Index of the current server. It starts at random, so that clients spread over all servers.</summary>
    int current = Random.Shared.Next(1 << 20);

    public Connection(params Uri[] servers) : this(Task.FromResult(servers)) { }

    /// <summary>
    /// How long a request may go without a response before it fails. A change that may have reached the server doesn't fail: it is repeated
    /// until its outcome is known or the player signs out.
    /// </summary>
    public TimeSpan Patience { get; init; } = TimeSpan.FromSeconds(8);

    /// <summary>How long a request may go without a response before the client considers another server.</summary>
    public TimeSpan SilentAfter { get; init; } = TimeSpan.FromSeconds(2);

    /// <summary>How long the current server then has to respond to a probe.</summary>
    public TimeSpan Doubt { get; init; } = TimeSpan.FromSeconds(1);

    /// <summary>Intercepts requests, so that tests can lose them, send them twice or drop the responses.</summary>
    public Func<Envelope, Func<Task<Answer>>, Task<Answer>> Road { get; init; } = (_, send) => send();

    /// <summary>The IP address that the client claims. A server accepts it only from its own machine, for load tests with many players.</summary>
    public IPAddress? From { get; init; }

    /// <summary>Identifies this connection, also among those of the same player.</summary>
    public Guid Id { get; } = Guid.NewGuid();

    /// <summary>How long requests have been waiting without any response; zero if none is waiting.</summary>
    public TimeSpan Silence => Volatile.Read(ref waiting) == 0 ? TimeSpan.Zero : WakingTime.Now - silentSince;

    /// <summary>Time since the last message from the server, heartbeats included.</summary>
    public TimeSpan SinceHeard => WakingTime.Now - (lastResponse > lastHeartbeat ? lastResponse : lastHeartbeat);

    /// <summary>Whether heartbeats arrive, for tests.</summary>
    public Func<bool> HasPulse { get; init; } = static () => true;

    /// <summary>The signed-in player; null: none.</summary>
    public SignedIn? SignedIn { get; internal set; }

    /// <summary>The key that the player signed in with. It signs them in again if their session has expired.</summary>
    internal DeviceKey? Key { get; set; }

    /// <summary>The number of requests without a response.</summary>
    public int Unanswered => Volatile.Read(ref waiting);

    /// <summary>Raised when a broken connection has been restored.</summary>
    public event Action? Resumed;

    /// <summary>All servers of the cluster, as the player has entered them.</summary>
    public Task<Uri[]> Servers => servers;

    /// <summary>Returns the current server's address as this device calls it. Signatures for sign-in cover it.</summary>
    public async Task<Uri> Address()
    {
        var all = await servers.ConfigureAwait(false);
        return all[current % all.Length];
    }

    /// <summary>Sends a request. The task never completes inside this call, not even with a refusal.</summary>
    public Task<T> Ask<T>(IRequest<T> request)
    {
        var envelope = new Envelope(request.GetType().Name, Guid.NewGuid(), SignedIn?.User.Id,
            JsonSerializer.SerializeToElement(request, request.GetType(), CloudJson.Options));
        return Ask<T>(new Errand(envelope, request is IChange<T>));
    }

    /// <summary>Sends a posted change. The caller must keep it until there is a response: this may fail although the change has arrived.</summary>
    public Task<JsonElement> Send(PostedChange posted) =>
        Ask<JsonElement>(new Errand(new(posted.Name, posted.Number, posted.Account, posted.Body), isChange: false));

    /// <summary>Counts the request as unanswered until its caller continues, in the loop of the caller's thread.</summary>
    async Task<T> Ask<T>(Errand errand)
    {
        if (Interlocked.Increment(ref waiting) == 1) silentSince = WakingTime.Now;
        // Also if the answer is there already: callers go on after their call, and never inside it.
        try { return await AnswerTo<T>(errand).ConfigureAwait(ConfigureAwaitOptions.ContinueOnCapturedContext | ConfigureAwaitOptions.ForceYielding); }
        finally { Interlocked.Decrement(ref waiting); }
    }

    async Task<T> AnswerTo<T>(Errand errand)
    {
        await Task.CompletedTask.ConfigureAwait(ConfigureAwaitOptions.ForceYielding);
        var answer = await InTurn(errand).ConfigureAwait(false);
        if (!IsWanted(errand.Envelope)) throw SignedOut;
        return answer.Code == 0 ? CloudJson.Read<T>(answer.Result) : throw new CloudException(answer.Code, answer.Message ?? "");
    }

    /// <summary>Whether the player who sent the request is still signed in.</summary>
    bool IsWanted(Envelope envelope) => envelope.Account == null || envelope.Account == SignedIn?.User.Id;

    static CloudException SignedOut => new(Refused.NotSignedIn, "the player has signed out");

    /// <summary>Waits for a free slot among requests of the same kind. Every response extends the timeout.</summary>
    async Task<Answer> InTurn(Errand errand)
    {
        var (turn, asked) = (turns.GetOrAdd(errand.Envelope.Name, _ => new(MaxOfOneKind)), WakingTime.Now);
        TimeSpan Last() => (lastResponse > asked ? lastResponse : asked) + Patience;
        while (!await turn.WaitAsync(silence, end.Token).ConfigureAwait(false))
            if (WakingTime.Now >= Last()) throw new CloudException(Refused.NoAnswer, $"no response to any {errand.Envelope.Name} request");
        try
        {
            var answer = await Repeat(errand, Last()).ConfigureAwait(false);
            lastResponse = silentSince = WakingTime.Now;
            return answer;
        }
        finally { turn.Release(); }
    }

    async Task<Answer> Repeat(Errand errand, TimeSpan last)
    {
        for (Task<Answer>? sent = null; IsWanted(errand.Envelope);)
        {
            try
            {
                sent ??= Road(errand.Envelope, () => Send(errand));
                var answer = await sent.WaitAsync(SilentAfter, end.Token).ConfigureAwait(false);
                if (answer.Code == Refused.Elsewhere)
                {
                    answer = answer with { Code = Refused.Later };
                    await SwitchServer().ConfigureAwait(false);
                }
                if (errand.IsAnsweredWith(answer.Code) || (WakingTime.Now >= last && errand.GiveUp())) return answer;
            }
            catch (Exception fault) when (!end.IsCancellationRequested && fault is not CloudException)
            {
                if (fault is TimeoutException) await LeaveUnresponsive().ConfigureAwait(false);
                if (WakingTime.Now >= last && errand.GiveUp())
                    throw new CloudException(Refused.NoAnswer, $"no response to {errand.Envelope.Name}: {fault.Message}");
            }
            catch (Exception fault) when (end.IsCancellationRequested && fault is not CloudException)
            {
                throw new OperationCanceledException("the connection has been closed", fault);               // whatever failed first
            }
            if (sent is { IsCompleted: false }) continue;
            sent = null;
            await Task.Delay(retryDelay, end.Token).ConfigureAwait(false);
        }
        throw SignedOut;
    }

    async Task<Answer> Send(Errand errand)
    {
        var open = await Open().ConfigureAwait(false);
        errand.SetOut();
        return await open.Call(errand.Envelope, end.Token).ConfigureAwait(false);
    }

    /// <summary>
    /// Leaves a server that has stopped responding, if there is another one. It sends a probe first: if only this request is slow, because
    /// another one hangs or the database does, no other server would be faster.
    /// </summary>
    async Task LeaveUnresponsive()
    {
        if ((await servers.ConfigureAwait(false)).Length == 1 || line is not { IsOpen: true } silent) return;
        try
        {
            await silent.Call(new(nameof(AskRegions), Guid.NewGuid(), null, CloudJson.Write(new AskRegions())), end.Token).WaitAsync(Doubt, end.Token)
                .ConfigureAwait(false);
            return;
        }
        catch (Exception) when (!end.IsCancellationRequested) { }
        if (line != silent) return;                 // another request has left it already
        current++;
        _ = silent.Close();
    }

    /// <summary>Switches to the next server, because this one says that others can help. Not too often: the next one may be no better.</summary>
    async Task SwitchServer()
    {
        if ((await servers.ConfigureAwait(false)).Length == 1 || line is not { IsOpen: true } left || WakingTime.Now - lastSwitch < SilentAfter) return;
        lastSwitch = WakingTime.Now;
        current++;
        _ = left.Close();
    }

    async Task<Line> Open()
    {
        if (line is { IsOpen: true } open) return open;
        await opening.WaitAsync(end.Token).ConfigureAwait(false);
        try
        {
            if (line is { IsOpen: true } meanwhile) return meanwhile;
            if (line != null) await line.DisposeAsync().ConfigureAwait(false);
            var made = new Line(await Address().ConfigureAwait(false), From, notice =>
            {
                if (listeners.TryGetValue(notice.Name, out var listener)) listener(notice.Body);
            }, () => lastHeartbeat = HasPulse() ? WakingTime.Now : lastHeartbeat);
            using var patience = CancellationTokenSource.CreateLinkedTokenSource(end.Token);
            if ((await servers.ConfigureAwait(false)).Length > 1) patience.CancelAfter(silence);
            try
            {
                await made.Open(patience.Token).ConfigureAwait(false);
                if (SignedIn is { } signed) await RestoreSession(signed, made).ConfigureAwait(false);
                made.Broken += () => _ = KeepOpen();
                if (!made.IsOpen) throw new IOException("the connection broke while it was being set up");
            }
            catch (Exception)
            {
                current++;
                await made.DisposeAsync().ConfigureAwait(false);
                throw;
            }
            return line = made;
        }
        finally { opening.Release(); }
    }

    /// <summary>Signs the player in on a new connection. Throws if the server can't do that now, because another one may be able to.</summary>
    async Task RestoreSession(SignedIn signed, Line made)
    {
        var answer = await Call(new ResumeSession(signed.Session)).ConfigureAwait(false);
        if (answer.Code == Refused.NotSignedIn && Key is { } key)
        {
            answer = await Call(new AskChallenge()).ConfigureAwait(false);
            if (answer.Code == 0)
                answer = await Call(new SignInWithKey(key.Public, key.Sign(CloudJson.Read<string>(answer.Result), await Address().ConfigureAwait(false)),
                    IsNew: false)).ConfigureAwait(false);
            if (answer.Code == 0 && SignedIn == signed) SignedIn = CloudJson.Read<SignedIn>(answer.Result);
        }
        bool isDecided = answer.Code is 0 or Refused.NotSignedIn or Refused.NotFound or Refused.Forbidden or Refused.OtherName;
        if (!isDecided) throw new IOException("the server can't resume the session now: " + answer.Message);

        Task<Answer> Call<T>(T request) =>
            made.Call(new(typeof(T).Name, Guid.NewGuid(), null, CloudJson.Write(request)), end.Token).WaitAsync(Patience);
    }

    /// <summary>Reconnects while a player is signed in, because notifications must arrive even if the client sends no requests.</summary>
    async Task KeepOpen()
    {
        while (SignedIn != null && !end.IsCancellationRequested)
        {
            try
            {
                await Open().ConfigureAwait(false);
                Resumed?.Invoke();
                return;
            }
            catch (Exception) when (!end.IsCancellationRequested) { await Task.Delay(retryDelay * 5).ConfigureAwait(false); }
        }
    }

    /// <summary>Subscribes to one kind of notification, in the loop of the calling thread. A later listener replaces the earlier one.</summary>
    public void Hear<T>(Action<T> listener)
    {
        var loop = SynchronizationContext.Current ?? new SynchronizationContext();
        listeners[typeof(T).Name] = body => loop.Post(_ => listener(CloudJson.Read<T>(body)), null);
    }

    public void Ignore<T>() => listeners.TryRemove(typeof(T).Name, out _);

    public async ValueTask DisposeAsync()
    {
        SignedIn = null;
        await end.CancelAsync().ConfigureAwait(false);
        if (line != null) await line.DisposeAsync().ConfigureAwait(false);
        Key?.Dispose();
    }
}
