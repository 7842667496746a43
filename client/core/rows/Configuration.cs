namespace Velmora.Client.Core;

/// <summary>Configuration that is the same for all players: rewards and prices.</summary>
public partial class TapDataStorage
{
    const int PriceAttempts = 3;

    /// <summary>Returns the daily sign-in rewards.</summary>
    [PartnerApi] public async Task<SignInRewards?> GetSignInData() =>
        IsSignedIn ? (await Read<SignInRewards>(null))?.As<SignInRewards>() : null;

    /// <summary>Returns the prices. Tries several times, because there is no shop without them.</summary>
    [PartnerApi] public Task<Row?> GetHeroPriceList() =>
        TryRequestIfSignedIn(() => Retry.Run(() => Read<Prices>(null), PriceAttempts, TimeSpan.Zero));
}
