namespace Velmora.Server;

/// <summary>
/// Whoever isn't known yet, or asks for much, comes in one after the other, and each once the machine has begun all that was asked before: however
/// many they are, who plays is answered at once. When little is to be done, nobody waits here.
/// </summary>
/// <param name="pace">how many a second at most; null: as many as the machine can</param>
sealed class Turnstile(RateLimit? pace = null)
{
    readonly Turns turns = new(1);

    /// <param name="who">they take turns by it</param>
    /// <param name="gone">He doesn't wait any more, and the next one comes in his place.</param>
    public async Task Enter(string who, CancellationToken gone = default)
    {
        using var turn = await turns.Take(who, hasHadMuch: false);
        if (gone.IsCancellationRequested) return;
        if (pace?.Wait("") is { Ticks: > 0 } pause) await Task.Delay(pause, CancellationToken.None);
        await Task.Yield();                                 // behind all that the machine's threads have to do
    }
}
