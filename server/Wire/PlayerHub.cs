using Microsoft.AspNetCore.SignalR;

namespace Velmora.Server;

/// <summary>The server's end of the clients' connections.</summary>
sealed class PlayerHub(RequestDispatcher dispatcher, ConnectedPlayers players) : Hub
{
    ClientConnection Visitor => ClientConnection.Get(Context.Items);

    /// <summary>Handles a request. Completes when the client has the response, so there are never many that nobody reads.</summary>
    public async Task Call(Envelope? envelope)
    {
        if (envelope == null) return;
        var (client, caller, call) = (Visitor, Clients.Caller, new CapacityLimiter.Usage(Visitor));
        players.PendingCalls.SetSize(call, Limits.GetJsonLength(envelope.Body));
        try
        {
            var response = await dispatcher.Dispatch(client, envelope);
            await players.TrackDelivery(client, caller.SendAsync("Answer", envelope.Number, response), Limits.GetJsonLength(response.Result));
        }
        finally { players.PendingCalls.SetSize(call, 0); }
    }

    public override Task OnDisconnectedAsync(Exception? why)
    {
        players.OnDisconnected(Visitor);
        return Task.CompletedTask;
    }
}
