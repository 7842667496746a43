namespace Velmora.Server;

/// <summary>
/// A queue for clients that haven't signed in yet, or request much. They continue one after the other, each once the server has started everything
/// that was requested before. So however many they are, players get their responses at once. While the server has little to do, nobody waits here.
/// </summary>
/// <param name="pace">Maximum clients per second; null: as many as the server can handle.</param>
sealed class Turnstile(RateLimit? pace = null)
{
    readonly Turns turns = new(1);

    /// <param name="who">The name by which clients take turns.</param>
    /// <param name="gone">Cancelled when the client no longer waits. The next one then takes its place.</param>
    public async Task Enter(string who, CancellationToken gone = default)
    {
        using var turn = await turns.Take(who, hasHadMuch: false);
        if (gone.IsCancellationRequested) return;
        if (pace?.Wait("") is { Ticks: > 0 } pause) await Task.Delay(pause, CancellationToken.None);
        await Task.Yield();                                 // continue after everything that is already queued
    }
}
