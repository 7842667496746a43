namespace Velmora.Client.Rewards;

/// <summary>Words for what somebody is given.</summary>
static class Present
{
    /// <summary>What he had before pays coins; this says so.</summary>
    public static Sentence Says(RewardInfo wanted, RewardInfo got) =>
        wanted.type == got.type ? "领取成功" : new Sentence(wanted.type == "skin" ? "皮肤已存在，奖励{0}金币" : "英雄已存在，奖励{0}金币", got.count);
}
