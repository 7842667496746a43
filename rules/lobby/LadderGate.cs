namespace Velmora.Rules;

/// <summary>What the ladder asks for, beside credit: heroes to choose among, and tickets to play for.</summary>
public static class LadderGate
{
    const int Heroes = 6, Cash = 100;

    /// <summary>So many heroes he has to unlock first.</summary>
    public static int Missing(Dictionary<string, bool> unlocked) => Heroes - unlocked.Values.Count(static unlocked => unlocked);

    public static bool CanPay(int cash) => cash >= Cash;
}
