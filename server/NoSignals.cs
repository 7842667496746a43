using Microsoft.Extensions.Hosting;

namespace Velmora.Server;

/// <summary>Signals are the program's business: in the client they close the window. Each host of ours has this, or it takes them for itself.</summary>
sealed class NoSignals : IHostLifetime
{
    public Task WaitForStartAsync(CancellationToken stop) => Task.CompletedTask;
    public Task StopAsync(CancellationToken stop) => Task.CompletedTask;
}
