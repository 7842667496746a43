using Microsoft.AspNetCore.SignalR;

namespace Velmora.Server;

/// <summary>The server's end of the clients' connections.</summary>
sealed class PlayerHub(RequestDispatcher dispatcher, ConnectedPlayers players) : Hub
{
    ClientConnection CurrentClient => ClientConnection.Get(Context.Items);

    /// <summary>
    /// Handles a request. Completes when the client has received the response, so that unread responses don't pile up.
    /// </summary>
    public async Task Call(Envelope? envelope)
    {
        if (envelope == null) return;
        var client = CurrentClient;
        var caller = Clients.Caller;
        var usage = new CapacityLimiter.Usage(client);
        players.PendingRequests.SetSize(usage, Limits.GetJsonLength(envelope.Body));
        try
        {
            var response = await dispatcher.Dispatch(client, envelope);
            var sendTask = caller.SendAsync("Answer", envelope.Number, response);
            await players.TrackDelivery(client, sendTask, Limits.GetJsonLength(response.Result));
        }
        finally { players.PendingRequests.SetSize(usage, 0); }
    }

    public override Task OnDisconnectedAsync(Exception? exception)
    {
        players.OnDisconnected(CurrentClient);
        return Task.CompletedTask;
    }
}
