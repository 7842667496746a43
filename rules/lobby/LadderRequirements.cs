namespace Velmora.Rules;

/// <summary>
/// What a player needs for ladder matches besides credit: enough heroes, and tickets for the pot.
/// </summary>
public static class LadderRequirements
{
    const int MinHeroes = 6;
    public const int MinTickets = 100;

    /// <summary>Returns how many more heroes the player must unlock; 0 or less if there are enough.</summary>
    public static int CountMissingHeroes(Dictionary<string, bool> unlockedHeroes) =>
        MinHeroes - unlockedHeroes.Values.Count(static isUnlocked => isUnlocked);

    public static bool CanPay(int cash) => cash >= MinTickets;
}
