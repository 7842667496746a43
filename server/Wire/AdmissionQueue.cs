namespace Velmora.Server;

/// <summary>
/// A queue for clients that haven't signed in yet, or request much. They continue one after the other, each once the
/// server has started everything that was requested before. So however many they are, players get their responses at
/// once. While the server has little to do, nobody waits here.
/// </summary>
/// <param name="pace">Maximum clients per second; null means as many as the server can handle.</param>
sealed class AdmissionQueue(RateLimit? pace = null)
{
    readonly FairSemaphore turns = new(1);

    /// <param name="key">The name by which clients take turns.</param>
    /// <param name="gone">Cancelled when the client no longer waits. The next one then takes its place.</param>
    public async Task WaitForTurn(string key, CancellationToken gone = default)
    {
        using var turn = await turns.Acquire(key, hasHadMuch: false);
        if (gone.IsCancellationRequested) return;
        var delay = pace?.Reserve("") ?? TimeSpan.Zero;
        if (delay > TimeSpan.Zero) await Task.Delay(delay, CancellationToken.None);
        await Task.Yield();                                 // continue after everything that is already queued
    }
}
