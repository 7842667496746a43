namespace Velmora.Server;

/// <summary>
/// Whoever isn't known yet, or asks for much, comes in one after the other, and each once the machine has begun all that was asked before: however
/// many they are, who plays is answered at once. When little is to be done, nobody waits here.
/// </summary>
sealed class Turnstile
{
    readonly Turns turns = new(1);

    /// <param name="who">they take turns by it</param>
    public async Task Enter(string who)
    {
        using (await turns.Take(who, hasHadMuch: false)) await Task.Yield();           // behind all that the machine's threads have to do
    }
}
