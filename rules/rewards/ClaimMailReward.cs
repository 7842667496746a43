using System.Globalization;

namespace Velmora.Rules;

/// <summary>Claims the reward that is attached to a mail.</summary>
/// <param name="Id">the mail's ID</param>
public sealed record ClaimMailReward([MaxSize(MaxSize.Id)] string Id) : IChange<ActionResult<Reward>>
{
    /// <returns>null if it has no reward that this version knows</returns>
    public static Reward? GetReward(PlayerMail letter) => letter.rewardType switch
    {
        1 or 4 => int.TryParse(letter.rewardContent, NumberStyles.None, CultureInfo.InvariantCulture, out int count) && count > 0
            ? new(letter.rewardType == 1 ? RewardKind.Coins : RewardKind.Vouchers, count) : null,
        2 or 3 => Reward.HeroOrSkin(letter.rewardContent),
        _ => null
    };
}
