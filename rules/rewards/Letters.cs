using System.Globalization;

namespace Velmora.Rules;

/// <summary>Takes what lies in a letter.</summary>
/// <param name="Id">the letter's</param>
public sealed record TakeLetter([Most(Most.Id)] string Id) : IChange<Done<Gift>>
{
    /// <returns>null: nothing that the game knows</returns>
    public static Gift? GiftIn(PlayerMail letter) => letter.rewardType switch
    {
        1 => int.TryParse(letter.rewardContent, NumberStyles.None, CultureInfo.InvariantCulture, out int coins) && coins > 0 ? new(GiftKind.Coins, coins)
            : null,
        2 or 3 => Gift.Look(letter.rewardContent),
        _ => null
    };
}
