using System.Globalization;

namespace Velmora.Rules;

/// <summary>Claims the reward that is attached to a mail.</summary>
/// <param name="Id">the mail's ID</param>
public sealed record TakeLetter([Most(Most.Id)] string Id) : IChange<Done<Gift>>
{
    /// <returns>null if it has no reward that this version knows</returns>
    public static Gift? GiftIn(PlayerMail letter) => letter.rewardType switch
    {
        1 or 4 => int.TryParse(letter.rewardContent, NumberStyles.None, CultureInfo.InvariantCulture, out int count) && count > 0
            ? new(letter.rewardType == 1 ? GiftKind.Coins : GiftKind.Vouchers, count) : null,
        2 or 3 => Gift.Look(letter.rewardContent),
        _ => null
    };
}
