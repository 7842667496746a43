namespace Velmora.Rules;

/// <summary>A player's level, from 1 to 99, and the experience towards the next one; see <see cref="Levels"/>.</summary>
public sealed class Experience : IRow
{
    public static string Class => "PlayerXpForm";

    public string userName = "";
    public int xpLevel = 1, xpValue;

    public void Gain(int xp) => (xpLevel, xpValue) = Levels.After(xpLevel, xpValue + xp);
}
