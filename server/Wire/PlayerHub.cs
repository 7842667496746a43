using Microsoft.AspNetCore.SignalR;

namespace Velmora.Server;

/// <summary>Where the players' connections end.</summary>
sealed class PlayerHub(Desk desk, Players players) : Hub
{
    const string Key = "visitor";

    Visitor Visitor => (Visitor)Context.Items[Key]!;

    public override Task OnConnectedAsync()
    {
        Context.Items[Key] = new Visitor(Context.ConnectionId, Context.GetHttpContext()!.Request.Host.Value ?? "", Context.Abort);
        return Task.CompletedTask;
    }

    public Task<Answer> Call(Envelope envelope) => desk.Call(Visitor, envelope);

    public override Task OnDisconnectedAsync(Exception? why)
    {
        players.Left(Visitor);
        return Task.CompletedTask;
    }
}
