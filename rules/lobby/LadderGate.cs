namespace Velmora.Rules;

/// <summary>What a player needs for the ladder besides credit: enough heroes to choose from, and tickets for the pot.</summary>
public static class LadderGate
{
    const int Heroes = 6, Cash = 100;

    /// <summary>Returns how many more heroes the player must unlock.</summary>
    public static int Missing(Dictionary<string, bool> unlocked) => Heroes - unlocked.Values.Count(static unlocked => unlocked);

    public static bool CanPay(int cash) => cash >= Cash;
}
