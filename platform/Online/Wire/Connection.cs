using System.Collections.Concurrent;
using System.Net;
using System.Text.Json;

namespace Velmora.Online;

/// <summary>
/// A client's way to the server. Whatever is lost on the way is asked again with the same number; what changes something is
/// still done once. Questions of one kind wait for each other, so that a long list of them holds up nothing else. A
/// connection that breaks is made anew, with the same session; with several servers that belong together, the next one
/// takes over.
/// </summary>
public sealed class Connection(Task<Uri[]> servers) : IAsyncDisposable
{
    const int OfOneKind = 6;

    static readonly TimeSpan silence = TimeSpan.FromSeconds(1);

    static readonly TimeSpan pause = TimeSpan.FromMilliseconds(100);

    readonly ConcurrentDictionary<string, Action<JsonElement>> listeners = [];
    readonly ConcurrentDictionary<string, SemaphoreSlim> turns = [];
    readonly SemaphoreSlim opening = new(1);
    readonly CancellationTokenSource end = new();
    Line? line;
    TimeSpan heard, quiet, beat, moved;
    int waiting;

    /// <summary>Players who know several servers begin anywhere among them, and so spread over them.</summary>
    int current = Random.Shared.Next(1 << 20);

    public Connection(params Uri[] servers) : this(Task.FromResult(servers)) { }

    /// <summary>
    /// After so long without an answer a request has failed. A change that may have reached the server hasn't: it is asked
    /// for until somebody knows what became of it, or the player signs out.
    /// </summary>
    public TimeSpan Patience { get; init; } = TimeSpan.FromSeconds(8);

    /// <summary>After so long without an answer another server is asked, if there is one.</summary>
    public TimeSpan SilentAfter { get; init; } = TimeSpan.FromSeconds(2);

    /// <summary>Before that it is asked for so long whether it is there at all.</summary>
    public TimeSpan Doubt { get; init; } = TimeSpan.FromSeconds(1);

    /// <summary>What happens to requests on their way, for tests: lost, doubled, answers that nobody hears.</summary>
    public Func<Envelope, Func<Task<Answer>>, Task<Answer>> Road { get; init; } = (_, send) => send();

    /// <summary>Where it comes from, as a program on the server's machine says it for others: one plays many, to measure.</summary>
    public IPAddress? From { get; init; }

    /// <summary>Tells it from others, also from those of the same player.</summary>
    public Guid Id { get; } = Guid.NewGuid();

    /// <summary>For how long somebody has waited for an answer, and nothing has come.</summary>
    public TimeSpan Silence => Volatile.Read(ref waiting) == 0 ? TimeSpan.Zero : WakingTime.Now - quiet;

    /// <summary>How long ago the server has last said anything, be it only that it is there.</summary>
    public TimeSpan SinceHeard => WakingTime.Now - (heard > beat ? heard : beat);

    /// <summary>Whether that comes through, for tests.</summary>
    public Func<bool> HasPulse { get; init; } = static () => true;

    /// <summary>Who is signed in; null: nobody.</summary>
    public SignedIn? SignedIn { get; internal set; }

    /// <summary>What the player signed in with: it serves again when his session has ended by itself.</summary>
    internal DeviceKey? Key { get; set; }

    /// <summary>So many questions are still on their way, or their answers.</summary>
    public int Unanswered => Volatile.Read(ref waiting);

    /// <summary>A broken connection stands again.</summary>
    public event Action? Resumed;

    /// <summary>All that belong together, by the player's own word.</summary>
    public Task<Uri[]> Servers => servers;

    /// <summary>The server as this device calls it: what it signs in at.</summary>
    public async Task<Uri> Address()
    {
        var all = await servers.ConfigureAwait(false);
        return all[current % all.Length];
    }

    /// <summary>The answer never comes inside this call, not even a refusal.</summary>
    public Task<T> Ask<T>(IRequest<T> request)
    {
        var envelope = new Envelope(request.GetType().Name, Guid.NewGuid(), SignedIn?.User.Id,
            JsonSerializer.SerializeToElement(request, request.GetType(), CloudJson.Options));
        return Ask<T>(new Errand(envelope, request is IChange<T>));
    }

    /// <summary>Whoever has it keeps it until there is an answer. So this may fail, also when it has arrived.</summary>
    public Task<JsonElement> Send(PostedChange posted) =>
        Ask<JsonElement>(new Errand(new(posted.Name, posted.Number, posted.Account, posted.Body), isChange: false));

    /// <summary>It is unanswered until whoever has asked goes on, in the loop of his thread.</summary>
    async Task<T> Ask<T>(Errand errand)
    {
        if (Interlocked.Increment(ref waiting) == 1) quiet = WakingTime.Now;
        try { return await AnswerTo<T>(errand); }
        finally { Interlocked.Decrement(ref waiting); }
    }

