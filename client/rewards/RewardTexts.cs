namespace Velmora.Client.Rewards;

/// <summary>Messages about rewards.</summary>
static class RewardTexts
{
    /// <summary>
    /// Returns the message for a reward. If the player already owned the hero or skin, the message names the coins that
    /// they got instead.
    /// </summary>
    public static LocalizedText GetMessage(RewardInfo expectedReward, RewardInfo reward)
    {
        if (expectedReward.type == reward.type) return "领取成功";
        return new(expectedReward.type == "skin" ? "皮肤已存在，奖励{0}金币" : "英雄已存在，奖励{0}金币", reward.count);
    }
}
