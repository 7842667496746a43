namespace Velmora.Client.Core;

/// <summary>What is the same for all players: rewards, prices, testers.</summary>
public partial class TapDataStorage
{
    const int PriceAttempts = 3;

    public async Task<SignInRewards?> GetSignInData() => IsSignedIn ? (await Of<SignInRewards>().Read())?.As<SignInRewards>() : null;

    /// <summary>Tries a few times: without prices there is no shop.</summary>
    [ForPartners] public Task<Row?> GetHeroPriceList() => If(() => Retry.Run(() => Of<Prices>().Read(), PriceAttempts, TimeSpan.Zero));
}
