using Microsoft.AspNetCore.SignalR;

namespace Velmora.Server;

/// <summary>Where the players' connections end.</summary>
sealed class PlayerHub(Desk desk, Players players, Deliveries deliveries) : Hub
{
    const string Key = "visitor";

    Visitor Visitor => (Visitor)Context.Items[Key]!;

    public override Task OnConnectedAsync()
    {
        var http = Context.GetHttpContext()!;
        Context.Items[Key] = new Visitor(Context.ConnectionId, http.Request.Host.Value ?? "", Lines.HouseOf(http.Connection.RemoteIpAddress), Context.Abort);
        return Task.CompletedTask;
    }

    /// <summary>Is over when he has the answer: of those that nobody takes there are never many.</summary>
    public async Task Call(Envelope envelope)
    {
        var (visitor, caller) = (Visitor, Clients.Caller);
        var answer = await desk.Call(visitor, envelope);
        await deliveries.Follow(visitor, caller.SendAsync("Answer", envelope.Number, answer), Limits.SizeOf(answer.Result));
    }

    public override Task OnDisconnectedAsync(Exception? why)
    {
        players.HungUp(Visitor);
        return Task.CompletedTask;
    }
}