    async Task<T> AnswerTo<T>(Errand errand)
    {
        await Task.CompletedTask.ConfigureAwait(ConfigureAwaitOptions.ForceYielding);
        var answer = await InTurn(errand).ConfigureAwait(false);
        if (!IsWanted(errand.Envelope)) throw SignedOut;
        return answer.Code == 0 ? CloudJson.Read<T>(answer.Result) : throw new CloudException(answer.Code, answer.Message ?? "");
    }

    /// <summary>Nobody waits any more for what a player has asked who has signed out.</summary>
    bool IsWanted(Envelope envelope) => envelope.Account == null || envelope.Account == SignedIn?.User.Id;

    static CloudException SignedOut => new(Refused.NotSignedIn, "the player has signed out");

    /// <summary>While others of its kind are answered, a question hasn't waited in vain.</summary>
    async Task<Answer> InTurn(Errand errand)
    {
        var (turn, asked) = (turns.GetOrAdd(errand.Envelope.Name, _ => new(OfOneKind)), WakingTime.Now);
        TimeSpan Last() => (heard > asked ? heard : asked) + Patience;
        while (!await turn.WaitAsync(silence, end.Token).ConfigureAwait(false))
            if (WakingTime.Now >= Last()) throw new CloudException(Refused.NoAnswer, $"no answer to any {errand.Envelope.Name}");
        try
        {
            var answer = await Repeat(errand, Last()).ConfigureAwait(false);
            heard = quiet = WakingTime.Now;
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
                    await GoOn().ConfigureAwait(false);
                }
                if (errand.IsAnsweredWith(answer.Code) || (WakingTime.Now >= last && errand.GiveUp())) return answer;
            }
            catch (Exception fault) when (!end.IsCancellationRequested && fault is not CloudException)
            {
                if (fault is TimeoutException) await LeaveSilent().ConfigureAwait(false);
                if (WakingTime.Now >= last && errand.GiveUp())
                    throw new CloudException(Refused.NoAnswer, $"no answer to {errand.Envelope.Name}: {fault.Message}");
            }
            catch (Exception fault) when (end.IsCancellationRequested && fault is not CloudException)
            {
                throw new OperationCanceledException("the connection has been given up", fault);           // whatever broke first
            }
            if (sent is { IsCompleted: false }) continue;
            sent = null;
            await Task.Delay(pause, end.Token).ConfigureAwait(false);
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
    /// A server that says nothing may still hold the connection. One that only takes long for this question, because another one
    /// hangs or the database does, works as well as any.
    /// </summary>
    async Task LeaveSilent()
    {
        if ((await servers.ConfigureAwait(false)).Length == 1 || line is not { IsOpen: true } silent) return;
        try
        {
            await silent.Call(new(nameof(AskRegions), Guid.NewGuid(), null, CloudJson.Write(new AskRegions())), end.Token).WaitAsync(Doubt, end.Token)
                .ConfigureAwait(false);
            return;
        }
        catch (Exception) when (!end.IsCancellationRequested) { }
        if (line != silent) return;                 // somebody else has noticed it, too
        current++;
        _ = silent.Close();
    }

    /// <summary>To the next server: this one says that others are better off. It may be the same there, so he doesn't hurry from one to the other.</summary>
    async Task GoOn()
    {
        if ((await servers.ConfigureAwait(false)).Length == 1 || line is not { IsOpen: true } left || WakingTime.Now - moved < SilentAfter) return;
        moved = WakingTime.Now;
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
            }, () => beat = HasPulse() ? WakingTime.Now : beat);
            using var patience = CancellationTokenSource.CreateLinkedTokenSource(end.Token);
            if ((await servers.ConfigureAwait(false)).Length > 1) patience.CancelAfter(silence);
            try
            {
                await made.Open(patience.Token).ConfigureAwait(false);
                if (SignedIn is { } signed) await TakeUp(signed, made).ConfigureAwait(false);
                made.Broken += () => _ = KeepOpen();
                if (!made.IsOpen) throw new IOException("it has broken before anybody looked after it");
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

    /// <summary>A connection only stands once the server knows again who is signed in. Perhaps another server is better off.</summary>
    async Task TakeUp(SignedIn signed, Line made)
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
        if (!isDecided) throw new IOException("the server can't take up the session now: " + answer.Message);

        Task<Answer> Call<T>(T request) =>
            made.Call(new(typeof(T).Name, Guid.NewGuid(), null, CloudJson.Write(request)), end.Token).WaitAsync(Patience);
    }

    /// <summary>Who is signed in wants to hear from the server, also when he asks nothing.</summary>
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
            catch (Exception) when (!end.IsCancellationRequested) { await Task.Delay(pause * 5).ConfigureAwait(false); }
        }
    }

    /// <summary>Hears one kind of notice, in the loop of the thread that asks for it. A later listener replaces the earlier one.</summary>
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
