namespace Velmora.Client.Core;

/// <summary>Configuration that is the same for all players: rewards and prices.</summary>
public partial class TapDataStorage
{
    const int PriceAttempts = 3;

    public async Task<SignInRewards?> GetSignInData() => IsSignedIn ? (await Of<SignInRewards>().Read())?.As<SignInRewards>() : null;

    /// <summary>Loads the prices. Retries a few times, because the shop can't open without them.</summary>
    [ForPartners] public Task<Row?> GetHeroPriceList() => If(() => Retry.Run(() => Of<Prices>().Read(), PriceAttempts, TimeSpan.Zero));
}
