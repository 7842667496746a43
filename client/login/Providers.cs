namespace Velmora.Client;

/// <summary>A player's account at a provider, such as a social network.</summary>
/// <param name="Token">lets the server check with the provider that the account is the player's</param>
/// <param name="AvatarUrl">the avatar's URL</param>
sealed record ProviderAccount(string Id, string Token, string Name, string AvatarUrl = "");

/// <summary>Asks the player to sign in at a provider, usually in a window of that provider.</summary>
/// <param name="signIn">called when the player has signed in at the provider</param>
delegate void Provider(Scene scene, Func<ProviderAccount, Task> signIn);

/// <summary>
/// Social networks whose accounts can be used to sign in. To add one, connect it here, and let the server check its
/// accounts in Platforms.cs.
/// </summary>
static class Providers
{
    /// <returns>null if the provider isn't connected, in which case the login screen has no button for it</returns>
    public static Provider? Of(string name) => name switch
    {
        _ => Cloud.Edition.HasStandIns ? CreateSimulatedProvider(name) : null
    };

    /// <summary>Returns a simulated provider, which only asks for a name.</summary>
    static Provider CreateSimulatedProvider(string provider) =>
        (scene, signIn) => NewNameView.GetOrCreate(scene).Open(provider, "", async typedName =>
    {
        if (PlayerName.Truncate(typedName) is not { Length: > 0 } name) return false;
        await signIn(new(name, "", name));
        return true;
    });
}
