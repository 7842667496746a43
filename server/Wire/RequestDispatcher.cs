using System.Diagnostics;
using System.Runtime.InteropServices;
using System.Text.Json;

namespace Velmora.Server;

/// <summary>
/// The requests that clients can send, and their handlers. Handlers act for the account that is signed in.
/// </summary>
sealed class RequestDispatcher(Database database, QuotaTracker quotas, TimeProvider clock, ServerMetrics metrics,
    ILogger log)
{
    delegate Task<Response> Handler(ClientConnection client, Envelope envelope);

    /// <summary>
    /// Options that reject a request if a required field is missing or null. The real client always sends these fields.
    /// </summary>
    static readonly JsonSerializerOptions strictOptions = new(CloudJson.Options)
    {
        RespectNullableAnnotations = true, RespectRequiredConstructorParameters = true
    };

    readonly Dictionary<string, Handler> handlers = [];
    readonly AdmissionQueue admissionQueue = new();

    /// <summary>Runs before each request. If it fails, the request fails, too.</summary>
    public Func<Task> Prepare { get; set; } = static () => Task.CompletedTask;

    /// <summary>
    /// Adds a request that needs no sign-in. If a client repeats it on the same connection, it gets the same response.
    /// </summary>
    public void HandleAnonymous<TRequest, TReply>(Func<ClientConnection, TRequest, Task<TReply>> handler)
        where TRequest : IRequest<TReply> =>
        Add<TRequest>((client, envelope) => client.HandleOnce(envelope.Number, async () =>
        {
            var result = await handler(client, Read<TRequest>(envelope));
            return CreateResponse(result);
        }));

    public void Handle<TRequest, TReply>(Func<string, TRequest, Task<TReply>> handler)
        where TRequest : IRequest<TReply> =>
        Handle<TRequest, TReply>((accountId, _, request) => handler(accountId, request));

    /// <param name="handler">
    /// Also gets the request's number, which stays the same if the client repeats the request.
    /// </param>
    public void Handle<TRequest, TReply>(Func<string, Guid, TRequest, Task<TReply>> handler)
        where TRequest : IRequest<TReply> =>
        Add<TRequest>(async (client, envelope) =>
        {
            string accountId = RequireAccount(client, envelope);
            var result = await handler(accountId, envelope.Number, Read<TRequest>(envelope));
            return CreateResponse(result);
        });

    /// <summary>
    /// Adds a request that changes something. The change is stored together with its response, even if the response is
    /// an error. If the client repeats the request with the same number, it gets the same response, and nothing
    /// changes. Temporary errors aren't stored, so that a repeated request can succeed.
    /// </summary>
    public void HandleChange<TRequest, TReply>(Func<string, TRequest, Transaction, Task<TReply>> change)
        where TRequest : IChange<TReply> =>
        Add<TRequest>(async (client, envelope) =>
        {
            double size = ToKilobytes(Limits.GetJsonLength(envelope.Body));
            var wait = quotas.Reserve(Limits.KilobytesStored, RequireAccount(client, envelope), client.IpAddress, size);
            await Task.Delay(wait);
            var request = Read<TRequest>(envelope);
            var lifetime = Limits.ResponseLifetime;
            if (Limits.PaymentRequests.Contains(envelope.Name)) lifetime = Limits.PaymentResponseLifetime;
            else if (typeof(TRequest).IsAssignableTo(typeof(IQueuedChange<TReply>))) lifetime = QueuedChange.MaxAge * 2;
            var key = new
            {
                account = RequireAccount(client, envelope),         // the client may have signed out during the delay
                request = envelope.Number.ToString("N"),
                until = (clock.GetUtcNow() + lifetime).ToUnixTimeMilliseconds()
            };
            double writtenKilobytes = 0;
            var sentResponse = await database.RunTransaction(async transaction =>
            {
                int insertedRows = await transaction.Execute("""
                    insert into answer (account, request, at) values (@account, @request, @until)
                    on conflict do nothing
                    """, key);
                if (insertedRows == 0)
                {
                    string? storedJson = await transaction.QueryFirst<string>(
                        "select reply from answer where account = @account and request = @request", key);
                    return JsonSerializer.Deserialize<Response>(storedJson!, CloudJson.Options)!;
                }
                await transaction.Execute("savepoint change");
                Response response;
                try
                {
                    var result = await change(key.account, request, transaction);
                    response = CreateResponse(result);
                }
                catch (CloudException exception) when (!exception.IsTransient)
                {
                    await transaction.Execute("rollback to savepoint change");
                    transaction.DropAfterCommit();
                    response = CreateError(exception);
                }
                string reply = JsonSerializer.Serialize(response, CloudJson.Options);
                await transaction.Execute(
                    "update answer set reply = @reply where account = @account and request = @request",
                    new { key.account, key.request, reply });
                writtenKilobytes = ToKilobytes(transaction.CharactersWritten + reply.Length);
                return response;
            });
            // Count what was written, because a row may be longer than the request.
            quotas.AddUsage(Limits.KilobytesStored, key.account, client.IpAddress, writtenKilobytes);
            return sentResponse;
        });

    /// <summary>
    /// Adds a handler. Throws if a field of the request has no maximum size, before anybody can send it.
    /// </summary>
    void Add<TRequest>(Handler handler)
    {
        SizeValidator.Register(typeof(TRequest));
        handlers[typeof(TRequest).Name] = handler;
    }

    /// <summary>
    /// Handles a request. A response counts each time it is sent, also if the client has repeated the request because
    /// it had to wait for long.
    /// </summary>
    public async Task<Response> Dispatch(ClientConnection client, Envelope envelope)
    {
        var response = await client.ShareResponse(envelope.Number, () => HandleRequest(client, envelope));
        ChargeForSize(client, Limits.GetJsonLength(response.Result));
        return response;
    }

    async Task<Response> HandleRequest(ClientConnection client, Envelope envelope)
    {
        long start = Stopwatch.GetTimestamp();
        var caller = new CallerContext(quotas, client.Account, client.IpAddress) { QuotaKey = client.QuotaKey };
        caller.MakeCurrent();
        bool isLongList = false;
        try
        {
            await Prepare();
            // Unknown requests come from older clients.
            if (!handlers.TryGetValue(envelope.Name, out var handler))
                throw new CloudException(CloudError.Outdated, "unknown request");
            var wait = ReserveTime(client, envelope);
            if (wait > TimeSpan.Zero) await Task.Delay(wait);
            if (!quotas.IsWithinGuaranteedShare(Limits.Requests, client.Account))
                await admissionQueue.WaitForTurn(client.Account ?? client.IpAddress);
            isLongList = envelope.Name == nameof(GetPlayersRows);
            if (isLongList) await client.LongListLock.WaitAsync();
            start = Stopwatch.GetTimestamp();
            var response = await handler(client, envelope);
            metrics.RecordResponse(Stopwatch.GetElapsedTime(start));
            return response;
        }
        catch (CloudException exception) { return CreateError(exception); }
        catch (Exception exception)
        {
            log.LogError(ServerLog.CausedByPlayers, exception, "{Request} from {Account} failed after {Time:0} ms",
                envelope.Name, client.Account ?? "an unknown client", Stopwatch.GetElapsedTime(start)
                    .TotalMilliseconds);
            var code = database.IsTransient(exception) ? CloudError.TryLater : CloudError.InternalError;
            return CreateError(new(code, "internal server error"));
        }
        finally
        {
            if (isLongList) client.LongListLock.Release();
            ChargeForSize(client, caller.CharactersMoved);
        }
    }

    /// <summary>
    /// Returns how long a request must wait. A long request counts as several, because it uses memory until the
    /// response is sent.
    /// </summary>
    TimeSpan ReserveTime(ClientConnection client, Envelope envelope)
    {
        string? accountId = client.Account;
        var limit = accountId == null ? Limits.AnonymousRequests : Limits.Requests;
        double requestCount = Math.Max(1, (double)Limits.GetJsonLength(envelope.Body) / Limits.BytesPerRequest);
        var wait = quotas.Reserve(limit, client.QuotaKey, client.IpAddress, requestCount);
        if (accountId == null || !Limits.PerRequest.TryGetValue(envelope.Name, out var requestQuota)) return wait;
        return GetLonger(wait, quotas.Reserve(requestQuota, accountId, client.IpAddress));
    }

    /// <summary>
    /// Counts a long response as several requests. The same applies to data that was stored or sent to other players,
    /// even if the request was rejected.
    /// </summary>
    void ChargeForSize(ClientConnection client, int size)
    {
        if (size < Limits.BytesPerRequest) return;
        var limit = client.Account == null ? Limits.AnonymousRequests : Limits.Requests;
        quotas.AddUsage(limit, client.QuotaKey, client.IpAddress, (double)size / Limits.BytesPerRequest);
    }

    static double ToKilobytes(int characters) => characters / 1024.0;

    static TimeSpan GetLonger(TimeSpan first, TimeSpan second) => first > second ? first : second;

    static string RequireAccount(ClientConnection client, Envelope envelope) =>
        client.Account is { } account && account == envelope.Account ? account
            : throw new CloudException(CloudError.NotSignedIn, "this player isn't signed in");

    static T Read<T>(Envelope envelope)
    {
        // Not every database can store the character 0.
        if (envelope.Body.ValueKind != JsonValueKind.Undefined
            && JsonMarshal.GetRawUtf8Value(envelope.Body).IndexOf("\\u0000"u8) >= 0)
            throw new CloudException(CloudError.BadRequest, "texts can't contain the character 0");
        T request;
        try { request = envelope.Body.Deserialize<T>(strictOptions) ?? throw new JsonException(); }
        catch (JsonException) { throw new CloudException(CloudError.BadRequest, "invalid fields in " + envelope.Name); }
        SizeValidator.Check(request);
        return request;
    }

    static Response CreateResponse<T>(T result) => new(CloudJson.Write(result));
    static Response CreateError(CloudException exception) =>
        new(CloudJson.Write<object?>(null), exception.Code, exception.Message);
}
