using Microsoft.Extensions.Hosting;

namespace Velmora.Server;

/// <summary>
/// A host lifetime that ignores signals. The program handles them: in the client they close the window. Each of our
/// hosts needs it.
/// </summary>
sealed class SignalFreeLifetime : IHostLifetime
{
    public Task WaitForStartAsync(CancellationToken stop) => Task.CompletedTask;
    public Task StopAsync(CancellationToken stop) => Task.CompletedTask;
}
