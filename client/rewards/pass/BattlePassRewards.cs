using System.Text.Json;
using Velmora.Screen.Storage;

namespace Velmora.Client.Rewards;

/// <summary>The season's rewards as players see them.</summary>
static class BattlePassRewards
{
    static readonly Lazy<Row> shippedConfig = new(static () =>
    {
        string json = File.ReadAllText(DataPath.Combine("online", "season.json"));
        var values = JsonSerializer.Deserialize<Dictionary<string, JsonElement>>(json, Edition.JsonOptions)!;
        return new(new(BattlePassRewardConfig.Class, "", 0, 0, values));
    });

    /// <summary>The rewards of the current server; before the sign-in, those that come with the client.</summary>
    public static BattlePassRewardConfig CurrentConfig =>
        (TapDataStorage.Instance.GetGlobalRows(BattlePassRewardConfig.Class).FirstOrDefault() ?? shippedConfig.Value)
            .As<BattlePassRewardConfig>();

    /// <summary>The hero or skin among this season's rewards, and the level at which players get it.</summary>
    public static (RewardHeroInfo Reward, int Level)? SeasonLook
    {
        get
        {
            foreach (var reward in CurrentConfig.elite.Concat(CurrentConfig.ordinary))
                if (ToRewardInfo(reward) is RewardHeroInfo look) return (look, reward.level);
            return null;
        }
    }

    public static RewardInfo ToRewardInfo(BattlePassRewardInfo reward) =>
        reward.rewardType == BattlePassRewardInfo.Chest ? new("chest_4", reward.rewardCount, "英雄自选宝箱", "heroChest")
            : RewardInfo.Of(CurrentConfig.GetReward(reward, BattlePassManager.Instance.Season.seasonId));
}
