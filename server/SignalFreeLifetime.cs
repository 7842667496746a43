using Microsoft.Extensions.Hosting;

namespace Velmora.Server;

/// <summary>
/// A host lifetime that ignores signals, because the program handles them. In the client, for example, they close the
/// window. All hosts of this server use it.
/// </summary>
sealed class SignalFreeLifetime : IHostLifetime
{
    public Task WaitForStartAsync(CancellationToken stop) => Task.CompletedTask;
    public Task StopAsync(CancellationToken stop) => Task.CompletedTask;
}
