/*
 * Reads the sign-in rewards and the prices for a signed-in player, and spreads a price row over
 * the fields of Player.
 */
namespace Velmora.Client.Core;

/// <summary>What is the same for all players: rewards, prices, testers.</summary>
public partial class TapDataStorage
{
    const int PriceAttempts = 3;

    public async Task<Row?> GetSignInData() => IsSignedIn ? await signInData.Read() : null;

    /// <summary>Tries a few times: without prices there is no shop.</summary>
    public async Task<Row?> GetHeroPriceList()
    {
        if (!IsSignedIn) return null;
        // The loop has no end condition: a successful read returns, and so does the third refusal,
        // which is logged. Refusals 1 and 2 fall to the empty catch and are tried again at once.
        for (int attempt = 1; ; attempt++)
            try { return await heroPriceList.Read(); }
            catch (CloudException refusal) when (attempt == PriceAttempts)
            {
                Cloud.Log(refusal);
                return null;
            }
            catch (CloudException) { }
    }

    static void Priced(Row list)
    {
        (Player.herosPrice, Player.heroVoucher, Player.limitedHeroExemption) = (Counts("heroPrice"), Counts("heroVoucher"), Counts("limitedHeroExemption"));
        (Player.skinInfos, Player.discounts) = (list.As<List<Skin>>("skins") ?? [], list.As<List<Discount>>("discounts") ?? []);
        Player.roomHeroExemption = list.Flag("roomHeroExemption");

        // Where As gives null, the map is empty, so Player gets no null from here.
        Dictionary<string, int> Counts(string field) => list.As<Dictionary<string, int>>(field) ?? [];
    }
}
