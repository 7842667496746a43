namespace Velmora.Rules;

/// <summary>
/// The requirements of the ladder besides credit: enough heroes to choose from, and tickets for the pot.
/// </summary>
public static class LadderRequirements
{
    const int MinHeroes = 6, MinTickets = 100;

    /// <summary>Returns how many more heroes the player must unlock.</summary>
    public static int CountMissingHeroes(Dictionary<string, bool> unlocked) =>
        MinHeroes - unlocked.Values.Count(static unlocked => unlocked);

    public static bool CanPay(int cash) => cash >= MinTickets;
}
