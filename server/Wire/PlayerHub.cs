using Microsoft.AspNetCore.SignalR;

namespace Velmora.Server;

/// <summary>The server's end of the clients' connections.</summary>
sealed class PlayerHub(Desk desk, Players players) : Hub
{
    Visitor Visitor => Visitor.Of(Context.Items);

    /// <summary>Handles a request. Completes when the client has the response, so there are never many that nobody reads.</summary>
    public async Task Call(Envelope? envelope)
    {
        if (envelope == null) return;
        var (visitor, caller, call) = (Visitor, Clients.Caller, new Backlog.Load(Visitor));
        players.Calls.Set(call, Limits.SizeOf(envelope.Body));
        try
        {
            var answer = await desk.Call(visitor, envelope);
            await players.Deliver(visitor, caller.SendAsync("Answer", envelope.Number, answer), Limits.SizeOf(answer.Result));
        }
        finally { players.Calls.Set(call, 0); }
    }

    public override Task OnDisconnectedAsync(Exception? why)
    {
        players.HungUp(Visitor);
        return Task.CompletedTask;
    }
}
