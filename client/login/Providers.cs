namespace Velmora.Client;

/// <summary>Who somebody is at a provider.</summary>
/// <param name="Token">by which the server asks the provider whether that is so</param>
/// <param name="Face">where his picture is</param>
sealed record ProviderAccount(string Id, string Token, string Name, string Face = "");

/// <summary>Asks a player who he is there, as a rule in the provider's own window.</summary>
/// <param name="signIn">hears it, once he has said so</param>
delegate void Provider(Scene scene, Func<ProviderAccount, Task> signIn);

/// <summary>Social networks whose accounts serve here, too. Each is connected in this place, and checked by the server in Platforms.cs.</summary>
static class Providers
{
    /// <returns>null: it isn't connected, and has no button</returns>
    public static Provider? Of(string name) => name switch
    {
        _ => Cloud.Edition.HasStandIns ? OnTrial(name) : null
    };

    /// <summary>A name is all that the stand-in wants to know.</summary>
    static Provider OnTrial(string provider) => (scene, signIn) => NewNameView.Of(scene).Ask(provider, "", async typed =>
    {
        if (PlayerName.Cut(typed) is not { Length: > 0 } name) return false;
        await signIn(new(name, "", name));
        return true;
    });
}
