using Microsoft.AspNetCore.SignalR;

namespace Velmora.Server;

/// <summary>The server's end of the clients' connections.</summary>
sealed class PlayerHub(RequestDispatcher dispatcher, ConnectedPlayers players) : Hub
{
    ClientConnection Visitor => ClientConnection.Get(Context.Items);

    /// <summary>
    /// Handles a request. Completes when the client has received the response, so that unread responses don't pile up.
    /// </summary>
    public async Task Call(Envelope? envelope)
    {
        if (envelope == null) return;
        var client = Visitor;
        var caller = Clients.Caller;
        var call = new CapacityLimiter.Usage(client);
        players.PendingCalls.SetSize(call, Limits.GetJsonLength(envelope.Body));
        try
        {
            var response = await dispatcher.Dispatch(client, envelope);
            var sent = caller.SendAsync("Answer", envelope.Number, response);
            await players.TrackDelivery(client, sent, Limits.GetJsonLength(response.Result));
        }
        finally { players.PendingCalls.SetSize(call, 0); }
    }

    public override Task OnDisconnectedAsync(Exception? exception)
    {
        players.OnDisconnected(Visitor);
        return Task.CompletedTask;
    }
}
