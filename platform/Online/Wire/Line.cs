using System.Collections.Concurrent;
using System.Net;
using System.Net.WebSockets;
using Microsoft.AspNetCore.Http.Connections.Client;
using Microsoft.AspNetCore.SignalR;
using Microsoft.AspNetCore.SignalR.Client;
using Microsoft.AspNetCore.SignalR.Protocol;
using Microsoft.Extensions.DependencyInjection;
using Microsoft.Extensions.Options;

namespace Velmora.Online;

/// <summary>One line to one server, until it breaks.</summary>
sealed class Line : IAsyncDisposable
{
    /// <summary>
    /// The server says something each second. After a break the system tries an old line again more and more seldom, up to half a minute
    /// later: a new one is there sooner. So is a new attempt to reach the server.
    /// </summary>
    static readonly TimeSpan deadAfter = TimeSpan.FromSeconds(8), reach = TimeSpan.FromSeconds(3);

    readonly HubConnection hub;
    readonly ConcurrentDictionary<Guid, TaskCompletionSource<Answer>> asked = [];

    /// <param name="from">see <see cref="Connection.From"/></param>
    /// <param name="beat">the server has said something, be it only that it is there</param>
    public Line(Uri server, IPAddress? from, Action<Notice> hear, Action beat)
    {
        var builder = new HubConnectionBuilder().WithUrl(new Uri(server, "players"), o =>
        {
            o.SkipNegotiation = true;
            if (from != null) o.Headers["X-Forwarded-For"] = from.ToString();
            o.Transports = Microsoft.AspNetCore.Http.Connections.HttpTransportType.WebSockets;
            o.WebSocketFactory = Reach;
        });
        var language = new JsonHubProtocolOptions();
        CloudJson.Set(language.PayloadSerializerOptions);
        builder.Services.AddSingleton<IHubProtocol>(new Pulse(new JsonHubProtocol(Options.Create(language)), beat));
        hub = builder.Build();
        hub.ServerTimeout = deadAfter;
        hub.On("Tell", hear);
        hub.On<Guid, Answer>("Answer", (number, answer) =>
        {
            if (asked.TryRemove(number, out var waiting)) waiting.TrySetResult(answer);
        });
        hub.Closed += _ =>
        {
            foreach (var (_, waiting) in asked) waiting.TrySetException(new IOException("the line has broken"));
            Broken?.Invoke();
            return Task.CompletedTask;
        };
    }

    static async ValueTask<WebSocket> Reach(WebSocketConnectionContext wanted, CancellationToken end)
    {
        var socket = new ClientWebSocket();
        foreach (var (name, value) in wanted.Options.Headers) socket.Options.SetRequestHeader(name, value);
        using var way = new HttpMessageInvoker(new SocketsHttpHandler { ConnectTimeout = reach });
        try { await socket.ConnectAsync(wanted.Uri, way, end).ConfigureAwait(false); }
        catch
        {
            socket.Dispose();
            throw;
        }
        return socket;
    }

    public event Action? Broken;

    public bool IsOpen => hub.State == HubConnectionState.Connected;

    public Task Open(CancellationToken end) => hub.StartAsync(end);

    public async Task<Answer> Call(Envelope envelope, CancellationToken end)
    {
        var answer = asked.GetOrAdd(envelope.Number, _ => new(TaskCreationOptions.RunContinuationsAsynchronously));
        await hub.SendAsync("Call", envelope, end).ConfigureAwait(false);
        return await answer.Task.WaitAsync(end).ConfigureAwait(false);
    }

    public Task Close() => hub.StopAsync();

    public ValueTask DisposeAsync() => hub.DisposeAsync();
}
