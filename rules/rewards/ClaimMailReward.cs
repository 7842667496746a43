using System.Globalization;

namespace Velmora.Rules;

/// <summary>Claims the reward that is attached to a mail.</summary>
/// <param name="Id">the mail's ID</param>
public sealed record ClaimMailReward([MaxSize(MaxSize.Id)] string Id) : IChange<ActionResult<Reward>>
{
    /// <returns>null if the mail has no reward that this version knows</returns>
    public static Reward? GetReward(PlayerMail mail)
    {
        return mail.rewardType switch
        {
            1 => GetAmount(RewardKind.Coins),
            4 => GetAmount(RewardKind.Vouchers),
            2 or 3 => Reward.HeroOrSkin(mail.rewardContent),
            _ => null
        };

        Reward? GetAmount(RewardKind kind)
        {
            string amount = mail.rewardContent;
            bool isNumber = int.TryParse(amount, NumberStyles.None, CultureInfo.InvariantCulture, out int count);
            return isNumber && count > 0 ? new(kind, count) : null;
        }
    }
}
