namespace Velmora.Server;

/// <summary>
/// A queue for clients that haven't signed in, or that send many requests. They continue one after the other, when the
/// server has started all earlier work. So other players get their responses quickly, however long the queue is. While
/// the server isn't busy, nobody waits in the queue.
/// </summary>
/// <param name="rateLimit">Maximum clients per second; null means as many as the server can handle.</param>
sealed class AdmissionQueue(RateLimit? rateLimit = null)
{
    readonly FairSemaphore semaphore = new(1);

    /// <param name="key">Clients with different keys take turns.</param>
    /// <param name="disconnectToken">
    /// Cancelled when the client has disconnected. The next client then takes its place.
    /// </param>
    public async Task WaitForTurn(string key, CancellationToken disconnectToken = default)
    {
        using var permit = await semaphore.Acquire(key, isAccountOverQuota: false);
        if (disconnectToken.IsCancellationRequested) return;
        var delay = rateLimit?.Reserve("") ?? TimeSpan.Zero;
        if (delay > TimeSpan.Zero) await Task.Delay(delay, CancellationToken.None);
        await Task.Yield();                                 // continue after everything that is already queued
    }
}
