namespace Velmora.Rules;

/// <summary>
/// A player's level, from 1 to 99, and the experience towards the next one; see <see cref="PlayerLevels"/>.
/// </summary>
public sealed class Experience : IRow
{
    public static string Class => "PlayerXpForm";

    public string userName = "";
    public int xpLevel = 1, xpValue;

    public void Add(int xp) => (xpLevel, xpValue) = PlayerLevels.Normalize(xpLevel, xpValue + xp);
}
