using Microsoft.AspNetCore.SignalR;

namespace Velmora.Server;

/// <summary>Where the players' connections end.</summary>
sealed class PlayerHub(Desk desk, Players players) : Hub
{
    Visitor Visitor => Visitor.Of(Context.Items);

    /// <summary>Is over when he has the answer: of those that nobody takes there are never many.</summary>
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
