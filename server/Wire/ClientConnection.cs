using System.Collections.Concurrent;
using Microsoft.AspNetCore.Connections;
using Microsoft.AspNetCore.Http;

namespace Velmora.Server;

/// <summary>The client at the other end of a connection, and its player after sign-in.</summary>
/// <param name="clientIpAddress">The client's own IP address.</param>
sealed class ClientConnection(string connectionId, string serverHost, string clientIpAddress, Action close)
{
    const int MaxStoredResponses = 50;
    const string ItemKey = "client";

    /// <summary>Creates the client of a new connection.</summary>
    public static ClientConnection Create(ConnectionContext context, HttpContext http)
    {
        string ipAddress = ConnectionLimiter.GetAddressKey(http.Connection.RemoteIpAddress);
        var client = new ClientConnection(context.ConnectionId, http.Request.Host.Value ?? "", ipAddress, context.Abort)
        {
            OnAccountChanged = ConnectionLimiter.GetSignInCallback(http)
        };
        context.Items[ItemKey] = client;
        return client;
    }

    public static ClientConnection Get(IDictionary<object, object?> items) => (ClientConnection)items[ItemKey]!;

    public string ConnectionId => connectionId;

    /// <summary>The server's host name as the client calls it.</summary>
    public string ServerHost => serverHost;

    public string IpAddress => clientIpAddress;

    /// <summary>Closes the connection. The client then opens a new one.</summary>
    public void Close() => close();

    /// <summary>Whether the connection has ended. A request may still be running.</summary>
    public bool IsClosed { get; set; }

    /// <summary>Allows one long list at a time, because it uses much memory while it is built.</summary>
    public SemaphoreSlim LongListLock { get; } = new(1);

    /// <summary>Called with the account that has signed in.</summary>
    public Action<string?>? OnAccountChanged { private get; init; }

    public string? Account
    {
        get;
        set
        {
            field = value;
            if (!IsClosed) OnAccountChanged?.Invoke(value);
        }
    }

    /// <summary>The key for quotas: the account, or the connection before sign-in.</summary>
    public string QuotaKey => Account ?? connectionId;

    /// <summary>How many accounts were created over this connection.</summary>
    public int CreatedAccounts { get; set; }

    public string Nickname { get; set; } = "";

    /// <summary>The ID of the player's session; null before sign-in.</summary>
    public string? Session { get; set; }

    /// <summary>The text that the device must sign to sign in; null if none was requested.</summary>
    public string? Challenge { get; set; }

    /// <summary>
    /// The responses by request number, and the requests that are running. Both are small at first, because thousands
    /// of connections never send a request.
    /// </summary>
    readonly ConcurrentDictionary<Guid, Lazy<Task<Response>>> storedResponses = new(concurrencyLevel: 1, capacity: 1),
        runningRequests = new(concurrencyLevel: 1, capacity: 1);

    /// <summary>
    /// Handles a request once. If the client repeats it on this connection, it gets the same response.
    /// </summary>
    public async Task<Response> HandleOnce(Guid number, Func<Task<Response>> handler)
    {
        if (storedResponses.Count > MaxStoredResponses) storedResponses.Clear();
        var sharedResponse = storedResponses.GetOrAdd(number, _ => new(handler));
        try { return await sharedResponse.Value; }
        catch (Exception exception) when (exception is not CloudException { IsTransient: false })
        {
            // If the client repeats the request, it may succeed.
            storedResponses.TryRemove(new(number, sharedResponse));
            throw;
        }
    }

    /// <summary>
    /// Handles a request. If the client repeats it before it has a response, both get the same response, and the
    /// repeated request isn't counted.
    /// </summary>
    public async Task<Response> ShareResponse(Guid number, Func<Task<Response>> call)
    {
        var sharedResponse = runningRequests.GetOrAdd(number, _ => new(call));
        try { return await sharedResponse.Value; }
        finally { runningRequests.TryRemove(new(number, sharedResponse)); }
    }
}
